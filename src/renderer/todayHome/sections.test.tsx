/*
 * Drives the home page from the outside: each test opens a route with openHome, hands it bridge
 * methods that answer with fixtures, and works the page through roles, labels and visible text.
 * Results are checked on the page or in the arguments that reach a mock. Where arguments are read
 * by position, the first is the workspace, "design", which is added on the way: useMomentsSource
 * passes a draft second, and the mock gets it third. The fixtures are cast to never because they
 * hold just the methods that a test needs.
 */
import { todayCompanionResumeEvents } from "@corvane/client-sdk/todayHome/signals.ts";
import { afterEach, expect, test, vi } from "vitest";
import { screen, user, waitFor, within } from "../testing/page.tsx";
import { openHome } from "./testing/openHome.tsx";

/**
 * A UUID of version 7, as the first digit of its third group shows; nonce below is of version 4.
 */
const postId = "019b0000-0000-7000-8000-000000000001";
const nonce = "00000000-0000-4000-8000-000000000009";
const itemId = "019b0000-0000-7000-8000-000000000002";

/**
 * Its source is the work item itemId, so the source's button has to lead to /issues/ and that id.
 * The body equals originalBody, which is the untranslated state.
 */
const post = {
  id: postId,
  body: "T-1 Report is done.",
  originalBody: "T-1 Report is done.",
  locale: "en-US",
  originalLocale: "en-US",
  bodyState: "original",
  kind: "work-update",
  publishedAt: "2027-01-01T00:00:00Z",
  publisher: { key: "companion:x", name: "Aurora", avatar: "aurora", identity: "" },
  sources: [{ type: "WORK_ITEM", sourceId: itemId, title: "T-1 Report" }],
  images: [],
  liked: false,
  saved: false,
  following: false,
  suppressed: false,
  commentCount: 0,
  comments: [],
  workActions: [],
};
/**
 * As total is the number of items given, a list of up to 20 has no second page to load.
 */
const page = (items: readonly unknown[]) => ({ items, total: items.length, page: 1, pageSize: 20 });

const moments = {
  listTodayMoments: () => ({ ...page([post]), unreadCount: 1 }),
  getTodayMoment: () => post,
  markTodayMomentRead: vi.fn<() => unknown>(),
  listTodayCompanionMessages: () => ({ ...page([]), unreadCount: 0 }),
};

// What one test leaves in localStorage would otherwise be there when the next one opens the page.
afterEach(() => localStorage.clear());

test("a notification opens its moment, which is read then and leads to its source", async () => {
  const route = `/home?moment=${postId}&momentOpen=${nonce}`;
  const { navigation } = await openHome(route, { productSettings: moments } as never);
  // The button carries the source's title. The post's own text, "T-1 Report is done.", is longer
  // and doesn't match, since a name given as a string has to match in full.
  await user.click(await screen.findByRole("button", { name: "T-1 Report" }));
  expect(navigation.navigate).toHaveBeenCalledWith(`/issues/${itemId}`);
  // The call may come after the click has been handled, hence the wait.
  await waitFor(() => expect(moments.markTodayMomentRead).toHaveBeenCalledWith("design", postId));
  // getByRole throws when nothing matches, so this is an assertion without expect: the moment
  // itself is open.
  screen.getByRole("button", { name: "All moments" });
});

test("a moment is translated while the member waits, and stays readable as it was written", async () => {
  const foreign = {
    ...post,
    locale: "zh-CN",
    originalLocale: "zh-CN",
    body: "报告好了",
    originalBody: "报告好了",
  };
  // The original text stays in originalBody while body becomes the English one, so the page has
  // both to switch between.
  const translated = { ...foreign, postId, locale: "en-US", body: "The report is ready", state: "ready" };
  await openHome("/home?section=moments", {
    productSettings: {
      ...moments,
      listTodayMoments: () => ({ ...page([foreign]), unreadCount: 0 }),
      // The request answers pending and brings no translation. The English text can come from
      // loadTodayMomentsBodyLanguage alone, so the page has to ask a second time.
      requestTodayMomentsBodyLanguage: () => ({ ...foreign, postId, state: "pending" }),
      loadTodayMomentsBodyLanguage: () => translated,
    },
  } as never);
  await user.click(await screen.findByRole("button", { name: "Translate" }));
  await screen.findByText("The report is ready");
  await user.click(screen.getByRole("button", { name: "Show the original" }));
  screen.getByText("报告好了");
});

