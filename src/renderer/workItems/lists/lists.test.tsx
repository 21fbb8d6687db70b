/*
 * Drives the inbox, the task monitor, the plain listing and a batched list with keys, clicks and
 * messages, and checks what appears and what the bridge was asked. All tests but the batched
 * list's go through `open`, which renders a page at a route over a fake bridge. A test steers the
 * page by the answers of its fakes, and makes it read them again with a pushed message or an
 * announced change. The detail pane is mocked, so a test decides when an item's page arrives.
 */
import type { DesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { WorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import { BatchedScrollList } from "@corvane/product-ui/components/lists/BatchedScrollList.tsx";
import { act, fireEvent } from "@testing-library/react";
import { useState, type ReactNode } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import { fakeBridge } from "../../testing/fakeBridge.ts";
import { screen, show, user, waitFor, within } from "../../testing/page.tsx";
import { fakeShell } from "../../testing/route.tsx";
import { notifyDesktopWorkItemsChanged } from "../changedEvent.ts";
import { DesktopIssuesPage } from "./DesktopIssuesPage.tsx";
import { DesktopWorkspaceTaskMonitorPage } from "./DesktopWorkspaceTaskMonitorPage.tsx";
import { InboxPage } from "./InboxPage.tsx";

// Vitest hoists this call above the imports, so the pages imported above already use this pane. It
// prints the item's id as text, which is how `findByText(uuid(1))` finds the pane of item 1.
vi.mock("./WorkItemPane.tsx", () => ({
  WorkItemPane({ workItemId, preview }: { readonly workItemId: string; readonly preview?: ReactNode }) {
    // Without a preview the item's page is there from the first render. With one, the preview
    // stays until a double-click on the article, which plays the arrival of the loaded item.
    const [isThere, setThere] = useState(preview === undefined);
    return (
      <article onDoubleClick={() => setThere(true)}>
        {workItemId}
        {isThere ? <ItemPage id={workItemId} /> : preview}
      </article>
    );
  },
}));

function ItemPage({ id }: { readonly id: string }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div data-notification-work-item={id}>
      <div data-shortcut="p">
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(true)}>
          Priority
        </button>
      </div>
    </div>
  );
}
// The monitor test switches to fake timers midway. Restoring the real ones here also covers a test
// that fails before its end, so the next one can wait normally.
afterEach(() => void vi.useRealTimers());

const account = testSignedInState(["design"]);
const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
/**
 * Listed items carry version 3. The bulk test lets `get` answer 9, so the version that reaches
 * `update` tells whether it came from the list or from a fresh read.
 */
const item = (number: number, status = "TODO") => ({
  id: uuid(number),
  identifier: `T-${number}`,
  title: `Task ${number}`,
  status,
  priority: "NONE",
  version: 3,
  updatedAt: "2027-01-01T00:00:00Z",
  allowedActions: ["UPDATE"],
});

/**
 * `realtime` comes after the spread, so a caller's own `realtime` fake would be replaced. `push`
 * depends on the ids recorded here: it looks one up by scope type when it sends, and so follows
 * the latest subscription of that type.
 */
async function open(route: string, page: ReactNode, fakes: NonNullable<Parameters<typeof fakeBridge>[0]>) {
  const subscriptions = new Map<string, string>();
  const { bridge, emit } = fakeBridge({
    ...fakes,
    realtime: {
      subscribe: ({ scope, subscriptionId }) => void subscriptions.set(scope.type, subscriptionId),
    },
  });
  const { at, navigation } = fakeShell();
  const options = { bridge, toasts: true, account };
  await show(at(route, page), options);
  const push = (scope: string, message: object) =>
    emit(bridge.realtime.onMessage, {
      subscriptionId: subscriptions.get(scope),
      ...message,
    } as DesktopRealtimeMessage);
  return { navigation, push };
}

