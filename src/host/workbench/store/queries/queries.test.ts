/*
 * These tests run the store's index queries through a store opened on a temporary folder, so each
 * conversation is saved first and then read back by the query under test. Expected values come
 * from two sources: a function that does the same work on the whole history in memory, or ids
 * worked out by hand from the fixtures. Fixtures differ from the matching conversation in as few
 * fields as possible, so that a wrong result points at the condition that let it through.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { historyPageFromEntries } from "@corvane/client-sdk/workbench/historyPaging.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchHistoryPageRequest } from "@corvane/client-sdk/workbench/historyPages.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { SessionListFilter } from "../../../../main/workbench/sessionStore.ts";
import { sessionUsageFacts } from "../../../../main/workbench/usage/facts.ts";
import { conversation, message } from "../../../../shared/testing/conversations.ts";
import { openStore } from "../../../testing/conversationStore.ts";
import { createRandom } from "../../../testing/random.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { logPath } from "../log/file.ts";

/**
 * Owner queries compare all three ids; spreading this and changing only `actorId` is enough to
 * make a conversation somebody else's.
 */
const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };

/**
 * Each save is awaited before the next, so the conversations reach the store in the order of the
 * arguments.
 */
async function storeOf(...sessions: readonly StoredWorkbenchSession[]) {
  const store = openStore(await temporaryFolder());
  for (const session of sessions) await store.save(session);
  return store;
}

// The fixed seed repeats the same history and requests on each run, so that a failure can be
// reproduced.
test("a page that is read alone is the one that would be cut from the whole history", async () => {
  const { below } = createRandom(3);
  let sequence = 0;
  const history = Array.from({ length: 150 }, (): StructuredHistoryEntry => {
    // Sequences rise by 1 to 3 and so have gaps; a cursor may then name a sequence that no entry
    // has.
    sequence += 1 + below(3);
    const entry = { sequence, at: sequence };
    const actor = { id: `agent-${below(3)}`, name: "助手", type: "SQUAD" } as const;
    // Between 1 and 50 repetitions, so that entries differ widely in size.
    const text = `第${sequence}句`.repeat(1 + below(50));
    switch (below(5)) {
      case 0:
        // About one user message in four carries a message id, and those that do share the same
        // one.
        return {
          ...entry,
          kind: "user-message",
          text,
          ...(below(4) ? {} : { messageId: "workbench:steer:1" }),
        };
      case 1:
        // Tool calls share the id `c`, and about half of them wait for the user's input.
        return {
          ...entry,
          actor,
          kind: "tool",
          toolCall: {
            id: "c",
            title: "问",
            kind: "other",
            status: "completed",
            ...(below(2) ? {} : { awaitingUserInput: true }),
          },
        };
      default:
        return { ...entry, actor, kind: "agent-message", text };
    }
  });
  const store = await storeOf(conversation({ history }));
  const cursors = ["beforeSequence", "afterSequence", "aroundSequence"] as const;
  for (let tries = 0; tries < 100; tries += 1) {
    // An index of 3 is past the end of the three cursors and gives undefined, which makes a
    // request without a cursor.
    const cursor = cursors[below(4)];
    const request: WorkbenchHistoryPageRequest = {
      limit: 1 + below(40),
      ...(cursor && { [cursor]: below(sequence + 5) }),
      ...(below(2) ? { completeTurns: true } : {}),
      ...(below(2) ? { includeNavigation: true } : {}),
    };
    // The whole history is the reference: reading a page from the index has to give exactly what
    // cutting it in memory gives.
    const expected = historyPageFromEntries(history, request);
    expect(await store.historyPage("s1", request), JSON.stringify(request)).toEqual(expected);
  }
  // A limit of 0 is refused with an error, whereas an unknown conversation reads like one with an
  // empty history.
  await expect(store.historyPage("s1", { limit: 0 })).rejects.toThrow("WORKBENCH_HISTORY_PAGE_INVALID");
  expect(await store.historyPage("unknown", { includeNavigation: true })).toEqual(historyPageFromEntries([]));
});