test("a link that isn't a moment's opens the page as it is", async () => {
  // A UUID of version 4 stands in the place of the moment's id. The getTodayMoment of the fixture
  // would answer it with the post all the same, so it isn't a failed lookup that keeps the page on
  // Today.
  await openHome(`/home?moment=${nonce}&momentOpen=${nonce}`, { productSettings: moments } as never);
  const today = await screen.findByRole("tab", { name: "Today" });
  expect(today.getAttribute("aria-selected")).toBe("true");
});

test("work on a moment begins once, also when the first answer was lost", async () => {
  const action = { id: itemId, postId, prompt: "Write it up", status: "draft" };
  const createTodayMomentsWorkAction = vi.fn<(...values: unknown[]) => unknown>(() => action);
  // Just the first call rejects, as if its answer had been lost on the way; the second falls back
  // to the action above.
  createTodayMomentsWorkAction.mockRejectedValueOnce(new Error("fetch failed"));
  const send = vi.fn<(...values: unknown[]) => unknown>(() => ({ history: [] }));
  await openHome("/home?section=moments", {
    productSettings: { ...moments, createTodayMomentsWorkAction },
    digitalCompanion: { send },
    modelProviders: { available: () => [{ provider: "CUSTOM", models: ["swift"], isDefault: true }] },
  } as never);
  await user.click(await screen.findByRole("button", { name: "Make it a task" }));
  await user.type(screen.getByLabelText(/^What is to be done/), "Write it up");
  await user.click(screen.getByRole("button", { name: "Start" }));
  // Without this wait the second click could come before the first call was made, and the retry
  // wouldn't be tested.
  await waitFor(() => expect(createTodayMomentsWorkAction).toHaveBeenCalledOnce());
  await user.click(screen.getByRole("button", { name: "Start" }));
  // The message is sent after an action was created, so the second attempt is the one that gets
  // here.
  await waitFor(() => expect(send).toHaveBeenCalledOnce());
  // Argument 2 is the draft, after the workspace and the post's id.
  const drafts = createTodayMomentsWorkAction.mock.calls.map((values) => values[2]);
  // The retry has to repeat the first draft unchanged, so that both calls describe one and the
  // same piece of work.
  expect(drafts[1]).toEqual(drafts[0]);
  // Argument 3 holds the options, after the workspace, the prompt and the model. The label equals
  // post.body because that is a single line of 19 characters, far below the 160 at which startWork
  // cuts.
  expect(send.mock.calls[0]?.[3]).toMatchObject({
    homeContext: {
      selected: { kind: "moment", id: postId, label: post.body, intent: "work", actionId: itemId },
    },
  });
});

test("the offline assistant takes on no work on a moment", async () => {
  // It has to stay uncalled: createWorkAction looks for a model first, and with none but the
  // offline assistant requireModel throws before an action is created.
  const createTodayMomentsWorkAction = vi.fn<() => unknown>();
  await openHome("/home?section=moments", {
    productSettings: { ...moments, createTodayMomentsWorkAction },
    modelProviders: { available: () => [{ provider: "CUSTOM", models: ["corvane-rules"], isDefault: true }] },
  } as never);
  await user.click(await screen.findByRole("button", { name: "Make it a task" }));
  await user.type(screen.getByLabelText(/^What is to be done/), "Write it up");
  await user.click(screen.getByRole("button", { name: "Start" }));
  // By the time the message is there the attempt has ended, so the check that follows can't pass
  // merely because it came too early.
  await screen.findByText(/^Connect a model first/);
  expect(createTodayMomentsWorkAction).not.toHaveBeenCalled();
});

