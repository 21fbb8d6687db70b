/*
 * Measures how much of a conversation's beginning the provider can serve from its cache. Each test
 * builds two requests with `messages.request`, and entriesOf lists for both the texts up to each
 * block of the instructions and of the first message. servedOf then looks for the longest such
 * beginning of the second request that the first one had stored. Nothing is sent.
 */
import { isRecord, parseJson, recordsIn, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { FOR_THIS_REQUEST, withBackground } from "@corvane/client-sdk/workbench/promptContext.ts";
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
function entriesOf(system: string, question: string) {
  const asked = [
    { role: "system", content: system },
    { role: "user", content: question },
  ];
  const chat = new ChatRequest(Buffer.from(JSON.stringify({ model: "m", messages: asked })));
  const body = parseJson(String(messages.request(upstream, chat, new Set()).body));
  const blocks = [valueAt(body, "system"), valueAt(body, "messages", 0, "content")].flatMap(recordsIn);
  const entries = blocks.map(({ cache_control: mark }, index) => ({
    text: blocks.slice(0, index + 1).map(({ text }) => text),
    isStored: isRecord(mark),
  }));
  // Checked for every request built here, because the provider takes no more than four marks in
  // one.
  expect(entries.filter(({ isStored }) => isStored).length).toBeLessThanOrEqual(4);
  return entries;
}

/** What the provider needn't read again. */
function servedOf(first: ReturnType<typeof entriesOf>, second: typeof first): string {
  // The bar keeps the borders of blocks in the comparison, so the same text divided elsewhere
  // finds nothing.
  const stored = first.flatMap(({ text, isStored }) => (isStored ? text.join("|") : []));
  return second.findLast(({ text }) => stored.includes(text.join("|")))?.text.join("") ?? "";
}

test.each([
  ["short answers", 90, 40],
  ["long answers", 3000, 3],
])("what was said before a question is in the cache for the next one: %s", (_answers, length, count) => {
  const ask = (answers: number) => {
    const said = Array.from({ length: answers }, (_, index) => `{"text":"${index}. ${"x".repeat(length)}"}`);
    const recalled = `Pier ${answers} is new.\n`.repeat(200);
    const background = [...said, FOR_THIS_REQUEST, recalled].join("\n");
    return entriesOf("Be brief.", withBackground(background, "How deep is it?\n".repeat(200)));
  };
  // Splitting gives the number of x's served plus one. With 90 and 40 there are 3600 x's, so this
  // must be above 2600.
  const served = servedOf(ask(count), ask(count + 1)).split("x").length;
  expect(count * length - served).toBeLessThan(1000);
});

test("instructions are in the cache for the next conversation, which is in another folder", () => {
  // 200 lines of 12 characters make two full blocks of 1008 each. The folder stands in the rest,
  // so 2016 characters are served.
  const begin = (folder: string) => entriesOf(`${"- Be brief.\n".repeat(200)}Folder: ${folder}`, "Hi");
  expect(servedOf(begin("/a"), begin("/b")).length).toBeGreaterThan(1000);
});
