/*
 * Checks what a companion may learn from, against a store in a temporary folder. The first test
 * takes the queue of messages through failure, retry, changed text and skipping; the second covers
 * which conversations and turns reach the transcript and its search; the third covers
 * conversations with a refusal to remember. Within a test the steps build on each other, since
 * they share one store and later saves replace earlier ones under the same id.
 */
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { expect, test } from "vitest";
import { conversation } from "../../../../shared/testing/conversations.ts";
import { openStore } from "../../../testing/conversationStore.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";

const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };

/**
 * The time equals the sequence, so ordering by time within a conversation is ordering by sequence.
 */
const said = (sequence: number, text: string): StructuredHistoryEntry => ({
  sequence,
  at: sequence,
  kind: "user-message",
  text,
});
const answered = (sequence: number, text = "好的"): StructuredHistoryEntry => ({
  sequence,
  at: sequence,
  kind: "agent-message",
  messagePhase: "final_answer",
  text,
});

test("a failure holds back what is outstanding until the user tries again", async () => {
  const store = openStore(await temporaryFolder());
  // Two sources come from this: the blank message is dropped, and the last one has no final answer
  // after it yet.
  const history = [
    said(1, "喜欢茶"),
    answered(2),
    said(3, "  "),
    said(4, "写表格"),
    answered(5),
    said(6, "在跑"),
  ];
  const session = conversation({ ownerScope: owner, history });
  await store.save(session);
  // Page 9 lies past the end. With two runnable sources and one to a page it becomes page 2, which
  // holds the older message, as the newest comes first.
  const page = () => store.memorySourcesPage("w1", 9, 1, owner);
  const first = await page();
  expect(first).toMatchObject({ total: 2, pending: 2, failed: 0, page: 2, errorCode: "" });
  const [tea] = first.items;
  expect(tea).toMatchObject({ sourceSequence: 1, text: "喜欢茶" });
  if (!tea) return;
  await store.markMemorySource("w1", tea, "failed", "MODEL_DOWN", owner);
  // One message failed, but both are blocked, so the page is empty while two are still pending.
  expect(await page()).toMatchObject({ items: [], failed: 1, pending: 2, errorCode: "MODEL_DOWN" });
  await store.retryMemorySources("w1", owner);
  expect((await store.memorySourcesPage("w1", 1, 5, owner)).items.map(({ text }) => text)).toEqual([
    "写表格",
    "喜欢茶",
  ]);

  // A changed message is a new one, and the old result doesn't count for it.
  await store.save({ ...session, updatedAt: 3, history: [said(1, "喜欢咖啡"), ...history.slice(1)] });
  await expect(store.markMemorySource("w1", tea, "completed", "", owner)).rejects.toThrow(
    "COMPANION_MEMORY_LOCAL_SOURCE_CHANGED",
  );
  // Disables the coffee text at sequence 1, the table request and the message that still runs.
  await store.skipMemorySources("w1", owner);
  await store.save({ ...session, updatedAt: 4, state: "completed" });
  // The original text is back at sequence 1, while the checkpoint there now belongs to the coffee
  // text, so it's pending again. The last message is settled by now but stays disabled.
  expect((await store.memorySourcesPage("w1", 1, 5, owner)).items.map(({ text }) => text)).toEqual([
    "喜欢茶",
  ]);
  await expect(store.memorySourcesPage("w2", 1, 5, owner)).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
});

test("the transcript has the owner's answered turns, without what is excluded or hidden", async () => {
  const store = openStore(await temporaryFolder());
  const of = (id: string, text: string, more = {}) =>
    store.save(conversation({ id, ownerScope: owner, history: [said(1, text), answered(2)], ...more }));
  // Sequence 3 is excluded by the call below, and 5 has no answer.
  await of("own", "茶", { history: [said(1, "茶"), answered(2), said(3, "酒"), answered(4), said(5, "水")] });
  await of("pet", "宠物", {
    experience: "digital-companion",
    directoryBookmark: "digital-companion:t1:a1",
    updatedAt: 9,
  });
  await of("otherPet", "别人", {
    experience: "digital-companion",
    directoryBookmark: "digital-companion:t1:a2",
  });
  await of("hidden", "藏");
  await of("old", "旧", { legacyWorkerId: "0193f6d2-0000-7000-8000-00000000000b" });
  await of("foreign", "外", { ownerScope: { ...owner, actorId: "a2" } });
  // Each is a page of its own.
  for (const id of ["long1", "long2"]) await of(id, "多".repeat(300_000));
  const rows = await store.memoryTranscript(
    "w1",
    owner,
    new Map([["own", new Set([3])]]),
    new Set(["hidden"]),
  );
  const bodies = rows.map(({ body }) => body);
  // Four characters are enough to tell the bodies apart: the question, a line break and the start
  // of the answer.
  expect(bodies.map((body) => body.slice(0, 4))).toEqual(["宠物\n好", "多多多多", "多多多多", "茶\n好的"]);

  const find = async (query: string) =>
    (await store.memoryTranscript("w1", owner, undefined, undefined, query)).map(({ body }) =>
      body.slice(0, 4),
    );
  expect(await find("宠物在哪里？")).toEqual(["宠物\n好"]);
  // Replaces the conversation of that id, and its later time puts it before the pet's, which has
  // 9.
  await of("own", "宠物店", { updatedAt: 10 });
  expect(await find("宠物在哪里？")).toEqual(["宠物店\n", "宠物\n好"]);

  // A search brings the index up to date, which then tells where to look, but for what changes later.
  await store.search("w1", "宠物");
  expect(await find("宠物在哪里？")).toEqual(["宠物店\n", "宠物\n好"]);
  expect(await find("水果")).toEqual([]);
  // Saved after the search has updated the index, so the new text has to be found without its
  // help. This lookup passes no hidden ids, which is why the conversation may appear.
  await of("hidden", "水果", { updatedAt: 11 });
  expect(await find("水果")).toEqual(["水果\n好"]);
});

test("a conversation in which something was not to be remembered teaches only what was asked for", async () => {
  const store = openStore(await temporaryFolder());
  // The text includes what was pasted, while the user's own words stand apart in userText. The
  // queue and the transcript are both expected to use only the latter.
  const pasted = { ...said(5, "这是什么？ 付款到 DE00"), userText: "这是什么？" };
  const save = (id: string, ...history: StructuredHistoryEntry[]) =>
    store.save(conversation({ id, ownerScope: owner, history, state: "completed" }));
  await save(
    "secret",
    said(1, "我喜欢茶"),
    answered(2),
    said(3, "记住：我喜欢咖啡"),
    answered(4),
    said(5, "总结这封信，但不要记住"),
    answered(6, "付款到 DE00"),
  );
  await save("open", pasted, answered(6));
  const texts = async () => (await store.memorySourcesPage("w1", 1, 9, owner)).items.map(({ text }) => text);
  // The refusal at sequence 5 takes out the plain remark about tea and itself, but not the
  // explicit request at 3.
  expect((await texts()).toSorted()).toEqual(["记住：我喜欢咖啡", "这是什么？"]);
  // The transcript is stricter than the queue: the conversation with the refusal is missing
  // altogether, its explicit request included.
  expect((await store.memoryTranscript("w1", owner)).map(({ body }) => body)).toEqual(["这是什么？\n好的"]);
});
