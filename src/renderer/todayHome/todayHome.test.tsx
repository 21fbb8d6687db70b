/*
 * Tests the home page from the outside: its waiting work, sections, conversation, composer and
 * brief. Page tests go through the open helper, which answers the work list and leaves other
 * requests to each test's fakes. Conversation tests build the actions directly, beside a mounted
 * owner of the home identity. Promises that a test resolves itself, and fake timers, fix the order
 * of events where the order is the point.
 */
import { act } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { createPageStores } from "../workbench/actions/context.ts";
import { DesktopTodayBrief } from "./brief/DesktopTodayBrief.tsx";
import { TodayBriefGenerationProvider } from "./brief/generationContext.tsx";
import { createHomeConversationActions } from "./conversation/actions.ts";
import { DesktopWorkbenchHomePage } from "./DesktopWorkbenchHomePage.tsx";
import { useHomeIdentity } from "./homeIdentity.ts";
import { openHome, type HomeFakes } from "./testing/openHome.tsx";

/**
 * Pads the number to the last twelve digits, so uuid(1) ends in 000000000001 and has the form of a
 * version 4 UUID.
 */
const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
/**
 * The dueDate key is absent, not undefined, when no date is given.
 */
const task = (number: number, dueDate?: string) => ({
  id: uuid(number),
  identifier: `T-${number}`,
  title: `Task ${number}`,
  status: "TODO",
  reasons: ["approval"],
  needsResponse: true,
  latestActivity: {
    occurredAt: "2027-01-01T00:00:00Z",
    kind: "COMMENT",
    summary: "please",
    actorName: "Maya",
  },
  ...(dueDate && { dueDate }),
});
const counts = { pending: 2, all: 3, mentioned: 0, created: 0, approval: 2, clarification: 0, shared: 0 };

/**
 * A task without reasons that needs no response, but overdue since 2020. It stands second in the
 * list, so a page that kept the order of the answer would show it last.
 */
const own = { ...task(2, "2020-01-01T09:00"), reasons: [], needsResponse: false };
const work = { listWork: () => ({ items: [task(1), own], counts, waiting: [], unreadCount: 0 }) };
/**
 * Overrides of the inbox are merged with the default list call, while the other fakes are passed
 * on as they are.
 */
const open = (route = "/home", { inbox, ...others }: HomeFakes = {}) =>
  openHome(route, { inbox: { ...work, ...inbox }, ...others } as never);

// The remembered section lives in localStorage and would otherwise decide which section the next
// test opens.
afterEach(() => localStorage.clear());

test("work that waits is there by due time, though every other source fails or hangs", async () => {
  const { navigation } = await open("/home", {
    productSettings: { listTodayReminders: () => new Promise(() => {}) },
  });
  await screen.findByText("Task 2");
  // The reminders never settle, so the heading must come from the work list without waiting for
  // them.
  expect(screen.getByRole("heading", { level: 1 }).textContent).toBe("2 things wait for you, some overdue");
  const rows = screen.getAllByText(/^Task \d$/).map(({ textContent }) => textContent);
  // The dated task comes before the one without a date, the reverse of the order in the answer.
  expect(rows).toEqual(["Task 2", "Task 1"]);
  expect(screen.getAllByRole("button", { name: /^(?:Open|Review)$/ })).toHaveLength(2);
  await user.click(screen.getByText("Task 1"));
  expect(navigation.navigate).toHaveBeenCalledWith(`/issues/${uuid(1)}`);
});

test("a failed reload keeps the rows and offers another try", async () => {
  const load = vi.fn<() => unknown>(() => ({ items: [task(1)], counts, waiting: [], unreadCount: 0 }));
  await open("/home", { inbox: { listWork: load } } as never);
  await screen.findByText("Task 1");
  // Changed after the first load, so there are rows to keep when the next load fails.
  load.mockImplementation(() => Promise.reject(new Error("WORK_INBOX_UNAVAILABLE")));
  // The focus event stands for a member who comes back to the window, which sets off the reload.
  await act(async () => void dispatchEvent(new Event("focus")));
  await within(screen.getByRole("region", { name: "Waiting for you" })).findByText(/^Not up to date/);
  screen.getByText("Task 1");
});

