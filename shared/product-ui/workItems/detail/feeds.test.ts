/*
 * Tests the feeds, the row building, the structure layout and the rules for references and
 * results, without a server or a rendered page. The builders derive ids and times from a number of
 * seconds, so that `c2` is the comment of second 2 and the order can be read from the names. Ports
 * are small objects whose `subscribe` hands the feed's listener to the test, which then sends
 * events itself. As the feeds answer events asynchronously, the outcome is awaited with
 * `vi.waitFor`.
 */
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { WorkCommentItem } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { WorkItemExecution } from "@corvane/client-sdk/workItems/executions.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { createCollaborationFeed } from "./activity/collaborationFeed.ts";
import { createExecutionFeed } from "./activity/executionFeed.ts";
import { addKnowledgeReferences } from "./activity/knowledgeReferences.ts";
import { latestResults } from "./activity/latestResults.ts";
import { buildActivityRows } from "./activity/rows.ts";
import type { CollaborationPort, ExecutionPort } from "./ports.ts";
import { layoutWorkItemStructure } from "./relations/structureLayout.ts";

const t = createTranslator("en-US");
/**
 * Seconds since the epoch: `at(2)` is 1970-01-01T00:00:02.000Z.
 */
const at = (second: number) => new Date(second * 1000).toISOString();
/**
 * The change goes into the inner comment, not the item around it. The cast allows leaving out
 * fields that these tests don't need.
 */
const comment = (second: number, change?: object) =>
  ({
    comment: { id: `c${second}`, createdAt: at(second), version: 0, ...change },
    reactions: [],
  }) as unknown as WorkCommentItem;
/**
 * A finished run that no comment started, unless the change says otherwise.
 */
const run = (second: number, change?: object) =>
  ({
    id: `r${second}`,
    createdAt: at(second),
    state: "SUCCEEDED",
    source: { type: "WORK_ITEM" },
    version: 1,
    logs: [],
    ...change,
  }) as unknown as WorkItemExecution;

test("earlier comments stay when new ones arrive, and follow edits; after a flood the feed starts over", async () => {
  const stored = [1, 2, 3, 4, 5].map((second) => comment(second));
  let notify: (event: EventEnvelopeV1) => void = () => {};
  // Serves pages of two from the end. The cursor is the index before which a page ends: of five
  // comments the first page is c4 and c5 with cursor 3, the next c2 and c3 with cursor 1.
  const port: CollaborationPort = {
    async refresh(cursor) {
      const end = Number(cursor ?? stored.length);
      const start = Math.max(0, end - 2);
      const comments = { items: stored.slice(start, end), hasMore: start > 0, nextCursor: String(start) };
      return {
        comments,
        timeline: { items: [], hasMore: false },
        subscribers: [],
        orchestrationRuns: [],
        currentActorId: "",
      };
    },
    subscribe: (listener) => ((notify = listener), () => {}),
  };
  const feed = createCollaborationFeed(port);
  const shown = () =>
    feed.store
      .get()
      .comments.items.map((item) => `${item.comment.id}v${item.comment.version}`)
      .join(" ");
  // Has to come before the event below, as `notify` does nothing until the feed has subscribed.
  feed.follow();
  feed.merge(await port.refresh());
  await feed.loadUntil("c2");
  stored.push(comment(6));
  stored[1] = comment(2, { version: 1 });
  // Names only the edited comment, yet the new c6 has to appear as well.
  notify({ payload: { commentId: "c2" } } as unknown as EventEnvelopeV1);
  await vi.waitFor(() => expect(shown()).toBe("c2v1 c3v0 c4v0 c5v0 c6v0"));

  // The newest page is now c8 and c9. It doesn't touch the held c2 to c6, and c7 between them is
  // unknown, so the feed has to let go of the old ones. Loading earlier then brings c6 and c7.
  stored.push(comment(7), comment(8), comment(9));
  feed.merge(await port.refresh());
  await feed.loadEarlier();
  expect(shown()).toBe("c6v0 c7v0 c8v0 c9v0");
});

test("a log takes messages from events, reads what a gap left out, and a late response changes no state", async () => {
  const message = (seq: number): ExecutionMessage => ({
    seq,
    kind: "TEXT",
    content: "x",
    occurredAt: at(seq),
  });
  // What the server answers after the gap: the two messages that follow the held ones, and a newer
  // version of the run, which has succeeded by then.
  const refresh = vi.fn<ExecutionPort["refresh"]>(async () => [
    run(1, { version: 9, logs: [3, 4].map(message) }),
  ]);
  let notify: Parameters<ExecutionPort["subscribe"]>[0] = () => {};
  const feed = createExecutionFeed({
    refresh,
    subscribe: (listener) => ((notify = listener), () => {}),
  } as Partial<ExecutionPort> as ExecutionPort);
  const running = run(1, { state: "RUNNING", logs: [message(1)] });
  feed.follow();
  feed.merge([running]);
  // The first 2 extends the log, the second is a duplicate and changes nothing, and 4 leaves a gap
  // that calls for a refresh.
  for (const seq of [2, 2, 4])
    notify({
      route: "append-messages",
      attemptId: "r1",
      occurredAt: "",
      payload: { messages: [message(seq)] },
    });
  await vi.waitFor(() => expect(feed.store.get().logs["r1"]?.map(({ seq }) => seq)).toEqual([1, 2, 3, 4]));
  // One call proves that neither the appended message nor the duplicate caused a refresh, and its
  // argument that 4 wasn't taken into the log.
  expect(refresh.mock.calls).toEqual([[{ r1: 2 }]]);
  // Version 1 comes after version 9, as when a slow response is overtaken, and must not set the
  // run back to running.
  feed.merge([running]);
  expect(feed.store.get().executions).toMatchObject([{ state: "SUCCEEDED" }]);
});

