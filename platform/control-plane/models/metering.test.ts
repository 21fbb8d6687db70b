/*
 * Checks that model calls are counted, whether the provider reports its usage or not. The first
 * test feeds chunks straight into the meter, and the others ask through a whole control plane,
 * with a strict provider or with one that refuses to count in streams. The estimates rest on 3.5
 * bytes a token.
 */
import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startModel, streamHeaders, type Reply } from "../../agent-runtime/testing/model.ts";
import { StreamedResponse } from "../module.ts";
import { ChatRequest } from "./chatRequest.ts";
import { metered, type ModelCallMeter } from "./metering.ts";
import { startChatPlace } from "./testing/chatPlace.ts";
import { startStrictProvider, STRICT_PROVIDER_KEY } from "./testing/strictProvider.ts";

/**
 * Worked out for the estimate: 3 + 343 bytes, then 2 + 1, then a flat 3500 for the picture however
 * long its address is. With the one byte of the model's name that makes 3850, and 3850 / 3.5 =
 * 1100 tokens.
 */
const content = [
  { text: "会" + "x".repeat(343) },
  { text: "é\n" },
  { image_url: { url: "y".repeat(1_000_000) } },
];
const chat = new ChatRequest(Buffer.from(JSON.stringify({ model: "m", messages: [{ content }] })));
const usage = JSON.stringify({ usage: { prompt_tokens: 7, completion_tokens: 3 } });
/**
 * Each delta holds 35 bytes of text, which is 10 estimated tokens.
 */
const delta = `data: ${JSON.stringify({ choices: [{ delta: { content: "z".repeat(35) } }] })}\n\n`;

// In the first two cases the usage is cut in the middle of its JSON, so it is found only if the
// chunks are joined before parsing. The last case has no usage: two deltas give 70 / 3.5 = 20
// output tokens.
test.each([
  ["text/event-stream", [delta, `data: ${usage.slice(0, 9)}`, `${usage.slice(9)}\n\n`], 7, 3],
  ["application/json", [usage.slice(0, 9), usage.slice(9)], 7, 3],
  ["text/event-stream", [delta, delta, "data: [DONE]\n\n"], 1100, 20],
])(
  "a response of %s is counted by the provider, or else estimated (%#)",
  async (type, chunks, inputTokens, outputTokens) => {
    const meter = vi.fn<ModelCallMeter>();
    const response = metered(new StreamedResponse(200, { "Content-Type": type }, chunks), chat, meter);
    const passed: unknown[] = [];
    // Reading to the end matters, since the meter is called only when the generator finishes.
    for await (const chunk of response.chunks) passed.push(chunk);
    expect(passed).toEqual(chunks);
    expect(meter.mock.calls).toEqual([
      [{ inputTokens, outputTokens, cacheReadTokens: 0, cacheWriteTokens: 0 }],
    ]);
  },
);

const question = { model: "m", stream: true, messages: [{ role: "user", content: "Go" }] };

test.each<ModelProviderId>([
  "OPENAI",
  "ANTHROPIC",
  "GOOGLE",
  "KIMI",
  "DEEPSEEK",
  "MINIMAX",
  "GLM",
  "QWEN",
  "BYTEDANCE",
  "STEPFUN",
  "COHERE",
  "SILICONFLOW",
  "CUSTOM",
])("%s counts what its models use, whoever asks them", async (provider) => {
  const [place, strict] = await Promise.all([startChatPlace(), startStrictProvider(() => ({ text: "Yes" }))]);
  onTestFinished(strict[Symbol.dispose]);
  const { provide, chat, client, tenantId, workspaceId, accessToken, tokensUsed } = place;
  provide({ provider, baseUrl: strict.baseUrl(provider), apiKey: STRICT_PROVIDER_KEY, models: ["m"] });
  await (await chat(provider, question)).text();
  expect(tokensUsed()).toBe(110);
  // A server of one's own may not be able to stream, so this question isn't one there.
  if (provider === "CUSTOM") return;
  // The title is asked for by the control plane itself, not by a member's chat, and must add as
  // much again: 110 + 110 = 220.
  await client.generateWorkItemTitleV1(tenantId, workspaceId, { content: "Paint" }, accessToken);
  expect([tokensUsed(), strict.refusals]).toEqual([220, []]);
});

test.each([
  "Unknown field: stream_options",
  "Bad request",
  "Unknown field. Known are: model, messages, stream, max_tokens, thinking",
])("a server that can't count in streams answers all the same: %s", async (refusal) => {
  // Refuses any request that carries stream_options, and answers others without a usage, so that
  // the tokens have to be estimated.
  const answer: Reply = (response, _request, asked) =>
    valueAt(asked, "stream_options")
      ? response.writeHead(400).end(refusal)
      : response.writeHead(200, streamHeaders).end(`${delta}data: [DONE]\n\n`);
  const { requests, environment } = await startModel([answer, answer, answer]);
  const { provide, chat, tokensUsed } = await startChatPlace();
  provide({ baseUrl: environment.CORVANE_WORKSPACE_MODEL_BASE_URL, models: ["m"] });
  for (const _ of ["first", "second"]) expect(await (await chat("CUSTOM", question)).text()).toContain("zzz");
  // Its refusal is remembered.
  expect(requests).toHaveLength(3);
  // The two answers alone come to 10 tokens each, so more than 20 proves that the questions were
  // estimated too.
  expect(tokensUsed()).toBeGreaterThan(20);
});
