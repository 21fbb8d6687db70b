/*
 * Exercises tab navigation with a real TabStore and navigation object against a simulated host,
 * which applies the shared reducer after a delay on a fake clock. setUp builds that pair from a
 * row of tab descriptions, settled runs the clock until the work is done, and the cases compare
 * what the page shows with what the host has stored or was sent. Several depend on a second action
 * arriving while a command is still unanswered, so the delay matters.
 */
import { createTranslator } from "@corvane/localization";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { reduceTabs } from "../../shared/tabs/reducer.ts";
import type { TabCommand } from "../../shared/tabs/types.ts";
import { describeTabs, testTabs } from "../../shared/testing/tabs.ts";
import { createTabNavigation, type NavigationPorts, type TabNavigation } from "./navigation.ts";
import { loadWorkspaceTabs, type StartupOptions } from "./startup.ts";
import { shownRoute, shownTab, TabStore, type TabStorePorts } from "./tabStore.ts";

const LATENCY_MS = 10;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The page's store on the host's real reducer, 10 ms away. */
function setUp(row: string, { role = "MEMBER", loaded = true } = {}) {
  // In a row, `!` marks a pinned tab and `*` the active one, which is the first tab when none is
  // marked; an id without a route stands for `/inbox`. Tests change `current` and `refuses` to
  // simulate a window that has moved on and a host that rejects commands.
  const host = {
    snapshot: testTabs(...row.split(" ")),
    sent: [] as TabCommand[],
    current: true,
    refuses: "",
  };
  const ports = {
    workspaceId: "design",
    async send(command: TabCommand) {
      // Recorded before the wait and the refusal, so `sent` also lists commands that are
      // unanswered or failed.
      host.sent.push(command);
      await new Promise((resolve) => setTimeout(resolve, LATENCY_MS));
      if (host.refuses) throw new Error(host.refuses);
      return (host.snapshot = reduceTabs(host.snapshot, command, Date.now(), Infinity));
    },
    isCurrent: () => host.current,
    translate: createTranslator("en-US"),
    showError: vi.fn<TabStorePorts["showError"]>(),
    confirmDiscard: vi.fn<TabStorePorts["confirmDiscard"]>(),
  };
  const store = new TabStore(ports);
  const workspace = { id: "design", slug: "acme", role };
  const selectWorkspace = vi.fn<NavigationPorts["selectWorkspace"]>();
  const go = createTabNavigation(store, {
    workspace: () => workspace,
    // The last slug equals the path of the members page, so `/members/...` can mean either.
    workspaces: () => [workspace, { id: "sales", slug: "sales" }, { id: "people", slug: "members" }],
    selectWorkspace,
    openWorkspaceOverlay: () => undefined,
    workbenchExitDestination: () => "previous",
  });
  if (loaded) store.adopt(host.snapshot);
  const start = (options: Partial<StartupOptions>) =>
    settled(
      loadWorkspaceTabs(store, {
        // Reads the snapshot without going through `send`, so `refuses` affects the commands of a
        // start but not the load itself.
        load: async () => host.snapshot,
        role,
        links: [],
        navigationType: "navigate",
        returnRoute: undefined,
        onLoaded: () => undefined,
        ...options,
      }),
    );
  return {
    host,
    ports,
    store,
    go,
    start,
    selectWorkspace,
    routes: () => describeTabs(store.snapshot, "route"),
  };
}

/**
 * Awaiting the work directly would hang, because nothing else moves the fake clock. The promise is
 * passed in already started, and its timers, including ones set along the way, run first.
 */
async function settled<Value>(work: Promise<Value>): Promise<Value> {
  await vi.runAllTimersAsync();
  return work;
}