test("a run stands in its comment's thread, and only a live one precedes the comments that were read", () => {
  // As more comments exist, the oldest one read, c10, sets the horizon at second 10. The parent of
  // c15 isn't among them.
  const items = [
    comment(10),
    comment(11, { deleted: true }),
    comment(14, { parentId: "c10" }),
    comment(15, { parentId: "c0" }),
  ];
  const runs = [
    run(12, { source: { type: "WORK_ITEM_COMMENT", id: "c10" } }),
    run(2),
    run(1, { state: "AWAITING_INPUT" }),
  ];
  const rows = buildActivityRows(
    { comments: { items, hasMore: true }, timeline: { items: [], hasMore: false } },
    runs,
  );
  // r2 is gone because it ended before the horizon, and c11 because it was deleted and has no
  // replies. r1 is older still but waits for input, so it stays.
  expect(rows).toMatchObject([
    { id: "r1" },
    { id: "c10", entries: [{ id: "r12" }, { comment: { id: "c14" } }] },
    { id: "c15" },
  ]);
});

test("the structure centres each level under the item", () => {
  const item = (id: string, parentId?: string) => ({
    id,
    parentId,
    identifier: id,
    title: id,
    status: "TODO",
    allowedActions: [],
  });
  const below = [item("a", "it"), item("b", "it"), item("c", "it"), item("d", "b")];
  // Ancestors are passed from the nearest upwards and come out from the top down. Three siblings
  // 268 apart stand at -268, 0 and 268; d is alone on its level and stands at 0.
  const nodes = layoutWorkItemStructure(item("it"), [item("parent"), item("root")], below, t);
  expect(nodes.map(({ item: { id }, x, y }) => `${id} ${x},${y}`)).toEqual([
    "root 0,24",
    "parent 0,176",
    "it 0,328",
    "a -268,496",
    "b 0,496",
    "c 268,496",
    "d 0,664",
  ]);
});

test("a document is referred to once, and too many are refused as a whole", () => {
  const documents = Array.from({ length: 21 }, (_, index) => ({ id: `d${index}`, version: 1, title: "New" }));
  const draft = {
    blocks: [{ kind: "KNOWLEDGE_REFERENCE", text: "d0:1" }],
    titles: new Map([["d0:1", "Old"]]),
  } as const;
  // The block isn't repeated, but the title is the newly picked one.
  expect(addKnowledgeReferences(draft, documents.slice(0, 1), t)).toEqual({
    ...draft,
    titles: new Map([["d0:1", "New"]]),
  });
  // One reference is held and 20 of the 21 documents are new, which is one too many.
  expect(addKnowledgeReferences(draft, documents, t)).toBe(false);
});

test("what is to be reviewed is each agent's last answer since work began, or what an orchestration has made", () => {
  const answer = (second: number, authorId: string) =>
    comment(second, { authorId, answerSource: { attemptId: `r${second}` } });
  // c1 is older than the beginning at second 2, and c5 is no agent's answer.
  const items = [answer(1, "ann"), answer(3, "ann"), answer(4, "bob"), comment(5), answer(6, "ann")];
  const began = { type: "STATUS_CHANGED", summary: "IN_PROGRESS", occurredAt: at(2) };
  const made = [{ runId: "flow", status: "COMPLETED", resultSummary: "Done" }];
  const results = (comments: readonly WorkCommentItem[], changes: readonly object[]) => {
    const page = { hasMore: false };
    const { answers, runs } = latestResults({
      comments: { ...page, items: comments },
      timeline: { ...page, items: changes as never },
      orchestrationRuns: made as never,
    });
    return [...answers.map((item) => item.comment.id), ...runs.map(({ runId }) => runId)];
  };
  // Ann comes first because a map keeps the place of a key's first entry, here c3, while its value
  // becomes c6.
  expect(results(items, [began])).toEqual(["c6", "c4"]);
  // Without a known beginning only the very last answer counts, so Bob's is left out.
  expect(results(items, [])).toEqual(["c6"]);
  // The only answer precedes the beginning, so the finished orchestration takes its place.
  expect(results(items.slice(0, 1), [began])).toEqual(["flow"]);
});
