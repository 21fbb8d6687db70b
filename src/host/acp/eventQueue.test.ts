/*
 * Checks how the session's event queue behaves at its limit and at its end: ordinary events give
 * way to those that must arrive, and the checkpoint leaves out what was dropped. Each test uses a
 * queue of its own.
 */
import { expect, test } from "vitest";
import type { SessionUpdate } from "../../main/agentRuntime/sessionUpdate.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { AcpEventQueue } from "./eventQueue.ts";

/**
 * Repeats the queue's own limit, which is not exported; the two must change together.
 */
const CAPACITY = 2000;

const toolCall: AcpToolCall = { id: "call", title: "Write", kind: "edit", status: "completed" };
const text = (number: number): SessionUpdate => ({ kind: "agent-message", text: String(number) });
const precious: Record<string, SessionUpdate> = {
  resources: { kind: "tool-call", toolCall, resourceDelta: { version: 1, files: [] } },
  "permission requests": {
    kind: "permission-request",
    request: { requestId: "rpc:number:1", toolCall, options: [], requestedAt: 0 },
  },
  "answered permissions": { kind: "permission-resolved", requestId: "rpc:number:1", requestedTool: toolCall },
};

/**
 * Closing comes first, or the loop would wait forever for a next event.
 */
async function drain(queue: AcpEventQueue): Promise<SessionUpdate[]> {
  queue.close();
  const events: SessionUpdate[] = [];
  for await (const event of queue) events.push(event);
  return events;
}

// Of 2010 events, 0 to 9 are dropped, so the count ends at 2000 and the first one left is 10.
test("a full queue loses its oldest events, and its count with them", async () => {
  const queue = new AcpEventQueue();
  for (let number = 0; number < CAPACITY + 10; number += 1) queue.push(text(number));
  expect(queue.checkpoint).toBe(CAPACITY);
  const events = await drain(queue);
  expect(events.length).toBe(CAPACITY);
  expect([events[0], events.at(-1)]).toEqual([text(10), text(CAPACITY + 9)]);
});

test.each(Object.entries(precious))("%s are never lost", async (_what, event) => {
  const queue = new AcpEventQueue();
  // 1999 events that must arrive and one text fill the queue. The next push evicts that text, the
  // one after finds nothing to evict and throws, and a further text is dropped silently.
  for (let number = 1; number < CAPACITY; number += 1) queue.push(event);
  queue.push(text(1));
  queue.push(event);
  expect(() => queue.push(event)).toThrow("WORKBENCH_ACP_RESOURCE_QUEUE_LIMIT");
  queue.push(text(2));
  expect(queue.checkpoint).toBe(CAPACITY);
  expect(await drain(queue)).toEqual(Array.from({ length: CAPACITY }, () => event));
});

test("readers are served in their order, and the end reaches all of them", async () => {
  const queue = new AcpEventQueue();
  const readers = [queue.next(), queue.next(), queue.next()];
  queue.push(text(1));
  queue.push(text(2));
  queue.close();
  // Ignored, since the queue has ended; the third reader already got the end.
  queue.push(text(3));
  expect(queue.checkpoint).toBe(2);
  expect(await Promise.all(readers)).toEqual([
    { done: false, value: text(1) },
    { done: false, value: text(2) },
    { done: true, value: undefined },
  ]);
});
