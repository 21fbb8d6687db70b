/*
 * Runs ChatTimeline against an in-memory room and checks which part of it is shown after each
 * move. openRoom supplies the stored messages, a counted load function and a timeline over both; a
 * test changes the store, calls the timeline and compares the tuple from shown. The number of load
 * calls matters as well, since it proves when pages are reused or refreshes joined.
 */
import { expect, test, vi } from "vitest";
import type { ChatMessage } from "../types.ts";
import { ChatTimeline, type ChatPage } from "./chatTimeline.ts";

const message = (sequence: number, content = "") =>
  ({ id: `m${sequence}`, sequence, content, createdAt: "2026-05-04T08:00:00Z" }) as ChatMessage;

/** A room as the control plane serves it, a hundred messages a page. */
function openRoom(count: number, readSequence = count) {
  // Pages are cut in insertion order without sorting, so added messages need rising sequences.
  // Setting an existing key keeps its place.
  const stored = new Map(Array.from({ length: count }, (_, index) => [index + 1, message(index + 1)]));
  const latest = () => Math.max(0, ...stored.keys());
  const load = vi.fn(async (before = Infinity): Promise<ChatPage<string>> => {
    const older = [...stored.values()].filter(({ sequence }) => sequence < before);
    const unread = latest() - readSequence;
    return {
      view: "room",
      messages: older.slice(-100),
      hasMoreBefore: older.length > 100,
      latestSequence: latest(),
      unread: unread > 0 ? { firstSequence: readSequence + 1, count: unread } : undefined,
    };
  });
  const timeline = new ChatTimeline(load);
  const shown = () => {
    const { messages, hasMoreBefore, hasMoreAfter } = timeline.getSnapshot();
    return [messages[0]?.sequence, messages.at(-1)?.sequence, messages.length, hasMoreBefore, hasMoreAfter];
  };
  return { stored, load, timeline, shown };
}

test("a long room opens at its first unread message, and never holds more than a part of it", async () => {
  const { timeline, shown } = openRoom(50_000, 20_000);
  await timeline.open();
  expect(timeline.getSnapshot().unread).toEqual({ firstSequence: 20_001, count: 30_000 });
  // The newest page starts far above 20,001, so a second read ends 25 messages further on, before
  // 20,026. The window starts 25 before the unread one, at 19,976.
  expect(shown()).toEqual([19_976, 20_025, 50, true, true]);
  for (let page = 0; page < 5; page += 1) await timeline.loadNewer();
  // Five steps of 30 reach 20,175; of these 200 messages the first 50 are dropped.
  expect(shown()).toEqual([20_026, 20_175, 150, true, true]);
  for (let step = 0; step < 13; step += 1) await timeline.loadOlder();
  // Thirteen steps of 10 add 130 at the top and push as many out at the bottom.
  expect(shown()).toEqual([19_896, 20_045, 150, true, true]);
  await timeline.reveal();
  expect(shown()).toEqual([49_976, 50_000, 25, true, false]);
  expect(await timeline.locate("m49850")).toBe(49_850);
});

test("a room that was hidden is still where its reader was", async () => {
  const { stored, timeline, shown } = openRoom(250);
  await timeline.enter();
  for (let step = 0; step < 5; step += 1) await timeline.loadOlder();
  const [first] = shown();
  stored.set(251, message(251));
  await timeline.enter();
  expect(shown()).toEqual([first, 251, expect.any(Number), true, false]);
});

test("a refresh keeps unchanged messages, takes changes and drops what was deleted", async () => {
  const { stored, timeline, load, shown } = openRoom(250);
  await timeline.open();
  for (let step = 0; step < 10; step += 1) await timeline.loadOlder();
  // One read to open, one for the hundred messages before 226; ten steps of 10 use up that second
  // page.
  expect(load).toHaveBeenCalledTimes(2);
  const before = timeline.getSnapshot().messages;
  stored.set(130, message(130, "edited"));
  stored.delete(200);
  stored.set(251, message(251));
  await Promise.all([timeline.refresh(), timeline.refresh(true), timeline.refresh()]);
  // Three refreshes become one whole read of two pages, back to message 126.
  expect(load).toHaveBeenCalledTimes(4);
  const after = timeline.getSnapshot().messages;
  expect(shown()).toEqual([126, 251, 125, true, false]);
  expect(after.find(({ sequence }) => sequence === 130)?.content).toBe("edited");
  expect(after.find(({ sequence }) => sequence === 131)).toBe(
    before.find(({ sequence }) => sequence === 131),
  );
});

test("the own message takes its place at once, unless others came between", async () => {
  const { stored, timeline, load, shown } = openRoom(3);
  await timeline.open();
  stored.set(4, message(4));
  await timeline.add(message(4));
  expect(load).toHaveBeenCalledTimes(1);
  stored.set(5, message(5)).set(6, message(6));
  // Message 6 doesn't follow 4, so this reads and brings 5 along.
  await timeline.add(message(6));
  expect(shown()).toEqual([1, 6, 6, false, false]);
});

test("after a long sleep what is shown stays, and the rest is below", async () => {
  const { stored, timeline, shown } = openRoom(120);
  await timeline.open();
  for (let sequence = 121; sequence <= 400; sequence += 1) stored.set(sequence, message(sequence));
  await timeline.refresh();
  // The newest page starts at 301, which leaves a gap after 120, so the messages stay as they
  // were.
  expect(shown()).toEqual([96, 120, 25, true, true]);
  await timeline.loadNewer();
  expect(shown()).toEqual([96, 150, 55, true, true]);
});