const searchAmong =
  (items: readonly ReturnType<typeof item>[]) => (_: string, query: Partial<WorkMonitorQuery>) => ({
    items: items.filter(
      ({ status }) => !query.statuses?.length || query.statuses.some((each) => each === status),
    ),
    statusCounts: { TODO: items.length },
  });

test("the monitor reloads once for a burst of changes, and not for its first connection", async () => {
  let loads = 0;
  const { push } = await open("/my-issues?view=table", <DesktopWorkspaceTaskMonitorPage />, {
    workItems: {
      search(...request) {
        if (!request[1].withCounts) loads += 1;
        return searchAmong([item(1)])(...request);
      },
    },
  });
  await screen.findByRole("link", { name: "Task 1" });
  // Faked only now, because `findByRole` above waits with timers that would otherwise stand still.
  vi.useFakeTimers();
  // Runs the steps in order, lets 200 ms pass so that a delayed reload can fire, and returns how
  // many loads were added. Three changes that give 1 have therefore been merged.
  const reloadsAfter = async (...steps: (() => unknown)[]) => {
    const before = loads;
    for (const step of steps) await step();
    await act(() => vi.advanceTimersByTimeAsync(200));
    return loads - before;
  };
  const state = (kind: string) => () => push("workspace", { kind: "state", state: { kind } });
  const changed = () => push("workspace", { kind: "event", event: { aggregateType: "work_item" } });
  const created = (workspaceSlug: string) => () =>
    notifyDesktopWorkItemsChanged({ workspaceSlug, createdWorkItemId: "1" });

  const served = () => push("execution_collection", { kind: "snapshot_barrier" });
  // The order of these expectations matters. The first "online" must not load anything, while the
  // same message counts as one reload further down, once "reconnecting" has preceded it. The slug
  // "other" is ignored, the signed-in workspace's own is not.
  expect(await reloadsAfter(state("online"), served, created("other"))).toBe(0);
  expect(await reloadsAfter(changed, changed, () => push("execution_collection", { kind: "gap" }))).toBe(1);
  expect(await reloadsAfter(state("reconnecting"), state("online"))).toBe(1);
  expect(await reloadsAfter(created(account.workspaces[0]?.slug ?? ""))).toBe(1);
});

test("the filter names an assignee who has left", async () => {
  const former = { type: "MEMBER", id: uuid(7), displayName: "Wu", memberStatus: "REMOVED" };
  await open(`/my-issues?assigneeIds=${former.id}`, <DesktopWorkspaceTaskMonitorPage />, {
    workItems: {
      search: (...request) => ({ ...searchAmong([item(1)])(...request), formerAssignees: [former] }),
    },
  });
  await screen.findByRole("button", { name: /Assignee.*Wu/ });
});

test("a status change shows at once, and is taken back when it is refused", async () => {
  // Stays pending until the test rejects it, so the page can be observed while the write is still
  // undecided.
  const write = Promise.withResolvers<never>();
  const update = vi.fn<() => Promise<never>>(() => write.promise);
  await open("/my-issues?view=grid&statuses=NOPE", <DesktopWorkspaceTaskMonitorPage />, {
    workItems: { search: searchAmong([item(1), item(2)]), update },
  });
  await screen.findByRole("link", { name: "Task 2" });
  // Two steps down reach Task 2, and "s" offers its statuses. The route's NOPE must not be sent as
  // a filter, since `searchAmong` would then return nothing and Task 2 would never have appeared.
  await user.keyboard("jjs");
  await user.click(await screen.findByRole("option", { name: "Done" }));
  expect(update).toHaveBeenCalledWith(expect.any(String), uuid(2), 3, { status: "DONE" });
  // `getByRole` does not wait, so the task has to stand under Done while `write` is still pending.
  within(screen.getByRole("region", { name: "Done" })).getByRole("link", { name: "Task 2" });

  await act(async () => write.reject(new Error("WORK_VERSION_CONFLICT")));
  await screen.findByText(/Someone else has changed this task/);
  await within(screen.getByRole("region", { name: "To do" })).findByRole("link", { name: "Task 2" });
});

