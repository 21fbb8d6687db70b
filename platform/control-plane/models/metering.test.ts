import { expect, test, vi } from "vitest";
import { StreamedResponse } from "../module.ts";
import { ChatRequest } from "./chatRequest.ts";
import { metered, type ModelCallMeter } from "./metering.ts";

const content = [
  { text: "会" + "x".repeat(343) },
  { text: "é\n" },
  { image_url: { url: "y".repeat(1_000_000) } },
];
const chat = new ChatRequest(Buffer.from(JSON.stringify({ model: "m", messages: [{ content }] })));
const usage = JSON.stringify({ usage: { prompt_tokens: 7, completion_tokens: 3 } });
const delta = `data: ${JSON.stringify({ choices: [{ delta: { content: "z".repeat(35) } }] })}\n\n`;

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
    for await (const chunk of response.chunks) passed.push(chunk);
    expect(passed).toEqual(chunks);
    expect(meter.mock.calls).toEqual([
      [{ inputTokens, outputTokens, cacheReadTokens: 0, cacheWriteTokens: 0 }],
    ]);
  },
);