test("a page that stands open over night lists what is due on the new day", async () => {
  // The clock starts 30 seconds before midnight on 4 January, as months count from 0. Timeouts
  // stay real, and only intervals and the date are faked.
  vi.useFakeTimers({
    toFake: ["setInterval", "clearInterval", "Date"],
    now: new Date(2027, 0, 4, 23, 59, 30),
  });
  onTestFinished(() => void vi.useRealTimers());
  // Task 3 is returned for the new day alone, so it can appear only if the page asks again with a
  // new dueBy.
  const load = vi.fn((_workspaceId: string, { dueBy }: { readonly dueBy?: string }) => {
    const items = dueBy === "2027-01-05" ? [task(1), task(3, "2027-01-05T09:00")] : [task(1)];
    return { items, counts, waiting: [], unreadCount: 0 };
  });
  await open("/home", { inbox: { listWork: load } } as never);
  await screen.findByText("Task 1");
  expect(screen.queryByText("Task 3")).toBeNull();
  // Sixty seconds lead to 00:00:30 on 5 January, far enough for an interval to notice the new
  // date.
  await act(async () => void vi.advanceTimersByTime(60_000));
  await screen.findByText("Task 3");
});

test("a section is remembered, and a route that names one follows the member", async () => {
  const memory = { operation: "state" };
  const fakes = { productSettings: { companionMemoryRequest: () => memory } } as never;
  const { navigation } = await open("/home?section=today", fakes);
  await user.click(await screen.findByRole("tab", { name: "Memory" }));
  // The route named a section, so the click must rewrite it.
  expect(navigation.navigate).toHaveBeenCalledWith("/home?section=memory");
  // This route names no section, so the selected tab can come only from what the first page
  // stored.
  await open("/home", fakes);
  await waitFor(() =>
    expect(screen.getByRole("tab", { name: "Memory" }).getAttribute("aria-selected")).toBe("true"),
  );
});

test("the section that was open last is there from the beginning, and a click meanwhile counts", async () => {
  localStorage.clear();
  // Held open, so the tabs are first seen while it is still unknown whether a system is connected.
  const systems = Promise.withResolvers<object>();
  const fakes = { productSettings: { listExternalTodos: () => systems.promise } } as never;
  await open("/home?section=unified", fakes);
  const isSelected = (name: RegExp) =>
    screen.getByRole("tab", { name }).getAttribute("aria-selected") === "true";
  // Checked before the answer arrives: the tab must not wait for it.
  expect(isSelected(/^External to-dos/)).toBe(true);
  await user.click(screen.getByRole("tab", { name: "Today" }));
  // One application count is enough to count as connected. The answer comes after the click and
  // must not pull the member back.
  await act(async () =>
    systems.resolve({ items: [], applicationCounts: [{}], authorizations: [], pendingCount: 3 }),
  );
  const described = () =>
    screen.getByRole("tab", { name: "External to-dos" }).getAttribute("aria-description");
  // The description shows that the answer has reached the page, so the check of the selected tab
  // below isn't made too early.
  await vi.waitFor(() => expect(described()).toBe("3"));
  expect(isSelected(/^Today/)).toBe(true);
});

/**
 * Holds the home identity for the conversation tests without the rest of the page.
 */
function IdentityOwner() {
  useHomeIdentity();
  return <p>home</p>;
}

/**
 * The owner is shown first, so the identity is in place when the actions run. The given context is
 * spread last and can replace each default.
 */
async function openConversation(digitalCompanion: object, context: object) {
  const { bridge } = fakeBridge({ digitalCompanion } as never);
  await show(<IdentityOwner />, { bridge });
  const actions = createHomeConversationActions({
    ...createPageStores(),
    bridge,
    workspaceId: "design",
    known: new Set<string>(),
    homeContext: () => ({}),
    t: (key: string) => key,
    ...context,
  } as never);
  return { bridge, actions };
}

test("a message that is accepted after its page has gone is sent, and nothing of it is read again", async () => {
  const sent = Promise.withResolvers<object>();
  const readPage = vi.fn<() => Promise<never>>();
  const { bridge, actions } = await openConversation({ send: () => sent.promise }, { readPage });
  const running = actions.run({ prompt: "hello" } as never);
  // The page changes while the message is still under way, as the send promise is resolved just
  // afterwards.
  await show(<p>another workspace</p>, { bridge });
  sent.resolve({ sessionId: "s1", history: [] });
  // As a failure it would return to the composer, and be sent twice.
  expect(await running).toMatchObject({ id: "s1" });
  expect(readPage).not.toHaveBeenCalled();
  // A message begun after the change is refused, unlike the one that was already sent.
  await expect(actions.run({ prompt: "again" } as never)).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
});