// A case gives its name, the starting row, an action and the expected routes. Where two clicks are
// issued together, the second comes while the first is unanswered: two requests for the workbench
// must end in one `/work` tab, and collaboration right after settings must leave `/inbox` active
// with `/settings` still open.
test.each<[string, string, (go: TabNavigation) => Promise<unknown>, string]>([
  ["the workspace's root", "a:/skills", (go) => go.navigate("/acme?x=1"), "*/inbox"],
  ["the task monitor as a member", "a:/skills", (go) => go.navigate("/acme/issues?x=1"), "*/inbox"],
  ["a pinned tab, same page", "!a:/projects", (go) => go.navigate("/projects?q=1"), "!*/projects?q=1"],
  ["a pinned tab, other page", "!a:/projects", (go) => go.navigate("/agents"), "!/projects */agents"],
  [
    "a document",
    "a:/knowledge",
    (go) => go.navigate("/knowledge/documents/1"),
    "/knowledge */knowledge/documents/1",
  ],
  [
    "a passage of an open document",
    "a:/knowledge b:/knowledge/documents/1",
    (go) => go.openNewTab("/knowledge/documents/1?passage=3"),
    "/knowledge */knowledge/documents/1?passage=3",
  ],
  [
    "an open document, as it was left",
    "a:/knowledge b:/knowledge/documents/1/edit",
    (go) => go.openNewTab("/knowledge/documents/1"),
    "/knowledge */knowledge/documents/1/edit",
  ],
  [
    "out of a document",
    "a:/knowledge *b:/knowledge/documents/1",
    (go) => go.navigate("/knowledge/search"),
    "*/knowledge/search /knowledge/documents/1",
  ],
  [
    "a menu entry with a tab",
    "a:/projects?q=1 *b:/skills",
    (go) => go.navigateWorkspaceMenu("/projects"),
    "*/projects?q=1 /skills",
  ],
  [
    "a deleted work item's only tab",
    "!a:/issues/1",
    (go) => go.navigate("/inbox?deleted=1"),
    "*/inbox?deleted=1",
  ],
  [
    "a deleted work item's pinned tab",
    "!a:/issues/1 *b:/skills c",
    (go) => go.navigate("/inbox?deleted=1"),
    "*/skills /inbox",
  ],
  [
    "back from a run",
    "a:/agents b:/skills",
    (go) => go.openNewTab("/acme/runs/1").then(() => go.navigate("/acme/agents")),
    "*/agents /skills",
  ],
  [
    "back from the only preview",
    "a:/files/1",
    (go) => go.returnFromAttachment("a", "/acme/projects"),
    "*/projects",
  ],
  ["a session", "a b:/work/1", (go) => go.navigateWorkbenchSession("2"), "/inbox */work/2"],
  [
    "a session from home",
    "a b:/work/1",
    (go) => go.open("/home").then(() => go.navigate("/work/2")),
    "/inbox */work/2",
  ],
  [
    "two clicks on a destination",
    "a",
    (go) => Promise.all([go.openDestination("workbench"), go.openDestination("workbench")]),
    "/inbox */work",
  ],
  [
    "a click that overtakes a new tab",
    "a",
    (go) => Promise.all([go.openDestination("settings"), go.openDestination("collaboration")]),
    "*/inbox /settings",
  ],
  ["out of the workbench", "a b:/skills *c:/work", (go) => go.exitInfiniteMode(), "/inbox */skills"],
  ["out of a pinned workbench", "!*a:/work b", (go) => go.exitInfiniteMode(), "!/work */inbox"],
  [
    "out of a workbench entered in place",
    "a:/skills",
    (go) => go.open("/work").then(go.exitInfiniteMode),
    "*/skills",
  ],
  ["out of the only tab", "a:/work", (go) => go.exitInfiniteMode(), "*/inbox"],
])("%s", async (_name, row, navigate, expected) => {
  const { go, host, routes } = setUp(row);
  await settled(navigate(go));
  // The page can change ahead of the host, so both sides are checked: no local guess may be left
  // standing.
  expect(routes()).toBe(expected);
  expect(describeTabs(host.snapshot, "route")).toBe(expected);
});

test.each<[string, string, (go: TabNavigation, store: TabStore) => Promise<unknown>]>([
  ["a deleted task", "x:/projects b !*a:/issues/1", (go) => go.navigate("/inbox?deleted=1")],
  ["a deleted task's only tab", "x:/projects *a:/issues/1", (go) => go.navigate("/inbox?deleted=1")],
  ["a run", "x b:/agents *a:/runs/1?returnHref=%2Facme%2Fagents", (go) => go.navigate("/acme/agents")],
  ["a preview", "x *a:/files/1", (go) => go.returnFromAttachment("a", "/acme/projects")],
  ["the workbench", "x b:/skills *a:/work", (go) => go.exitInfiniteMode()],
  [
    "a document with a new address",
    "x *a:/knowledge/documents/1",
    (_go, store) => store.replaceDocumentTab("a", "/knowledge/documents/1", "/knowledge/documents/2"),
  ],
])("a tab that is clicked on the way out of %s stays on screen", async (_name, row, leave) => {
  // Replies take 10 ms, so 5 falls before the first answer, and 15 and 25 between later ones where
  // leaving needs several commands. Closing a deleted pinned task takes three: activate, unpin,
  // close.
  for (const moment of [0, 5, 15, 25, 35, 695, 705]) {
    const { go, store, host } = setUp(row);
    const left = leave(go, store);
    await vi.advanceTimersByTimeAsync(moment);
    store.activateTab("x");
    await settled(left);
    await vi.advanceTimersByTimeAsync(1000);
    // `moment` is part of the compared value so that a failure names the timing that caused it.
    expect([moment, shownTab(store.state())?.id, host.snapshot.activeTabId]).toEqual([moment, "x", "x"]);
  }
});

