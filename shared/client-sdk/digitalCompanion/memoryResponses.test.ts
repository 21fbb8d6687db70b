import { expect, test, vi } from "vitest";
import { loadTodayBriefMemoryContext } from "./briefMemoryContext.ts";
import { migrateLegacyMemoryProfile } from "./legacyMemoryProfile.ts";
import {
  memoryBrowseCategories,
  parseCompanionMemoryState,
  parseMemoryEvidenceQuotes,
  parseMemoryLibraryItem,
  parseMemoryLibraryPage,
  parseMemorySourceSyncState,
} from "./memoryResponses.ts";

const state = { learningEnabled: true, version: 1, memoryVersion: 7, profile: "", dreamingProfile: null };
const sync = {
  version: "1",
  memoryVersion: 7,
  learningEnabled: true,
  phase: "learning",
  processedSourceCount: 2,
  totalSourceCount: 2,
  pendingSourceCount: 0,
  learnedFactCount: 0,
  failedSourceCount: 0,
  unsupportedSourceCount: 0,
  errorCode: "",
};
const quote = { origin: "user_message", quote: "I like tea", sourceSequence: 1, sourceSessionId: "s" };
const item = {
  id: "topic",
  category: "work",
  title: "Tides",
  body: "",
  updatedAt: "2026-01-01T00:00:00Z",
  factCount: 2,
  sourceFactIds: ["a", "b"],
  stale: false,
};
const known = memoryBrowseCategories.slice(0, 5).map((category) => [category, 1]);
/** A newer server may count more than this version knows. */
const counts = { ...Object.fromEntries(known), archived: 1 };
const page = {
  items: [JSON.stringify({ ...item, folderId: null }), { ...item, id: "old", title: "Old", stale: true }],
  counts: JSON.stringify(counts),
  total: 2,
  page: 1,
  pageSize: 10,
  version: 3,
  memoryVersion: 7,
};

test("valid responses are read", () => {
  expect(parseCompanionMemoryState(state)).toEqual(state);
  expect(parseMemorySourceSyncState(sync)).toEqual(sync);
  expect(parseMemoryEvidenceQuotes([quote])).toEqual([quote]);
  expect(parseMemoryLibraryPage(page)).toStrictEqual({
    ...page,
    items: [item, page.items[1]],
    counts: { ...counts, project: 0, unclassified: 0 },
  });
});

test.each([
  [parseCompanionMemoryState, { ...state, version: 1.5 }],
  [parseCompanionMemoryState, { ...state, offlineEditConflicts: ["a".repeat(35)] }],
  [parseMemorySourceSyncState, { ...sync, processedSourceCount: 3 }],
  [parseMemoryEvidenceQuotes, [quote, { ...quote, sourceSequence: 0 }]],
  [parseMemoryEvidenceQuotes, [{ ...quote, more: 1 }]],
  [parseMemoryLibraryItem, { ...item, sourceFactIds: ["a", "a"] }],
  [parseMemoryLibraryPage, { ...page, pageSize: 25 }],
  [parseMemoryLibraryPage, { ...page, items: Array.from({ length: 11 }, () => item) }],
  [parseMemoryLibraryPage, { ...page, counts: '{"work":-1}' }],
])("%o refuses %o", (read, response) => {
  expect(() => read(response)).toThrow(/^COMPANION_MEMORY_/);
});

test("the brief takes topics only from the version of the memory that it reads", async () => {
  const entries = [{ factId: "a", text: "Likes tides", confidence: "explicit" }];
  const load = (memoryVersion: number) =>
    loadTodayBriefMemoryContext(
      async (request) =>
        "query" in request
          ? { ...page, memoryVersion }
          : { ...state, dreamingProfile: JSON.stringify({ entries }) },
      "en-US",
    );
  const { profile, topics } = await load(7);
  expect([...topics]).toEqual([
    ["a", "Tides"],
    ["b", "Tides"],
  ]);
  expect(profile?.entries).toMatchObject([{ key: "memory:a", text: "Likes tides" }]);
  expect((await load(6)).topics.size).toBe(0);
});

test("an old profile moves once, and again after a failure", async () => {
  const stored = new Map([["scope:profile", '{"entries":[{"key":"a"}],"dismissedKeys":[]}']]);
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  } as Storage;
  const request = vi
    .fn<() => Promise<void>>()
    .mockRejectedValueOnce(new Error("OFFLINE"))
    .mockResolvedValue();
  const migrate = () => migrateLegacyMemoryProfile({ key: "member", request }, storage, "scope", "en-US");
  await expect(migrate()).rejects.toThrow("OFFLINE");
  await Promise.all([migrate(), migrate()]);
  await migrate();
  expect(request).toHaveBeenCalledTimes(2);
});
