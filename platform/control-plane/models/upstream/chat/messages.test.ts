import { isRecord, isString, parseJson, recordsIn, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { withBackground } from "@corvane/client-sdk/workbench/promptContext.ts";
import { expect, test } from "vitest";
import { ChatRequest } from "../../chatRequest.ts";
import { messages } from "./messages.ts";

const upstream = {
  provider: "ANTHROPIC",
  baseUrl: "https://example.com",
  apiKey: "key",
  model: "claude-opus-5-5",
} as const;

/** What the request holds up to each of its blocks, and whether the provider is to store that. */
function entriesOf(content: string) {
  const chat = { model: "m", messages: ["system", "user"].map((role) => ({ role, content })) };
  const { body } = messages.request(upstream, new ChatRequest(Buffer.from(JSON.stringify(chat))), new Set());
  const request = parseJson(String(body));
  expect(String(body).split('"cache_control"').length).toBeLessThanOrEqual(5);
  const blocks = recordsIn(valueAt(request, "messages", 0, "content"));
  return blocks.map(({ cache_control: mark }, index) => ({
    text: blocks.slice(0, index + 1).map(({ text }) => text),
    isStored: isRecord(mark),
  }));
}

test.each([
  ["short answers", 90, 40],
  ["long answers", 3000, 3],
])("what was said before a question is in the cache for the next one: %s", (_answers, length, count) => {
  const ask = (answers: number) => {
    const said = Array.from({ length: answers }, (_, index) => `{"text":"${index}. ${"x".repeat(length)}"}`);
    return entriesOf(withBackground([...said, "The user: Ann"].join("\n"), "How deep is it?\n".repeat(200)));
  };
  const stored = ask(count).flatMap(({ text, isStored }) => (isStored ? text.join("|") : []));
  const found = ask(count + 1).findLast(({ text }) => stored.includes(text.join("|")));
  const served = found?.text.filter(isString).join("").match(/x/g)?.length ?? 0;
  expect(count * length - served).toBeLessThan(1000);
});
