/*
 * Runs the account's tabs against real files in a temporary folder, with an account and an
 * availability check that a test can change midway. The last test uses the store alone, with a
 * writer that fails on demand. In the described tabs, a star marks the active one.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createAccountWorkspaceTabs } from "../../main/tabs/accountTabs.ts";
import type { TabCommand } from "../../shared/tabs/types.ts";
import { describeTabs, testTabs } from "../../shared/testing/tabs.ts";
import { JsonTabStore, tabScopeDirectory } from "./jsonTabStore.ts";

const add = (id: string, route = "/projects"): TabCommand => ({ kind: "add", tab: { id, route, title: id } });

function setUp(stored?: string) {
  const root = mkdtempSync(path.join(tmpdir(), "corvane-tabs-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  // The account's name serves as the scope, so ann and bob get different folders under one root.
  const openStore = (scope: string) => new JsonTabStore(tabScopeDirectory(root, scope));
  const file = openStore("ann").path("design");
  // The account's folder is made only for a stored snapshot; otherwise the root stays empty, which
  // the first test relies on.
  if (stored !== undefined) {
    mkdirSync(path.dirname(file));
    writeFileSync(file, stored);
  }
  const world = { account: "ann", canShow: async (_route: string) => true };
  const tabs = createAccountWorkspaceTabs(
    openStore,
    async () => world.account,
    (_workspaceId, route) => world.canShow(route),
    10,
  );
  return { root, file, world, tabs };
}

test("concurrent commands all take effect, and each account has tabs of its own", async () => {
  const { root, tabs, world } = setUp();
  expect((await tabs.load("design")).tabs).toEqual([]);
  // Loading alone must not create a folder or a file.
  expect(readdirSync(root)).toEqual([]);
  // Started without waiting for each other: if each read the same snapshot and wrote its own, only
  // one of the three tabs would remain.
  await Promise.all(["a", "b", "c"].map((id) => tabs.apply("design", add(id))));
  world.account = "bob";
  expect(describeTabs(await tabs.apply("design", add("x")))).toBe("*x");
  world.account = "ann";
  expect(describeTabs(await tabs.load("design"))).toBe("a b *c");
});

// The first text is not JSON and fails in the store itself. The others parse, so it is the code
// above the store that has to turn them down and have them moved aside.
test.each([
  "{",
  "[]",
  JSON.stringify({ ...testTabs("a"), savedAt: 9e15 }),
  JSON.stringify(testTabs("a://host")),
])("the damaged snapshot %s is moved aside and the workspace opens", async (stored) => {
  const { file, tabs } = setUp(stored);
  expect((await tabs.load("design")).tabs).toEqual([]);
  expect(describeTabs(await tabs.apply("design", add("b")))).toBe("*b");
  expect(readFileSync(`${file}.damaged`, "utf8")).toBe(stored);
});

test("tabs of work items that are gone are dropped; without an answer they stay and the workspace opens", async () => {
  const { file, tabs, world } = setUp(JSON.stringify(testTabs("a:/issues/odd", "*b:/issues/gone")));
  // One check fails and the other never settles, so the tabs cannot simply wait for the answer.
  const withoutAnswer = [() => Promise.reject(new Error("OFFLINE")), () => new Promise<boolean>(() => {})];
  for (const canShow of withoutAnswer) {
    world.canShow = canShow;
    expect(describeTabs(await tabs.load("design"))).toBe("a *b");
    expect(describeTabs(await tabs.apply("design", { kind: "activate", tabId: "b" }))).toBe("a *b");
  }
  world.canShow = async (route) => route !== "/issues/gone";
  // Tab b was active and is dropped, so a takes its place as the active one.
  expect(describeTabs(await tabs.load("design"))).toBe("*a");
  await expect(tabs.apply("design", add("c", "/issues/gone"))).rejects.toThrow("WORK_ITEM_UNAVAILABLE");
  // The tab has left the file too, and the refused command has not brought its route back.
  expect(readFileSync(file, "utf8")).not.toContain("/issues/gone");
});

test("a command is not written when the account changes while it waits", async () => {
  const { file, tabs, world } = setUp();
  // Switches the account in the middle of the check and still answers true, so that only the
  // changed scope can be the reason for the refusal.
  world.canShow = async () => Boolean((world.account = "bob"));
  await expect(tabs.apply("design", add("a"))).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
  expect(existsSync(file)).toBe(false);
});

test("with a full disk the window goes on, and its tabs are saved once there is room", async () => {
  const root = mkdtempSync(path.join(tmpdir(), "corvane-tabs-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  let isFull = true;
  const store = new JsonTabStore(root, async (file, content) => {
    if (isFull) throw Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
    writeFileSync(file, content);
  });
  // Resolves although the writer threw, because a full disk is the failure that the store absorbs.
  await store.save(testTabs("a"));
  expect(await store.load("design")).toMatchObject({ tabs: [{ id: "a" }] });
  isFull = false;
  await store.save(testTabs("b"));
  // A new store has nothing in memory, so this snapshot can only come from the file.
  expect(await new JsonTabStore(root).load("design")).toMatchObject({ tabs: [{ id: "b" }] });
});