test("a document's new address brings nobody back to it", async () => {
  const { go, store, routes } = setUp("*a:/knowledge/documents/1 b");
  const replace = (from: number) =>
    settled(
      store.replaceDocumentTab("a", `/knowledge/documents/${from}`, `/knowledge/documents/${from + 1}`),
    );
  store.activateTab("b");
  await replace(1);
  // The replaced tab is in the background, so its route changes while `b` stays active.
  expect(routes()).toBe("/knowledge/documents/2 */inbox");
  await settled(go.open("/home"));
  await replace(2);
  expect(shownRoute(store.state())).toBe("/home");
});

test("whatever is asked for again is shown again, in the tab that is open on it", async () => {
  const comment = "/inbox?workItem=w&commentId=c";
  const passage = "/knowledge/documents/d?passage=3";
  const { store, go } = setUp(`*a:${comment} b:${passage}`);
  await settled(go.open(comment));
  await settled(go.openNewTab(passage));
  await settled(go.openNewTab(passage));
  // Asking for a route that is already open still counts as a visit, once for `a` and twice for
  // `b`; TabCanvases passes the count on to the page.
  expect([...store.state().visits]).toEqual([
    ["a", 1],
    ["b", 2],
  ]);
  expect(describeTabs(store.snapshot)).toBe("a *b");
});

test("a burst of switches shows each tab at once and saves only the last", async () => {
  const { store, host, go, routes } = setUp("a b:/skills c:/agents d:/work");
  for (const id of ["c", "b", "d"]) {
    store.activateTab(id);
    expect(store.snapshot?.activeTabId).toBe(id);
    await vi.advanceTimersByTimeAsync(150);
  }
  // Three switches 150 ms apart reach the page but not yet the host.
  expect(host.sent).toEqual([]);
  await settled(go.openDestination("collaboration"));
  expect(routes()).toBe("/inbox */skills /agents /work");
  // Of the tabs outside the workbench, `b` was shown last, so collaboration returns there; the
  // host hears of neither `c` nor `d`.
  expect(host.sent).toEqual([{ kind: "activate", tabId: "b" }]);
});

test("a page that goes tells the host at once which tab it showed", async () => {
  const { store, host } = setUp("a b:/skills");
  store.activateTab("b");
  store.saveSelection();
  await settled(Promise.resolve());
  expect(host.sent).toEqual([{ kind: "activate", tabId: "b" }]);
});

test("a tab goes back and forward through its last 50 routes", async () => {
  const { store, go, routes } = setUp("a");
  // Starting from `/inbox`, 51 steps leave 51 earlier routes. The limit of 50 drops `/inbox`, so
  // going back ends at `/projects/1`, where navigateTabHistory returns false and stops the loop
  // below.
  for (let page = 1; page <= 51; page += 1) await settled(go.open(`/projects/${page}`));
  while (await settled(store.navigateTabHistory("back")));
  expect(routes()).toBe("*/projects/1");
  await settled(store.navigateTabHistory("forward"));
  expect(routes()).toBe("*/projects/2");
  await settled(go.open("/skills"));
  // Opening `/skills` after going back has discarded the forward routes.
  expect(await store.navigateTabHistory("forward")).toBe(false);
});