test("several tasks get a date with one click, on their latest versions", async () => {
  const update = vi.fn<(...values: unknown[]) => Promise<never>>(async () => ({}) as never);
  await open("/my-issues", <DesktopWorkspaceTaskMonitorPage />, {
    workItems: {
      search: searchAmong([item(1), item(2), item(3)]),
      get: async () => ({ version: 9 }) as never,
      update,
    },
  });
  await screen.findByRole("link", { name: "Task 3" });
  // Each "jx" moves down one task and selects it, so Tasks 1 and 2 are chosen and Task 3 must get
  // no update.
  await user.keyboard("jxjx");
  await user.click(screen.getByRole("button", { name: "Due date" }));
  await user.click(await screen.findByRole("button", { name: /^Tomorrow/ }));
  const patch = { dueDate: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) };
  await waitFor(() =>
    expect(update.mock.calls.map((call) => call.slice(1))).toEqual([
      [uuid(1), 9, patch],
      [uuid(2), 9, patch],
    ]),
  );
  await screen.findByRole("searchbox");
});

test("a plain click opens the item beside the list, a Control-click in a tab", async () => {
  const { navigation } = await open("/my-issues?q=Task", <DesktopWorkspaceTaskMonitorPage />, {
    workItems: { search: searchAmong([item(1)]) },
  });
  const link = await screen.findByRole("link", { name: "Task 1" });
  // Each spy must hold exactly one call at the end: the Control-click may not change the list's
  // route as well, and the plain click may not open a tab.
  fireEvent.click(link, { ctrlKey: true });
  await user.click(link);
  expect(navigation.openNewTab.mock.calls).toEqual([[`/issues/${uuid(1)}`]]);
  expect(navigation.navigate.mock.calls).toEqual([[`/my-issues?q=Task&workItem=${uuid(1)}`]]);
});

/**
 * Item 1 has the single notification uuid(1000), and the argument sets those of item 2. `total`
 * and `unreadCount` stay 2 and 1 whatever is passed.
 */
const inboxPage = (notificationIds: string[]) => ({
  total: 2,
  unreadCount: 1,
  counts: {},
  waiting: [] as object[],
  items: [1, 2].map((number) => ({
    ...item(number),
    description: "The offers of all suppliers",
    unread: true,
    notificationIds: number === 1 ? [uuid(1000)] : notificationIds,
    latestActivity: { kind: "COMMENT", summary: "Hello", occurredAt: "2027-01-01T00:00:00Z" },
    attachments: [],
  })),
});

test("my work opens whatever its route says; its first task is previewed until somebody turns to it, and stays unread", async () => {
  const listWork = vi.fn<() => ReturnType<typeof inboxPage>>(() => inboxPage([]));
  const markRead = vi.fn<() => object>(() => ({}));
  // None of these values is usable. The request must fall back to scope "all" and page 1, and as 7
  // is no listed item's id, the first task is previewed instead.
  await open("/inbox?scope=Mine&workItem=7&page=x", <InboxPage />, { inbox: { listWork, markRead } });
  const preview = await screen.findByRole("article", { name: "Task T-1" });
  within(preview).getByText("The offers of all suppliers");
  await user.hover(preview);
  // It stays until the task's page is there.
  within(await screen.findByText(uuid(1))).getByText("The offers of all suppliers");
  expect(listWork).toHaveBeenCalledWith(
    expect.any(String),
    expect.objectContaining({ scope: "all", page: 1, dueBy: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) }),
  );
  expect(markRead).not.toHaveBeenCalled();
});

