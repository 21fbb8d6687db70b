import { expect, test } from "vitest";
import { readServerSentEvents } from "./serverSentEvents.ts";

async function* chunksOf(text: string, size: number): AsyncGenerator<Uint8Array> {
  const bytes = new TextEncoder().encode(text);
  for (let start = 0; start < bytes.length; start += size) yield bytes.subarray(start, start + size);
}

test.each([1, 1000])("parses a stream that arrives in chunks of %i bytes", async (size) => {
  const text = "\ufeffdata: 你\r\ndata:好\r\n\r\n: ping\n\nid: 7\revent: gap\rdata: x\r\rdata: cut off\n";
  const comments: string[] = [];
  const events = readServerSentEvents(chunksOf(text, size), { onComment: (each) => comments.push(each) });
  const received: unknown[] = [];
  for await (const event of events) received.push(event);
  expect(received).toEqual([{ data: "你\n好" }, { id: "7", event: "gap", data: "x" }]);
  expect(comments).toEqual(["ping"]);
});

test.each([1, 1000])("fails at an oversized event in chunks of %i bytes", async (size) => {
  const text = `data: ok\n\ndata: ${"x".repeat(50)}\n\ndata: late\n\n`;
  const events = readServerSentEvents(chunksOf(text, size), { maxEventLength: 20 });
  expect((await events.next()).value).toEqual({ data: "ok" });
  await expect(events.next()).rejects.toThrow("SSE_EVENT_TOO_LARGE");
});