test("nothing is sent for the last tab, a pinned tab, declined unsaved work or another workspace's link", async () => {
  const only = setUp("a");
  await only.store.closeTab("a");
  const { store, ports, host, go, selectWorkspace } = setUp("!a b c");
  await store.closeTab("a");
  ports.confirmDiscard.mockResolvedValue(false);
  await store.apply({ kind: "close-others", tabId: "b" });
  await go.navigate("/sales/projects");
  // `a` is pinned and `b` is the one to keep, so `c` is the only tab whose work is at stake.
  expect(ports.confirmDiscard).toHaveBeenCalledExactlyOnceWith(["c"]);
  expect(selectWorkspace).toHaveBeenCalledWith("sales");
  expect([...only.host.sent, ...host.sent]).toEqual([]);
});

test("unsaved work is asked about when its page is left, not when the page shows another section", async () => {
  const { store, ports, go, routes } = setUp("a");
  // Gives the tab ids passed to the latest confirmDiscard call; an empty list means that no tab's
  // work is at stake, not that the call was skipped.
  const askedBy = async (route: string) => {
    await settled(go.navigate(route));
    return ports.confirmDiscard.mock.lastCall?.[0];
  };
  await askedBy("/agents/1?tab=settings");
  expect(await askedBy("/agents/1?tab=memory")).toEqual([]);
  expect(await askedBy("/agents/2")).toEqual(["a"]);
  await askedBy("/settings?tab=profile");
  // Unlike a change between an agent's sections, a change of settings section counts as leaving
  // the page.
  expect(await askedBy("/settings?tab=general")).toEqual(["a"]);
  expect([routes(), store.snapshot?.tabs.length]).toEqual(["*/settings?tab=general", 1]);
});

test("a page is not taken for a workspace of the same name", async () => {
  const { go, routes, selectWorkspace } = setUp("a");
  await settled(go.navigate("/members"));
  await settled(go.navigate("/members/01a2"));
  expect(routes()).toBe("*/members/01a2");
  expect(selectWorkspace).not.toHaveBeenCalled();
  // `01a2` was read as part of the members page, but with `projects` behind it the first segment
  // is taken as a workspace slug.
  await go.navigate("/members/projects");
  expect(selectWorkspace).toHaveBeenCalledWith("people");
});

test("a failure keeps the tabs and is reported, unless the window has left the workspace", async () => {
  const { store, ports, host, routes } = setUp("a");
  host.refuses = "ENOSPC";
  await settled(store.addTab("/skills"));
  host.refuses = "WORK_ITEM_UNAVAILABLE";
  await settled(store.addTab("/issues/deleted"));
  const late = store.addTab("/agents");
  // The command is already on its way, so its refusal arrives after the window has left and is
  // dropped without a message.
  host.current = false;
  await settled(late);
  expect(routes()).toBe("*/inbox");
  expect(ports.showError.mock.calls).toEqual([
    [expect.stringContaining("could not be updated")],
    [expect.stringContaining("no such task")],
  ]);
  // Failed commands must be counted down as well.
  expect(store.state().pendingCommands).toBe(0);
});

// The saved active tab is `/skills`: a reload keeps it, a plain start goes home, a return route
// counts if a tab is open on it, and a link leads to its own target.
test.each<[Partial<StartupOptions>, string]>([
  [{}, "/home"],
  [{ navigationType: "reload" }, "/skills"],
  [{ returnRoute: "/agents" }, "/agents"],
  [{ returnRoute: "/closed" }, "/home"],
  [{ links: [{ kind: "chat", id: "c1" }] }, "/group-chat?room=c1"],
])("a start with %j shows %s, with saved tabs brought up to date", async (options, expected) => {
  const { store, start } = setUp("a:/agents *b:/skills c:/my-issues", { loaded: false });
  await start(options);
  expect(shownRoute(store.state())).toBe(expected);
  // A link may add a tab, so just the three saved ones are compared.
  expect(store.snapshot?.tabs.slice(0, 3).map(({ title }) => title)).toEqual(["Agents", "Skills", "My work"]);
});

test("a failed start can be retried, and a link to a deleted work item does not fail it", async () => {
  const { store, host, start } = setUp("a:/unlabelled", { loaded: false });
  const links = [{ kind: "work", id: "w1" }] as const;
  host.refuses = "ENOSPC";
  await start({ links });
  expect(store.state()).toMatchObject({ loadFailed: true });
  // The retry runs on the same store. This refusal concerns the link's work item, so loading
  // succeeds and home is shown.
  host.refuses = "WORK_ITEM_UNAVAILABLE";
  await start({ links });
  expect([store.state().loadFailed, shownRoute(store.state())]).toEqual([false, "/home"]);
});