test("beside the tasks stand the agents that wait elsewhere, under the names that only this computer knows", async () => {
  const request = (number: number, change: object) => ({
    id: uuid(number),
    title: "Workbench conversation",
    body: "The agent is waiting for your answer.",
    targetType: "WORKBENCH_SESSION",
    occurredAt: "2027-01-01T00:00:00Z",
    read: true,
    ...change,
  });
  const context = (sessionId: string) => ({ type: "WORKBENCH_SESSION", sessionId });
  // Both requests come with the same general title. The workbench fake knows a title for the
  // session "here" alone, so that one must be listed as Offers while the other keeps the title it
  // came with.
  const waiting = [
    request(1, { asks: "ANSWER", context: context("here") }),
    request(2, { asks: "PERMISSION", context: context("elsewhere") }),
  ];
  const { navigation } = await open("/inbox?needsResponse=true", <InboxPage />, {
    inbox: { listWork: () => ({ ...inboxPage([]), items: [], total: 0, waiting }) },
    workbench: { list: (_, id) => (id === "here" ? [{ id, title: "Offers", titleStatus: "manual" }] : []) },
  });
  const list = await screen.findByRole("list", { name: "Agents waiting for you" });
  expect(within(list).getAllByRole("button")).toHaveLength(2);
  within(list).getByRole("button", { name: /^Workbench conversation/ });
  expect(screen.queryByText("Nothing needs you right now")).toBeNull();
  await user.click(within(list).getByRole("button", { name: /^Offers/ }));
  expect(navigation.navigateWorkbenchSession).toHaveBeenCalledWith("here");
});

test("a field that is clicked in the preview opens once the task's page is there", async () => {
  await open("/inbox", <InboxPage />, { inbox: { listWork: () => inboxPage([]) } });
  await user.hover(await screen.findByRole("article", { name: "Task T-1" }));
  const pane = await screen.findByText(uuid(1));
  // Only the preview is there to be clicked at this point. The page that arrives starts with its
  // button closed, so finding it expanded proves that the click was remembered and repeated.
  await user.click(within(pane).getByText("Priority"));
  // The task arrives.
  fireEvent.doubleClick(pane);
  await screen.findByRole("button", { name: "Priority", expanded: true });
});

test("a first task that asks something shows its page, and so the question, at once", async () => {
  const asking = { needsResponse: true, executionState: "AWAITING_INPUT" };
  const { items, ...page } = inboxPage([]);
  const listWork = () => ({ ...page, items: items.map((each) => ({ ...each, ...asking })) });
  await open("/inbox", <InboxPage />, { inbox: { listWork } });
  await screen.findByText(uuid(1));
});

test("a task that came by itself stays while somebody works in it, and no key reaches the one that follows", async () => {
  let listed = inboxPage([uuid(2000)]);
  const archive = vi.fn<() => object>(() => ({ unreadCount: 0 }));
  await open("/inbox", <InboxPage />, { inbox: { listWork: () => listed, archive } });
  const page = listed;
  // Leaves just the numbered items in the inbox and announces a change in the signed-in workspace
  // to make the page reload. Waiting for the number of links keeps the later checks from seeing
  // the old list.
  const list = async (...numbers: number[]) => {
    listed = { ...page, items: page.items.filter(({ id }) => numbers.some((each) => uuid(each) === id)) };
    await act(async () =>
      notifyDesktopWorkItemsChanged({
        workspaceSlug: account.workspaces[0]?.slug ?? "",
        createdWorkItemId: "1",
      }),
    );
    await waitFor(() => expect(screen.getAllByRole("link")).toHaveLength(numbers.length));
  };
  const pane = screen.getByRole("region", { name: "Task details" });
  await screen.findByRole("article", { name: "Task T-1" });
  await list(2);
  await within(pane).findByRole("article", { name: "Task T-2" });
  // T-2 came into the pane by itself when T-1 left. It has a notification, uuid(2000), so a key
  // that reached it would call `archive`, and the check would fail.
  await user.keyboard("e");
  expect(archive).not.toHaveBeenCalled();

  await user.click(within(pane).getByText("T-2"));
  await within(pane).findByText(uuid(2));
  // The list drops T-2 again, but the click has made it the task in use, so it must stay although
  // T-1 is back.
  await list(1);
  within(pane).getByText(uuid(2));
});