test("a reminder is edited in its row and keeps what was typed when it can't be saved", async () => {
  // Its daily recurrence puts it in the region "Repeating", and the year 2099 keeps its next time
  // in the future.
  const reminder = {
    id: itemId,
    version: 3,
    title: "Call Ann",
    recurrence: "DAILY",
    localTime: "09:30",
    timeZone: "UTC",
    nextFireAt: "2099-01-01T09:30:00Z",
  };
  const updateTodayReminder = vi.fn<(...values: unknown[]) => unknown>();
  // The first save fails; the next returns undefined, which is enough for the editor to close.
  updateTodayReminder.mockRejectedValueOnce(new Error("TODAY_REMINDER_TIME_PAST"));
  await openHome("/home?section=reminders", {
    productSettings: { listTodayReminders: () => page([reminder]), updateTodayReminder },
  } as never);
  const row = within(await screen.findByRole("region", { name: "Repeating" }));
  await user.click(row.getByRole("button", { name: "Call Ann" }));
  const title = row.getByLabelText("What to remind you of");
  await user.clear(title);
  await user.type(title, "Call Bob");
  await user.click(row.getByRole("button", { name: "Save" }));
  await row.findByText(/^This time has passed/);
  // Nothing is typed in between, so the second save can carry the new title only if the row has
  // kept it.
  await user.click(row.getByRole("button", { name: "Save" }));
  // What is left are the fields that a save sends. The id and the version travel as arguments of
  // their own, and nextFireAt isn't sent.
  const { id: _id, version: _version, nextFireAt: _next, ...mutation } = reminder;
  // The editor is gone once its Save button is, which tells that the second save went through.
  await waitFor(() => expect(row.queryByRole("button", { name: "Save" })).toBeNull());
  // slice(1) leaves out the workspace. The version is still 3, as the failed save changed nothing.
  expect(updateTodayReminder.mock.lastCall?.slice(1)).toEqual([
    itemId,
    3,
    { ...mutation, title: "Call Bob" },
  ]);
});

test("what is typed in a reminder stays when it is due, and isn't given up unasked", async () => {
  const fields = {
    version: 3,
    recurrence: "ONCE",
    localDate: "2099-01-01",
    localTime: "09:30",
    timeZone: "UTC",
  };
  // postId serves here as a second id that differs from itemId; it has nothing to do with the
  // post.
  const [call, mail] = [
    { ...fields, id: itemId, title: "Call Ann", nextFireAt: "2099-01-01T09:30:00Z" },
    { ...fields, id: postId, title: "Mail Bob", nextFireAt: "2099-01-01T09:30:00Z" },
  ];
  const listTodayReminders = vi.fn(() => page([call, mail]));
  await openHome("/home?section=reminders", { productSettings: { listTodayReminders } } as never);
  await user.click(await screen.findByRole("button", { name: "Call Ann" }));
  await user.type(screen.getByLabelText("What to remind you of"), " about the lease");
  // A reminder that fires once has no next time when it is due, so the reloaded copy comes without
  // nextFireAt.
  const { nextFireAt: _, ...due } = call;
  // The other reminder gets a new title so that the test can tell when the reloaded list is on the
  // page. The two also change places, so an editor tied to a position in the list would lose its
  // text.
  listTodayReminders.mockReturnValue(page([{ ...mail, title: "Mail Bo" }, due]) as never);
  // These events make the page load its reminders again.
  for (const name of todayCompanionResumeEvents) window.dispatchEvent(new Event(name));
  // Finding the new title proves the reload. The click then tries to leave the unsaved text, which
  // has to raise the question.
  await user.click(await screen.findByRole("button", { name: "Mail Bo" }));
  await user.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Cancel" }));
  // After Cancel the field must hold the text as typed, not the stored title.
  screen.getByDisplayValue("Call Ann about the lease");
});