test("lists are cut into pages, of everything or of certain conversations", async () => {
  // The ids run from s10 to s21 and `updatedAt` from 0 to 11, so s21 is the newest.
  const sessions = Array.from({ length: 12 }, (_, index) =>
    conversation({ id: `s${index + 10}`, updatedAt: index, ownerScope: owner, history: [message(1)] }),
  );
  // One condition keeps each of the last three out of the owner's list: the experience, the actor
  // and the workspace.
  const store = await storeOf(
    ...sessions,
    conversation({ id: "pet", experience: "digital-companion", ownerScope: owner }),
    conversation({ id: "foreign", ownerScope: { ...owner, actorId: "a2" } }),
    conversation({ id: "elsewhere", workspaceId: "w2" }),
  );
  const ids = async (...request: Parameters<typeof store.listWorkbenchPage>) => {
    const { items, ...page } = await store.listWorkbenchPage(...request);
    return { ...page, ids: items.map(({ id }) => id) };
  };
  expect(await ids("w1", 1, 3, owner)).toEqual({
    ids: ["s21", "s20", "s19"],
    total: 12,
    page: 1,
    pageSize: 3,
  });
  // Twelve conversations at five a page make three pages, so page 7 becomes page 3, which starts
  // at offset 10 and holds the last two.
  expect(await ids("w1", 7, 5, owner)).toEqual({ ids: ["s11", "s10"], total: 12, page: 3, pageSize: 5 });
  expect(await ids("w3", 7, 5)).toEqual({ ids: [], total: 0, page: 1, pageSize: 5 });
  // Without an owner the foreign conversation counts too, which makes 12 + 1; the companion and
  // the other workspace still stay out.
  expect((await ids("w1", 1, 100)).total).toBe(13);
  const archive = ["s15", "pet", "s11", "foreign", "s19", "s15", "elsewhere"];
  // The given order replaces the order by time. The repeated s15 counts once and three ids fall to
  // the filters, which leaves s15, s11 and s19, of which a page of two shows the first two.
  expect(await ids("w1", 1, 2, owner, archive)).toEqual({
    ids: ["s15", "s11"],
    total: 3,
    page: 1,
    pageSize: 2,
  });
  // In turn: a page below 1, a fractional page, a size above 100 and a query that is too long.
  for (const [page, size, query] of [
    [0, 5, ""],
    [1.5, 5, ""],
    [1, 101, ""],
    [1, 5, "x".repeat(101)],
  ] as const) {
    await expect(store.listWorkbenchPage("w1", page, size, owner, undefined, query)).rejects.toThrow(
      "WORKBENCH_PAGE_INVALID",
    );
  }
});

test("a list can be asked for the few conversations that matter", async () => {
  const projectLink = { directory: "/linked", directoryBookmark: "grant" };
  const store = await storeOf(
    conversation({ id: "old", updatedAt: 1, directory: "/old", projectLink, state: "completed" }),
    conversation({
      id: "new",
      updatedAt: 2,
      directory: "/new",
      state: "running",
      executionLocation: "cloud",
    }),
    conversation({ id: "foreign", workspaceId: "w2", updatedAt: 3, directory: "/old" }),
  );
  const ids = async (filter: SessionListFilter) =>
    (await store.list("w1", undefined, filter)).map(({ id }) => id);
  // The bound is inclusive, as `new` was updated at exactly 2; `foreign` is later still but lies
  // in another workspace.
  expect(await ids({ changedSince: 2 })).toEqual(["new"]);
  expect(await ids({ ids: ["old", "foreign", "unknown"] })).toEqual(["old"]);
  expect(await ids({ states: ["running", "starting"] })).toEqual(["new"]);
  expect(await ids({ directories: ["/old"] })).toEqual(["old"]);
  // A conversation is found by the directory of its project link as well as by its own.
  expect(await ids({ directories: ["/linked"] })).toEqual(["old"]);
  expect(await ids({ executionLocation: "cloud" })).toEqual(["new"]);
});

