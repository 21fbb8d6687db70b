/*
 * Checks which address a model is asked at, given its provider, its base URL and, for a custom
 * connection, its profile. addressOf lets protocolFor choose the protocol and then has that
 * protocol build a request, so both the choice and the joining of the address are covered. Nothing
 * is sent.
 */
import { FIXED_BASE_URLS, type ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { ModelCompatibilityProfile } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { expect, test } from "vitest";
import { ChatRequest } from "../../chatRequest.ts";
import { protocolFor } from "./protocols.ts";

/**
 * One request does for all cases, since only the addresses are compared.
 */
const chat = new ChatRequest(Buffer.from('{"model":"m","messages":[{"role":"user","content":"Hi"}]}'));

function addressOf(provider: ModelProviderId, baseUrl: string, profile?: ModelCompatibilityProfile): string {
  const given = { provider, baseUrl, apiKey: "key", model: "m", profile };
  const { protocol, upstream } = protocolFor(given);
  return protocol.request(upstream, chat, new Set()).url.href;
}

// DEEPSEEK, KIMI and COHERE have no protocol of their own in the table, so they fall back to chat
// completions.
test.each([
  ["OPENAI", "https://api.openai.com/v1/responses"],
  ["ANTHROPIC", "https://api.anthropic.com/v1/messages"],
  ["MINIMAX", "https://api.minimaxi.com/anthropic/v1/messages"],
  ["GOOGLE", "https://generativelanguage.googleapis.com/v1beta/models/m:streamGenerateContent?alt=sse"],
  ["DEEPSEEK", "https://api.deepseek.com/v1/chat/completions"],
  ["KIMI", "https://api.moonshot.cn/v1/chat/completions"],
  ["COHERE", "https://api.cohere.com/compatibility/v1/chat/completions"],
] as const)("%s is asked at %s", (provider, address) => {
  expect(addressOf(provider, FIXED_BASE_URLS[provider])).toBe(address);
});

// Only AUTO looks at the address: a known host decides first in the second and third rows, and the
// path's ending in the fourth. CONSERVATIVE stays with chat completions even at a known host.
test.each([
  ["CONSERVATIVE", "https://api.openai.com/v1", "https://api.openai.com/v1/chat/completions"],
  ["AUTO", "https://api.openai.com/v1/chat/completions", "https://api.openai.com/v1/responses"],
  ["AUTO", "https://api.minimax.io/v1", "https://api.minimax.io/anthropic/v1/messages"],
  ["AUTO", "https://example.com/anthropic", "https://example.com/anthropic/v1/messages"],
  ["AUTO", "https://example.com/v1", "https://example.com/v1/chat/completions"],
  ["ANTHROPIC", "https://example.com/v1/messages", "https://example.com/v1/messages"],
  ["KIMI", "https://example.com/v1", "https://example.com/v1/chat/completions"],
] as const)("a custom connection of the kind %s to %s is asked at %s", (profile, baseUrl, address) => {
  expect(addressOf("CUSTOM", baseUrl, profile)).toBe(address);
});