test("settings that change in quick succession are each written on the version before", async () => {
  // Gets its entry when a write begins, not when it ends, so it shows the version that each write
  // was built on.
  const written: unknown[] = [];
  let policy = {
    version: 1,
    timeZone: "UTC",
    quietStart: "22:00",
    quietEnd: "08:00",
    dailyLimit: 5,
    urgentException: true,
    categories: ["brief", "moment"],
  };
  await openHome("/home?section=settings", {
    productSettings: {
      getTodayCompanionPolicy: () => policy,
      async updateTodayCompanionPolicy(_workspace: string, value: typeof policy) {
        written.push([value.version, value.categories, value.urgentException]);
        // The delay gives the second click a chance to come while the first write is still
        // running.
        await new Promise((resolve) => setTimeout(resolve, 5));
        // The version rises by one when a write is done, so a second write that didn't wait would
        // still carry 1.
        policy = { ...value, version: value.version + 1 };
        return policy;
      },
    },
  } as never);
  await user.click(await screen.findByRole("checkbox", { name: "New moments" }));
  await user.click(screen.getByRole("checkbox", { name: "New editions" }));
  // Unticking moments leaves ["brief"], written on version 1. The second write starts from that
  // result, version 2, and takes out "brief" too, which gives []. Built on the old policy it would
  // be [1, ["moment"], true] and bring moments back.
  await waitFor(() =>
    expect(written).toEqual([
      [1, ["brief"], true],
      [2, [], true],
    ]),
  );
});

test("to-dos of other systems wait together with the tasks, the first one due on top", async () => {
  const counts = { pending: 1, all: 1, mentioned: 1, created: 0, approval: 0, clarification: 0, shared: 0 };
  const latestActivity = {
    occurredAt: "2027-01-01T00:00:00Z",
    kind: "COMMENT",
    summary: "",
    actorName: "Maya",
  };
  // It has no due date, and its activity has the same time as the receivedAt of the to-do, so the
  // due date is what sets the two apart.
  const task = { id: itemId, title: "Answer Maya", reasons: ["mentioned"], latestActivity };
  const todo = {
    id: postId,
    title: "Travel costs",
    systemName: "Finance",
    isRemark: 0,
    receivedAt: "2027-01-01T00:00:00Z",
    dueAt: "2020-01-01T00:00:00Z",
  };
  // The expired sign-in doesn't hide the to-do: the page has to show both the item and the hint to
  // sign in.
  const todos = {
    ...page([todo]),
    pendingCount: 1,
    applicationCounts: [{ applicationId: "a", systemName: "Finance" }],
    authorizations: [{ applicationId: "a", systemName: "Finance", status: "EXPIRED" }],
  };
  await openHome("/home", {
    inbox: { listWork: () => ({ items: [task], counts, waiting: [], unreadCount: 0 }) },
    productSettings: { listExternalTodos: () => todos },
  } as never);
  const waiting = within(await screen.findByRole("region", { name: "Waiting for you" }));
  await waiting.findByText("Travel costs");
  // getAllByText returns its matches in document order, so the array tells which one stands on
  // top. The anchors keep out longer texts that contain a title.
  const titles = waiting.getAllByText(/^(?:Travel costs|Answer Maya)$/).map(({ textContent }) => textContent);
  expect(titles).toEqual(["Travel costs", "Answer Maya"]);
  await waiting.findByText("Sign in to Finance to see the latest to-dos.");
  // One task and one to-do make 2, and the due date in 2020 makes it "some overdue".
  await screen.findByRole("heading", { name: "2 things wait for you, some overdue" });
});

test("a link to a to-do opens it, and the companion talks about it", async () => {
  const todo = {
    id: itemId,
    title: "Travel costs",
    applicationId: "a",
    systemName: "Finance",
    isRemark: 0,
    receivedAt: "2027-01-01T00:00:00Z",
  };
  const counts = [{ applicationId: "a", systemName: "Finance", pendingCount: 30 }];
  // Too far down for the first page.
  const todos = { ...page([]), pendingCount: 30, applicationCounts: counts, authorizations: [] };
  // The list is empty although it counts 30, so the to-do can come from getExternalTodo alone.
  await openHome(`/home?todoId=${itemId}`, {
    productSettings: { listExternalTodos: () => todos, getExternalTodo: () => todo },
  } as never);
  const companion = await screen.findByRole("complementary", { name: /^Conversation with/ });
  await within(companion).findByText("Travel costs");
  // The pattern is open at its end, so text after the tab's name, such as a count, doesn't matter.
  expect(screen.getByRole("tab", { selected: true }).textContent).toMatch(/^External to-dos/);
});

