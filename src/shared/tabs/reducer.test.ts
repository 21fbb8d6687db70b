/*
 * Sends commands through readTabCommand and reduceTabs and compares the resulting row as a short
 * string, in which ! marks a pinned tab and * the active one. Further tests cover the limits of
 * the history, damaged stored snapshots and the migration of old routes.
 */
import { expect, test } from "vitest";
import { describeTabs, testTabs } from "../testing/tabs.ts";
import { reduceTabs } from "./reducer.ts";
import { readTabCommand } from "./requests.ts";
import { migrateLegacyWindowsFileRoute, validateSnapshot } from "./snapshot.ts";
import type { TabCommand, WorkspaceTabsSnapshot } from "./types.ts";

const TTL = 1000;
/**
 * Shared by the cases, which works because the reducer returns new objects. Tab c has a document
 * route so that an add under another id can land on it.
 */
const row = testTabs("!a", "!b", "c:/knowledge/documents/d1", "*d", "e:/work", "f");
/**
 * The clock stands at 100, so tabs closed here have closedAt 100.
 */
const run = (snapshot: WorkspaceTabsSnapshot, ...commands: TabCommand[]) =>
  commands.reduce((state, command) => reduceTabs(state, command, 100, TTL), snapshot);
const add = (id: string, route = "/projects", title = "Projects"): TabCommand => ({
  kind: "add",
  tab: { id, route, title },
});

// Reordering f to 0 puts it at 2, behind the pinned tabs, and a to 5 stops at 1, the last pinned
// place. Closing d activates f, the choice of productTabAfterClose, and not the neighbour e.
test.each<[TabCommand, string]>([
  [add("g"), "!a !b c d e f *g"],
  [add("a"), "!*a !b c d e f"],
  [add("g", "/knowledge/documents/d1?page=2"), "!a !b *c d e f"],
  [{ kind: "pin", tabId: "f", pinned: true }, "!a !b !*f c d e"],
  [{ kind: "pin", tabId: "a", pinned: false }, "!b c d e f *a"],
  [{ kind: "pin", tabId: "gone", pinned: false }, "!a !b c *d e f"],
  [{ kind: "reorder", tabId: "f", index: 0 }, "!a !b f c *d e"],
  [{ kind: "reorder", tabId: "a", index: 5 }, "!b !a c *d e f"],
  [{ kind: "close", tabId: "d" }, "!a !b c e *f"],
  [{ kind: "close", tabId: "d", activeTabId: "a" }, "!*a !b c e f"],
  [{ kind: "close-others", tabId: "e" }, "!a !b *e"],
  [{ kind: "close-right", tabId: "a" }, "!*a !b"],
  [{ kind: "close-right", tabId: "e" }, "!a !b c *d e"],
])("%j gives %s", (command, expected) => {
  expect(describeTabs(run(row, readTabCommand(command)))).toBe(expected);
});

// The last two cases fail in the reader, before the reducer runs. The index 1.5 passes the reader
// and is refused by the reducer.
test.each<[TabCommand, string]>([
  [add("-g"), "TAB_ID_INVALID"],
  [add("g", "/a/%2e%2e/b"), "TAB_ROUTE_INVALID"],
  [add("g", "/x?API-KEY=1"), "TAB_ROUTE_SECRET_DENIED"],
  [add("g", "/x", "x".repeat(201)), "TAB_TITLE_INVALID"],
  [{ kind: "rename", tabId: "c", title: "two\nlines" }, "TAB_TITLE_INVALID"],
  [{ kind: "close", tabId: "a" }, "TAB_PINNED_CLOSE_DENIED"],
  [{ kind: "pin", tabId: "gone", pinned: true }, "TAB_NOT_FOUND"],
  [{ kind: "reorder", tabId: "c", index: 1.5 }, "TAB_INDEX_INVALID"],
  [{ kind: "restore", tabId: "c" }, "TAB_HISTORY_NOT_FOUND"],
  [{ kind: "activate", tabId: "c", index: 1 } as TabCommand, "IPC_PAYLOAD_INVALID"],
  [{ kind: "constructor" } as never, "IPC_PAYLOAD_INVALID"],
])("%j fails with %s", (command, code) => {
  // Reading happens inside the function too, so that toThrow also sees errors of the reader.
  expect(() => run(row, readTabCommand(command))).toThrow(code);
});

test("the history holds each id once and at most 20 tabs, and restores them until they expire", () => {
  const close: TabCommand = { kind: "close", tabId: "f" };
  const closed = run(row, close, add("f"), close);
  expect(closed.history).toMatchObject([{ tabId: "f", route: "/projects" }]);
  const restore: TabCommand = { kind: "restore", tabId: "f" };
  // An age of exactly 1000 still restores; one millisecond more has expired.
  expect(reduceTabs(closed, restore, 100 + TTL, TTL)).toMatchObject({ activeTabId: "f", history: [] });
  expect(() => reduceTabs(closed, restore, 101 + TTL, TTL)).toThrow("TAB_HISTORY_EXPIRED");

  const many = testTabs(...Array.from({ length: 25 }, (_, index) => `t${index}`));
  // This closes 24 tabs, of which the first 20 in row order stay in the history.
  const { history } = run(many, { kind: "close-right", tabId: "t0" });
  expect([history.length, history[0]?.id]).toEqual([20, "t1"]);
});

// With the clock at 0, a savedAt of 300001 is one millisecond beyond the allowed skew.
test.each([
  { workspaceId: "sales" },
  { savedAt: 300_001 },
  { activeTabId: null },
  { activeTabId: "gone" },
  { tabs: [...row.tabs, row.tabs[0]] },
  { history: [{ ...row.tabs[0], tabId: "other", closedAt: 0 }] },
])("a stored snapshot is invalid with %j", (damage) => {
  expect(() => validateSnapshot({ ...row, ...damage }, "design", 0, TTL)).toThrow("TAB_SNAPSHOT_INVALID");
});

test("routes of the old Windows build lose their drive and folder", () => {
  // The last route has its drive further in, so it stays as it is.
  const routes = ["/C:/app", "/D:/app/work?x=1", "/c%3a/app?x", "/work/C:/app"];
  expect(routes.map(migrateLegacyWindowsFileRoute)).toEqual([
    "/inbox",
    "/work?x=1",
    "/inbox?x",
    "/work/C:/app",
  ]);
});