test("usage counts the same in a long conversation without reading its words", async () => {
  const at = Date.parse("2026-03-01T00:00:00Z");
  const actor = { id: "ada", name: "Ada", type: "AGENT" } as const;
  // User messages stand at every third index, 401 of them, and 400 of the other messages name an
  // actor. The remaining 400 do not count, which gives the 801 below.
  const history = Array.from({ length: 1201 }, (_, index): StructuredHistoryEntry => {
    const entry = { sequence: index + 1, at: at + index, text: "Words" };
    if (index % 3 === 0) return { ...entry, kind: "user-message" };
    return { ...entry, kind: "agent-message", ...(index % 3 === 1 && { actor }) };
  });
  const session = conversation({ createdAt: at, ownerScope: owner, history });
  const store = await storeOf(session);
  const counted = await store.usageEntries(session.id);
  expect(counted).toHaveLength(801);
  // User messages come back with empty text, so equal facts show that the words play no part in
  // the count.
  expect(sessionUsageFacts({ ...session, history: counted }, owner)).toEqual(
    sessionUsageFacts(session, owner),
  );
});

test("usage is counted for many at once, without those that are too long for it or damaged", async () => {
  // At 500 rows a page, the 300 of `a` and the first 500 of `long` fill the first batch, so the
  // later ids need another one.
  const lengths = { a: 300, long: 1201, b: 300, damaged: 2, c: 3 };
  const sessions = Object.entries(lengths).map(([id, length]) =>
    conversation({
      id,
      ownerScope: owner,
      history: Array.from({ length }, (_, at) => ({ sequence: at + 1, at, kind: "thought", text: "Words" })),
    }),
  );
  const root = await temporaryFolder();
  const store = openStore(root);
  for (const session of sessions) await store.save(session);
  // The log is emptied after the save, so the damage is there when usage is read; the
  // conversations around it must still be returned.
  await writeFile(logPath(path.join(root, "logs-v1"), "damaged"), "");
  const read = await store.usageSessions("w1", [...Object.keys(lengths), "unknown"]);
  expect(read.map(({ id }) => id)).toEqual(["a", "b", "c"]);
});

test("a project keeps the grant that its owner gave it, as far as that proves anything", async () => {
  // The third group has to begin with 4 and the fourth with 8, 9, a or b, or the selection is not
  // accepted.
  const picked = "selection:6f9619ff-8b86-4d01-b42d-00cf4fc964ff";
  const work = { ownerScope: owner, directory: "/project", directoryBookmark: picked };
  // This has the form of a system bookmark, which is accepted only when the query is told that it
  // runs on macOS.
  const link = { directory: "/linked", directoryBookmark: "Ym9va21hcms=" };
  // For `/project`, two bookmarks are refused by their form: one has another prefix, the other a 1
  // where the 4 must be. The last three are left out before their bookmarks are looked at, by
  // binding, execution location and owner.
  const store = await storeOf(
    conversation({ ...work, id: "old", updatedAt: 1, projectLink: link }),
    conversation({ ...work, id: "managed", directoryBookmark: picked.replace("selection", "managed") }),
    conversation({ ...work, id: "older-uuid", directoryBookmark: picked.replace("-4d", "-1d") }),
    conversation({ ...work, id: "own-folder", directory: "/own", directoryBinding: "conversation" }),
    conversation({ ...work, id: "cloud", directory: "/cloud", executionLocation: "cloud" }),
    conversation({ ...work, id: "foreign", directory: "/foreign", ownerScope: { ...owner, actorId: "a2" } }),
  );
  const find = (directory: string) => store.findLocalProjectSelection(owner, directory);
  expect(await find("/project")).toEqual({ path: "/project", bookmark: picked });
  expect(await Promise.all(["/linked", "/own", "/cloud", "/foreign"].map(find))).toEqual([
    null,
    null,
    null,
    null,
  ]);
});

test("the newest page goes by position, not by sequence", async () => {
  const store = await storeOf(
    conversation({ history: [1, 2, 9, 3, 4].map((sequence) => message(sequence)) }),
  );
  const page = async (request: WorkbenchHistoryPageRequest) =>
    (await store.historyPage("s1", request)).entries.map(({ sequence }) => sequence);
  // The last two entries as they were stored, although 9 is the highest sequence.
  expect(await page({ limit: 2 })).toEqual([3, 4]);
  expect(await page({ limit: 3 })).toEqual([9, 3, 4]);
  // The cursor does compare sequences: 9 is not below 4 and falls out, and of 1, 2, 3 the last two
  // remain.
  expect(await page({ limit: 2, beforeSequence: 4 })).toEqual([2, 3]);
});