test("an automatic approval that waits on its cloud desktop can be joined", async () => {
  const counts = [{ applicationId: "a", systemName: "Finance", pendingCount: 0 }];
  const todos = { ...page([]), pendingCount: 0, applicationCounts: counts, authorizations: [] };
  // The dialog is expected to open even though the desktop turns out to be unavailable.
  const connect = vi.fn<(...values: unknown[]) => unknown>(() => ({ state: "unavailable" }));
  await openHome("/home?section=unified", {
    productSettings: {
      listExternalTodos: () => todos,
      getAutoApprovalDesktopPending: () => ({ available: true, requestId: "r1", attemptId: "a1" }),
      connectAutoApprovalDesktop: connect,
    },
  } as never);
  const notice = await screen.findByText(/waits for you on its cloud desktop/);
  await user.click(within(notice).getByRole("button", { name: "Open" }));
  await screen.findByRole("dialog", { name: "Cloud desktop" });
  // What is passed on is the id of the request, not "a1", that of the attempt.
  expect(connect).toHaveBeenCalledWith("design", "r1");
});

/**
 * Builds a companion with one completed session whose whole history is on one page: hasMoreBefore
 * is false, so there is nothing earlier to ask for.
 */
const conversationWith = (history: readonly object[]) => ({
  load: () => ({
    workspaceId: "design",
    name: "Aurora",
    avatar: "aurora",
    memories: [],
    runtimeDirectory: "/companion",
    runtimeDirectoryBookmark: "b",
  }),
  conversationPage: () => ({ sessionId: "s1", state: "completed", history, hasMoreBefore: false }),
});

test("messages lead back to what they were about, and say where the companion has gone", async () => {
  const at = Date.parse("2027-01-01T00:00:00Z");
  const message = { kind: "user-message", at, text: "Go on with it", attachments: [] };
  // The three messages share one time, so sequence is what orders them. The tab's title has
  // characters with a meaning in Markdown, to show that it is printed as it is.
  const history = [
    { ...message, sequence: 1, todayReference: { kind: "moment", id: postId, label: "Report is done" } },
    { ...message, sequence: 2, todayPageAction: { type: "switch-tab", tabId: "t", tabTitle: "*Q3* [plan]" } },
    { kind: "agent-message", sequence: 3, at, text: `It is in [the task](/issues/${itemId}).` },
  ];
  const digitalCompanion = conversationWith(history);
  const { navigation } = await openHome("/home", { productSettings: moments, digitalCompanion } as never);
  await screen.findByText("Switched to *Q3* [plan]");
  // A link in the companion's text has to go through the navigation of the app, like the source of
  // a moment.
  await user.click(screen.getByRole("button", { name: "the task" }));
  expect(navigation.navigate).toHaveBeenCalledWith(`/issues/${itemId}`);
  await user.click(screen.getByRole("button", { name: "Report is done" }));
  await screen.findByRole("button", { name: "All moments" });
});

test("a message is put aside for another one, and taken up again", async () => {
  await openHome("/home", { digitalCompanion: conversationWith([]) } as never);
  // Looked up anew at each use, so that a composer replaced along with its draft doesn't leave the
  // test with a stale element.
  const composer = () => screen.getByRole("textbox", { name: "Message" });
  // The composer appears some time after the page has opened, and the helper above doesn't wait
  // for it.
  await screen.findByRole("textbox", { name: "Message" });
  // A draft is listed in the menu under its own text, so one helper both runs the command and
  // picks a draft.
  async function choose(name: string) {
    await user.click(screen.getByRole("button", { name: "Drafts" }));
    await user.click(await screen.findByRole("menuitem", { name }));
  }
  await user.type(composer(), "Write to Maya");
  await choose("Put this aside and write another");
  expect(composer().textContent).toBe("");
  await user.type(composer(), "Call Bob");
  // Taking up the first draft puts the second aside without a command for it, which is why "Call
  // Bob" can be chosen further down.
  await choose("Write to Maya");
  expect(composer().textContent).toBe("Write to Maya");
  expect(document.activeElement).toBe(composer());
  await choose("Call Bob");
  expect(composer().textContent).toBe("Call Bob");
});
