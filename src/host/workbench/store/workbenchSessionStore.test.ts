/*
 * Runs the store against real temporary folders and checks both what it gives back and what it
 * appends to the log. Most cases save through one store and load through a second one on the same
 * folder, so that nothing the first one remembers can hide what is missing on disk. The helper
 * `commits` turns the log into the list of places that each save wrote.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { conversation, message, messages } from "../../../shared/testing/conversations.ts";
import { openStore } from "../../testing/conversationStore.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";

const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };

async function makeStore() {
  const root = await temporaryFolder();
  // The log that the store keeps for the conversation "s1"; the tests that look at it leave the id
  // as it is.
  const log = path.join(root, "logs-v1", "s1.jsonl");
  /** Of every line of the log but the header: the length, and the places that it changes. */
  const commits = () =>
    readFileSync(log, "utf8")
      .trimEnd()
      .split("\n")
      .slice(1)
      .map((line) => JSON.parse(line).payload)
      .map(({ revision, historyLength, historyChanges, outputsChanged }) => ({
        revision,
        historyLength,
        changed: historyChanges.map(({ index }: { index: number }) => index),
        outputsChanged,
      }));
  return { root, log, commits, store: openStore(root) };
}

const outputs = {
  revision: 1,
  capturedAt: 5,
  freshness: "live",
  files: [],
  subagents: [],
  processes: [],
  browsers: [],
  sources: [],
} as const;

// Entries count from 0 in `changed`: message 3 is rewritten at place 2 and message 4 added at
// place 3, so the second save lists [2, 3].
test("a growing conversation is on disk as it grows, and a save writes what changed", async () => {
  const { root, store, commits } = await makeStore();
  expect(await store.load("s1")).toBeNull();
  const first = conversation({ history: messages(1, 3), outputs });
  await store.save(first);
  const grown = { ...first, updatedAt: 3, history: [...messages(1, 2), message(3, "好"), message(4)] };
  await store.save(grown);
  // Cutting the history to two entries changes no place, only `historyLength`. Dropping the
  // outputs counts as a change of them.
  const { outputs: _, ...shorter } = { ...grown, history: grown.history.slice(0, 2) };
  await store.save(shorter);
  // A store that has never seen the conversation saves the same content: this makes a revision of
  // its own, but names no place as changed.
  await openStore(root).save(shorter);
  expect(commits()).toEqual([
    { revision: 1, historyLength: 3, changed: [0, 1, 2], outputsChanged: true },
    { revision: 2, historyLength: 4, changed: [2, 3], outputsChanged: false },
    { revision: 3, historyLength: 2, changed: [], outputsChanged: true },
    { revision: 4, historyLength: 2, changed: [], outputsChanged: false },
  ]);
  expect(await openStore(root).load("s1")).toEqual(shorter);
  // The list carries the conversations without their entries.
  expect(await store.list("w1")).toEqual([{ ...shorter, history: [] }]);
});

test("what holds only the end of a conversation is saved without the beginning getting lost", async () => {
  const { root, store, commits } = await makeStore();
  const whole = conversation({ history: messages(1, 50), outputs });
  await store.save(whole);
  const working = await store.loadWorkingSession("s1");
  // Without a limit, the working session holds the last 30 entries, here 21 to 50.
  expect(working?.history).toEqual(messages(21, 50));
  if (!working) return;
  // Whoever reads the whole conversation meanwhile changes nothing about what the other one holds.
  await store.load("s1");
  // The first 29 entries held are messages 21 to 49. Message 50 is rewritten and 51 is new, which
  // are places 49 and 50 of the whole conversation, not 29 and 30 of the part.
  await store.save({
    ...working,
    history: [...working.history.slice(0, 29), message(50, "改"), message(51)],
  });
  expect(commits().at(-1)).toMatchObject({ historyLength: 51, changed: [49, 50] });
  // A summary is saved with a new title only; the load below shows that the entries stay as they
  // were.
  const summary = await store.loadSummary("s1");
  if (summary) await store.save({ ...summary, title: "周报" });
  const history = [...messages(1, 49), message(50, "改"), message(51)];
  expect(await openStore(root).load("s1")).toEqual({ ...whole, title: "周报", history });
  // Sequence numbers may have gaps: 60 follows 51. After that, 55 is unknown and would stand
  // before 60, so the save below is refused.
  await store.save({ ...whole, history: [...history, message(60)] });
  // A new entry cannot stand before one that is known.
  await expect(store.save({ ...working, history: [message(50), message(55)] })).rejects.toThrow(
    "WORKBENCH_HISTORY_INVALID",
  );
});

// The same array is changed in place between the saves. The store must not take it for unchanged
// because the object is the same, nor keep the caller's array as its memory of what was saved.
test("whoever adds to the list that was saved loses nothing", async () => {
  const { root, store } = await makeStore();
  const history = messages(1, 2);
  const session = conversation({ history });
  await store.save(session);
  history.push(message(3));
  history[0] = message(1, "改");
  await store.save(session);
  expect((await openStore(root).load("s1"))?.history).toEqual([message(1, "改"), message(2), message(3)]);
});