test("a copy that stands in for the conversation is followed by the conversation itself", async () => {
  // With timeouts faked, the follow-up waits until the test lets it run, and it can be counted.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const copy = { sessionId: "s1", history: [], isCopy: true };
  const read = vi.fn<() => Promise<object>>(async () => copy);
  const { actions } = await openConversation({}, { readPage: read, readConversation: read });
  const onChange = vi.fn<() => void>();
  actions.subscribe?.(onChange);
  // Both reads get a copy at nearly the same time, yet a single change must follow, naming both
  // areas.
  await Promise.all([actions.list(), actions.historyPage?.("s1", {})]);
  expect(onChange).not.toHaveBeenCalled();
  vi.runAllTimers();
  expect(onChange).toHaveBeenCalledExactlyOnceWith({ sessionId: "s1", areas: ["session", "history"] });
  read.mockResolvedValue({ sessionId: "s1", history: [] });
  await actions.list();
  // The real conversation has arrived, so no further follow-up may be scheduled. A timer left here
  // would mean reading again without end.
  expect(vi.getTimerCount()).toBe(0);
});

test("what a message was about is read once the message is accepted", async () => {
  const { actions } = await openConversation(
    { send: () => ({ sessionId: "s1", state: "running", history: [] }) },
    {
      // The selected card is what the message is about. The answer to the send has an empty
      // history, so the page needs the change event to read it.
      homeContext: () => ({ selected: { kind: "card", id: "c1" } }),
      readPage: async () => ({ history: [] }),
    },
  );
  const onChange = vi.fn<() => void>();
  actions.subscribe?.(onChange);
  await actions.run({ prompt: "Go on" } as never);
  expect(onChange).toHaveBeenCalledWith({ sessionId: "s1", areas: ["history"] });
});

test("what is sent before the models are known stays in its field until then, and is sent once", async () => {
  // Unresolved until the test has pressed Enter, which keeps the models unknown during the
  // attempt.
  const models = Promise.withResolvers<object>();
  const send = vi.fn<(...values: unknown[]) => unknown>(() => ({ sessionId: "s1", history: [] }));
  const digitalCompanion = {
    load: () => ({
      workspaceId: "design",
      name: "Aurora",
      avatar: "aurora",
      memories: [],
      runtimeDirectory: "/companion",
      runtimeDirectoryBookmark: "b",
    }),
    conversationPage: () => ({ history: [], hasMoreBefore: false }),
    send,
  };
  await open("/home", {
    digitalCompanion,
    modelProviders: { available: () => models.promise },
  } as never);
  const composer = await screen.findByRole("textbox", { name: "Message" });
  await user.type(composer, "Good morning");
  // Two presses check that the waiting message isn't queued twice.
  await user.keyboard("{Enter}{Enter}");
  expect(composer.textContent).toBe("Good morning");
  models.resolve([{ provider: "CUSTOM", models: ["swift"], isDefault: true }]);
  await waitFor(() => expect(send).toHaveBeenCalledOnce());
  // The slice takes the second and third arguments, the text and the model. The model is the one
  // offered by the default provider.
  expect(send.mock.calls[0]?.slice(1, 3)).toEqual(["Good morning", { provider: "CUSTOM", model: "swift" }]);
  await waitFor(() => expect(screen.getByRole("textbox", { name: "Message" }).textContent).toBe(""));
});

test("a brief that can't be loaded says so instead of loading for ever, and comes once the connection is back", async () => {
  // Rejects at first, so the page meets the failure before the connection returns.
  const schedule = vi.fn<() => Promise<object>>(() => Promise.reject(new Error("CONTROL_PLANE_TIMEOUT")));
  const { bridge } = fakeBridge({
    inbox: work,
    productSettings: {
      getTodayBriefSchedule: schedule,
      listTodayBriefBatches: () => [],
      reportTimeZone: () => undefined,
    },
  } as never);
  const page = (
    <TodayBriefGenerationProvider>
      <DesktopTodayBrief />
      <DesktopWorkbenchHomePage />
    </TodayBriefGenerationProvider>
  );
  await show(fakeShell().at("/home", page), { bridge });
  await screen.findByText(/^The brief can't be loaded/);
  // The answer is replaced before the event, since the event starts the next load at once.
  schedule.mockResolvedValue({ morningAt: "08:30", timeZone: "UTC", version: 1 });
  await act(async () => void dispatchEvent(new Event("online")));
  await screen.findByText("First edition");
  // The error must go away when the brief appears, not stay beside it.
  expect(screen.queryByText(/^The brief can't be loaded/)).toBeNull();
});