test("a linked item is read silently, and selected rows are archived in requests of at most 200", async () => {
  const requests: string[] = [];
  const record = (name: string) => (_: string, ids: readonly string[]) => ({
    unreadCount: requests.push(`${name} ${ids.length}`),
  });
  await open(`/inbox?workItem=${uuid(1)}`, <InboxPage />, {
    inbox: {
      // Item 2 gets 200 ids and item 1 has uuid(1000), which is not among them. That makes 201
      // different ids, one more than a request takes.
      listWork: () => inboxPage(Array.from({ length: 200 }, (_, index) => uuid(index))),
      markRead: record("read"),
      archive: record("archive"),
    },
  });
  await waitFor(() => expect(requests).toEqual(["read 1"]));
  for (const box of screen.getAllByRole("checkbox")) await user.click(box);
  await user.keyboard("e");
  await screen.findByText("Selected notifications archived");
  expect(requests).toEqual(["read 1", "archive 200", "archive 1"]);
  expect(screen.queryByText("Marked as read")).toBeNull();
});

test("the plain listing follows the lifecycle of runs without loading its page again", async () => {
  let running: string[] = [];
  const list = vi.fn<() => { items: ReturnType<typeof item>[] }>(() => ({ items: [item(1)] }));
  const { push } = await open(`/?cursor=${"c".repeat(600)}`, <DesktopIssuesPage />, {
    workItems: {
      list,
      listRunningWorkItemIds: () => running,
      listAwaitingApprovalWorkItemIds: () => [uuid(1)],
    },
  });
  await screen.findByText("Needs approval");
  // Set before the event, which makes the page ask for the running ids again. The item is still
  // listed as awaiting approval, so running has to win.
  running = [uuid(1)];
  await push("work_item", {
    kind: "event",
    event: { aggregateType: "execution", eventType: "EXECUTION_RUNNING" },
  });
  await screen.findByText("Running");
  // A single call shows that the event did not fetch the rows again. The route's 600 characters of
  // cursor are passed on cut to 500.
  expect(list.mock.calls).toEqual([[expect.any(String), "c".repeat(500)]]);
});

test("a batched list reveals more only at its very end", async () => {
  await show(
    <BatchedScrollList
      batchSize={20}
      items={Array.from({ length: 45 }, (_, key) => (
        <p key={key} />
      ))}
    />,
  );
  const list = document.querySelector('[data-slot="batched-list"]') as HTMLElement;
  Object.defineProperties(list, { scrollHeight: { value: 800 }, clientHeight: { value: 400 } });
  // The heights allow scrolling to 800 - 400 = 400. At 398 the first 20 stay; at 399, one pixel
  // short of the end, the next batch makes 40; at 400 the last batch stops at 45 items, not 60.
  const shown = [398, 399, 400].map((scrollTop) => {
    fireEvent.scroll(list, { target: { scrollTop } });
    return list.children.length;
  });
  expect(shown).toEqual([20, 40, 45]);
});

test("where not all tasks have loaded, “Select all” says so, and takes the others with one more click", async () => {
  const items = Array.from({ length: 120 }, (_, index) => item(index));
  await open("/my-issues?view=table", <DesktopWorkspaceTaskMonitorPage />, {
    workItems: {
      // The cursor is the index of the next item. With a limit of 50 the pages start at 0, 50 and
      // 100; the last ends at 150, beyond the 120 items, and so carries no `nextCursor`.
      search(_, { cursor, limit = 50 }) {
        const start = Number(cursor ?? 0);
        const end = start + limit;
        return {
          items: items.slice(start, end),
          statusCounts: { TODO: items.length },
          ...(end < items.length && { nextCursor: String(end) }),
        };
      },
    },
  });
  await user.click(await screen.findByRole("checkbox", { name: "Select all" }));
  screen.getByText("50 of 120 selected");
  await user.click(screen.getByRole("button", { name: "Select all 120" }));
  await screen.findByText("120 selected");
  expect(screen.queryByRole("button", { name: "Select all 120" })).toBeNull();
});