test("a conversation keeps its workspace and its owner", async () => {
  const { store, commits } = await makeStore();
  const session = conversation({ ownerScope: owner });
  await store.save(session);
  const { ownerScope: _, ...ownerless } = session;
  const elsewhere = { ...session, workspaceId: "w2", ownerScope: { ...owner, workspaceId: "w2" } };
  // A save without the owner, one from another workspace and one by another actor are all refused.
  for (const other of [ownerless, elsewhere, { ...session, ownerScope: { ...owner, actorId: "a2" } }]) {
    await expect(store.save(other)).rejects.toThrow("WORKBENCH_STORE_SCOPE_VIOLATION");
  }
  // The refused saves have left nothing in the log.
  expect(commits()).toHaveLength(1);
});

// The question awaits the user's input at sequence 2, and the answer comes at 4, with another
// message in between. The store itself adds the question to the answer as `clarificationContext`.
test("an answer keeps the question that it was given to", async () => {
  const { store } = await makeStore();
  const question: StructuredHistoryEntry = {
    sequence: 2,
    at: 2,
    kind: "tool",
    toolCall: { id: "c1", title: "哪一周？", kind: "other", status: "completed", awaitingUserInput: true },
  };
  const answer: StructuredHistoryEntry = { sequence: 4, at: 4, kind: "user-message", text: "上周" };
  const session = conversation({ history: [message(1), question, message(3)] });
  await store.save(session);
  await store.save({ ...session, history: [...session.history, answer] });
  const answered = { ...answer, clarificationContext: question };
  expect((await store.load("s1"))?.history[3]).toEqual(answered);
  // With a limit of 1 the question is not among the entries, yet the answer still carries it.
  expect((await store.loadWorkingSession("s1", 1))?.history).toEqual([answered]);
  // Whoever writes the message again need not know the question.
  await store.save({
    ...session,
    history: [message(1), message(2), message(3), { ...answer, text: "本周" }],
  });
  expect((await store.load("s1"))?.history[3]).toEqual({ ...answered, text: "本周" });
});

// Fractions of a millisecond are cut off: 9.5 becomes 9 and 7.5 becomes 7. The creation time stays
// that of the first save, while the update time follows the last one, even backwards.
test("a log can be read again whatever the clock said", async () => {
  const { root, store } = await makeStore();
  const session = conversation({ createdAt: 9.5, updatedAt: 8.5, history: [{ ...message(1), at: 7.5 }] });
  await store.save(session);
  await store.save({ ...session, createdAt: 3, updatedAt: 2 });
  const stored = { ...session, createdAt: 9, updatedAt: 2, history: [{ ...message(1), at: 7 }] };
  expect(await openStore(root).load("s1")).toEqual(stored);
});

// Deleting twice is no error. Afterwards the same id may be used in another workspace, which a
// conversation that still exists would refuse.
test("a deleted conversation is gone, and its name is free again", async () => {
  const { store, log } = await makeStore();
  await store.save(conversation({ history: messages(1, 2) }));
  await store.delete("s1");
  await store.delete("s1");
  expect([await store.load("s1"), await store.list("w1"), existsSync(log)]).toEqual([null, [], false]);
  const another = conversation({ workspaceId: "w2", history: messages(1, 1) });
  await store.save(another);
  expect(await store.load("s1")).toEqual(another);
});

test("two stores on one folder see what the other one did", async () => {
  const { root, store, commits } = await makeStore();
  const other = openStore(root);
  const session = conversation({ history: messages(1, 2) });
  // Both stores save the same content at once. Neither is refused, and each save gets its own
  // revision, 1 and 2.
  await Promise.all([store.save(session), other.save(session)]);
  await other.save({ ...session, history: messages(1, 3) });
  // This store last saved before the other one added message 3, so what it remembers is out of
  // date by now.
  await store.save({ ...session, history: messages(1, 4) });
  expect(commits().map(({ revision }) => revision)).toEqual([1, 2, 3, 4]);
  expect((await other.load("s1"))?.history).toEqual(messages(1, 4));
});

test("a conversation whose log vanished fails to open until it is saved again", async () => {
  const { root, store, log } = await makeStore();
  const session = conversation({ history: messages(1, 100) });
  await store.save(session);
  rmSync(log);
  await expect(store.load("s1")).rejects.toMatchObject({ code: "ENOENT" });
  // Only message 101 is new to this store, but the log is gone. All 101 entries have to be written
  // again, which a fresh store confirms.
  await store.save({ ...session, history: messages(1, 101) });
  expect((await openStore(root).load("s1"))?.history).toEqual(messages(1, 101));
});
