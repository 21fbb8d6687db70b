/*
 * Tests the rules between the main window and the windows of single meetings, with fake windows,
 * sign-in state and realtime connection. Each test builds its own set-up, opens meetings through
 * the main window and then sends requests as one window or the other. What a window was told is
 * read from its `sent` list, and a refused request rejects with one shared code. The last test
 * also connects the reported problems to the system's notifications.
 */
import type { DesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { expect, test, vi } from "vitest";
import { testSignedInState, testWorkspace } from "../../shared/testing/authState.ts";
import type { MeetingCaptureSnapshot, MeetingWindowContext } from "../../shared/meetings/meetingWindow.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { fakeNotifications, fakeShell, fakeWindow } from "../testing/fakeShell.ts";
import { ShellMeetingWindows } from "./meetingWindows.ts";
import { createRecordingNotices } from "./recordingNotices.ts";

/**
 * Gives ids in the form of a UUID; the first is "11111111-0000-4000-8000-000000000000".
 */
const [MEETING, OTHER, WORKSPACE] = [1, 2, 3].map(
  (digit) => `${String(digit).repeat(8)}-0000-4000-8000-000000000000`,
) as [string, string, string];
const denied = "MEETING_ACCESS_DENIED";

function setUp() {
  const opened: ReturnType<typeof fakeWindow>[] = [];
  const showMainWindow = vi.fn<() => void>();
  const problemChanged = vi.fn<(problem: string | undefined) => void>();
  const realtime = { subscribe: vi.fn(async () => {}), unsubscribe: vi.fn(async () => {}) };
  // Replaced by `signOut` and read anew at each `auth` call, so later requests see the changed
  // account.
  let state = {
    ...testSignedInState([WORKSPACE]),
    actorId: "ada",
    currentWorkspaceId: WORKSPACE,
    workspaces: [testWorkspace(WORKSPACE, { tenantId: "tenant" })],
  };
  const windows = new ShellMeetingWindows({
    windows: {
      // Hands over the window through `created` before the promise settles, so it is already known
      // while `open` is still pending.
      async open({ created }) {
        const window = fakeWindow();
        opened.push(window);
        created?.(window);
        return window;
      },
    },
    auth: async () => state,
    realtime,
    configure: () => undefined,
    showMainWindow,
    problemChanged,
  });
  const main = fakeWindow();
  windows.bind(main.page);
  const scope = { tenantId: "tenant", workspaceId: WORKSPACE, actorId: "ada" };
  const context = (capture?: MeetingCaptureSnapshot, more = {}): MeetingWindowContext => ({
    scope: { ...scope, ...more },
    locale: "en-US",
    appearance: "light",
    capture,
  });
  return {
    windows,
    main,
    opened,
    realtime,
    showMainWindow,
    problemChanged,
    context,
    open: (id: string, given = context()) =>
      windows.request({ window: main }, { action: "open", id, title: "Meeting", context: given }),
    // Another person takes over instead of nobody being signed in. The state changes before
    // `reconcile`, so its argument and later `auth` calls agree, while contexts made here still
    // name "ada".
    signOut: () => {
      state = { ...state, actorId: "ben" };
      windows.reconcile(state);
    },
  };
}

test("a meeting's window controls its own recording only, through the main window", async () => {
  const { windows, main, opened, open, context } = setUp();
  await open(MEETING);
  const window = opened[0]!;
  const control = (command: string) => windows.request({ window }, { action: "control", command });
  const publish = (capture: MeetingCaptureSnapshot) =>
    windows.request({ window: main }, { action: "update", context: context(capture) });

  // No recording has been published yet, so there is nothing to pause.
  await expect(control("pause")).rejects.toThrow(denied);
  await publish({ active: true, meetingId: OTHER });
  // Another meeting's recording is left out of what this window can read, not just closed to its
  // commands.
  expect(await windows.request({ window }, { action: "read" })).not.toHaveProperty("capture");
  await expect(control("finish")).rejects.toThrow(denied);
  await publish({ active: true, meetingId: MEETING });
  await control("pause");
  // An active recording can be paused but not recovered. Recovery needs the main window to publish
  // this meeting as `recoveryId`.
  await expect(control("recover")).rejects.toThrow(denied);
  await publish({ active: false, recoveryId: MEETING });
  await control("recover");
  // Of five commands only the two permitted ones arrive; the refused ones leave no trace in the
  // main window.
  expect(main.sent.map(([, event]) => event)).toEqual([
    { type: "command", id: MEETING, action: "pause" },
    { type: "command", id: MEETING, action: "recover" },
  ]);

  // Neither has the other's rights, and a stranger has none.
  await expect(
    windows.request({ window }, { action: "open", id: OTHER, title: "", context: context() }),
  ).rejects.toThrow(denied);
  await expect(windows.request({ window: main }, { action: "control", command: "pause" })).rejects.toThrow(
    denied,
  );
  await expect(windows.request({ window: fakeWindow() }, { action: "read" })).rejects.toThrow(denied);
});

test("what a meeting leads to is shown by the main window", async () => {
  const { windows, main, opened, open, showMainWindow } = setUp();
  await open(MEETING);
  const show = (target: unknown) => windows.request({ window: opened[0]! }, { action: "show", target });
  const target = { meetingTitle: "Review", text: "Send the figures", owner: "Ben", due: undefined };
  await show(target);
  expect(main.sent.at(-1)?.[1]).toEqual({ type: "show", target });
  expect(showMainWindow).toHaveBeenCalledOnce();
  // Nothing at all, an empty target, a full address as the route and an owner that is not text are
  // each refused.
  for (const bad of [undefined, {}, { route: "https://example.com" }, { text: "a", owner: {} }])
    await expect(show(bad)).rejects.toThrow(denied);
});

test("a window gets its meeting's events, and those never reach the main window", async () => {
  const { windows, opened, open, realtime } = setUp();
  await open(MEETING);
  await open(OTHER);
  const [first, second] = opened as [(typeof opened)[0], (typeof opened)[0]];
  const subscriptionId = crypto.randomUUID();
  await windows.request({ window: first }, { action: "watch", subscriptionId });
  // The first window already holds this subscription id, so a second one can't take it over.
  await expect(windows.request({ window: second }, { action: "watch", subscriptionId })).rejects.toThrow(
    denied,
  );
  // Opening may have sent something already, so only what comes after this point is counted.
  const before = first.sent.length;
  const event = (aggregateId: string, eventType = "MeetingChanged") =>
    ({
      kind: "event",
      subscriptionId,
      event: { eventType, aggregateId },
    }) as unknown as DesktopRealtimeMessage;
  // True means that the message is dealt with, even when no window gets it: the other meeting's
  // event and the one of another type are swallowed, not passed on.
  expect(
    [event(MEETING), event(OTHER), event(MEETING, "WORK_ITEM_CHANGED")].map((each) => windows.deliver(each)),
  ).toEqual([true, true, true]);
  // Of the three events, only the change of its own meeting reaches the window.
  expect(first.sent.length - before).toBe(1);
  // Nobody watched under this id, so false leaves the message to the caller, although it concerns
  // an open meeting.
  expect(windows.deliver({ ...event(MEETING), subscriptionId: "main" })).toBe(false);
  // A window that goes away must not leave its subscription running.
  first.destroy();
  expect(realtime.unsubscribe).toHaveBeenCalledWith(subscriptionId);
});

test("meeting windows go with the account, the workspace and the main page; a hidden one with the next meeting", async () => {
  const { main, opened, open, context, signOut } = setUp();
  const last = () => opened.at(-1)!;
  await open(MEETING);
  last().hide();
  await open(OTHER);
  // The hidden window is destroyed when the next meeting opens. In the test before, where nothing
  // was hidden, both windows stayed usable.
  expect(opened.map(({ destroyed }) => destroyed)).toEqual([true, false]);
  signOut();
  expect(last().destroyed).toBe(true);
  // The context still names "ada" while the session now belongs to "ben", so the request is
  // refused.
  await expect(open(MEETING)).rejects.toThrow(denied);

  const again = setUp();
  await again.open(MEETING);
  // The context's workspace must match the signed-in state, too; here it names one that is not
  // current.
  await expect(again.open(OTHER, context(undefined, { workspaceId: OTHER }))).rejects.toThrow(denied);
  // Once the main page navigates, its meeting windows have nobody to answer them and go as well.
  again.main.page.emit("navigated");
  expect(again.opened[0]?.destroyed).toBe(true);
  // This is the first set-up's main window: the change of account took its meeting windows but not
  // the window itself.
  expect(main.destroyed).toBe(false);
});

test("what would end a recording waits for the main window's answer", async () => {
  const { windows, main, context } = setUp();
  const proceed = vi.fn<() => void>();
  const tell = (payload: object) => windows.request({ window: main }, payload);
  // Without a recording the answer is false and `proceed` is not called, so the caller goes on by
  // itself.
  expect(windows.askBeforeEnding(proceed)).toBe(false);
  await tell({ action: "update", context: context({ active: true, meetingId: MEETING }) });
  expect(windows.askBeforeEnding(proceed)).toBe(true);
  expect(main.sent.at(-1)?.[1]).toEqual({ type: "ending" });
  expect(proceed).not.toHaveBeenCalled();
  // The first release runs the waiting step and uses it up; the second finds nothing left to run.
  await tell({ action: "release" });
  await tell({ action: "release" });
  expect(proceed).toHaveBeenCalledOnce();
});

test("a recording that stops says why where its owner looks: in another application, the system tells", async () => {
  const { windows, main, context, problemChanged } = setUp();
  const { shown, notifications } = fakeNotifications();
  const shell = { ...fakeShell(), notifications, windows: () => [main] };
  const tell = createRecordingNotices({ shell } as unknown as DesktopHost);
  // Joins the two parts under test: what the windows report as a problem goes straight to the
  // notices.
  problemChanged.mockImplementation((problem) => tell(problem, "en-US"));
  const publish = (problem?: string, levels = [0]) =>
    windows.request(
      { window: main },
      { action: "update", context: context({ active: true, meetingId: MEETING, levels, problem }) },
    );
  await publish();
  await publish("microphoneLost");
  // New sound levels with the same problem must not bring a second notice.
  await publish("microphoneLost", [1]);
  expect(shown).toEqual([expect.stringContaining("the recording is paused")]);
  await publish();
  // `shown` holds what is visible now, so it empties when the problem is gone.
  expect(shown).toEqual([]);
  // Whoever signs out ends the recording with the page.
  await publish("microphoneLost");
  // Clearing the windows takes back the notice, though no update said that the problem was over.
  windows.clear();
  expect(shown).toEqual([]);
  // With the main window in focus, the same problem brings no system notice.
  main.focus();
  await publish("microphoneLost");
  expect(shown).toEqual([]);
});
