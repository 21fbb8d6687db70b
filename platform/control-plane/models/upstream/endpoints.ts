import {
  agentBaseUrl,
  VISUAL_BASE_URLS,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { ModelCompatibilityProfile } from "@corvane/client-sdk/modelProviders/chatProviders.ts";

/** One model at one provider, with the key in the clear. Never stored or logged. */
export interface Upstream {
  readonly provider: ModelProviderId;
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly model: string;
  /** What the form of a custom connection says about its protocol. */
  readonly profile?: ModelCompatibilityProfile | undefined;
}

/** Providers whose OpenAI-compatible routes are not under their configured address. */
const COMPATIBLE_ROOTS: Partial<Record<ModelProviderId, string>> = {
  ANTHROPIC: "https://api.anthropic.com/v1",
  MINIMAX: VISUAL_BASE_URLS.MINIMAX,
  COHERE: "https://api.cohere.com/compatibility/v1",
};

/** Many copy a whole endpoint from their provider's page. */
const ENDPOINT =
  /\/(?:chat\/completions|embeddings|rerank|audio\/transcriptions|images\/generations|videos)$/;

export const nativeUrl = ({ provider, baseUrl }: Upstream, route: string): URL =>
  new URL(agentBaseUrl(provider, baseUrl).replace(ENDPOINT, "") + route);

export const compatibleUrl = (upstream: Upstream, route: string): URL =>
  nativeUrl({ ...upstream, baseUrl: COMPATIBLE_ROOTS[upstream.provider] ?? upstream.baseUrl }, route);

/** Where a conversation goes. The protocols keep it under different roots of the same address. */
export function chatUrl({ provider, baseUrl }: Pick<Upstream, "provider" | "baseUrl">, route: string): URL {
  const root = agentBaseUrl(provider, baseUrl).replace(/\/(?:chat\/completions|messages|responses)$/, "");
  if (provider === "GOOGLE") return new URL(root.replace(/\/openai$/, "") + route);
  if (provider === "MINIMAX")
    return new URL(root.replace(/\/v1$/, "").replace(/(?<!\/anthropic)$/, "/anthropic") + route);
  if (provider === "COHERE")
    return new URL(root.replace(/(?<!\/compatibility)\/v1$/, "/compatibility/v1") + route);
  return new URL((route.startsWith("/v1/") ? root.replace(/\/v1$/, "") : root) + route);
}

export const authorization = ({ provider, apiKey }: Upstream): Record<string, string> => ({
  Authorization: `Bearer ${apiKey}`,
  ...(provider === "ANTHROPIC" && { "anthropic-version": "2026-10-21" }),
});

/** For the routes of `nativeUrl` that generate media. */
export const nativeHeaders = (upstream: Upstream): Record<string, string> =>
  upstream.provider === "GOOGLE" ? { "x-goog-api-key": upstream.apiKey } : authorization(upstream);
