/*
 * Runs watchCompanion against a hand-made bridge and checks which messages and brief editions
 * reach the system. The tests drive it as the application does, by dispatching window events, and
 * then wait for the mocked bridge calls. Each one aborts its controller, which removes the window
 * listeners that would otherwise answer the events of the next test. The last test replaces the
 * clock, as its subject is the wait for the end of the quiet hours.
 */
import { todaySignalEvent } from "@corvane/client-sdk/todayHome/signals.ts";
import { createTranslator } from "@corvane/localization";
import { expect, onTestFinished, test, vi } from "vitest";
import { BRIEF_READY_EVENT } from "../../todayHome/brief/readyEvent.ts";
import { watchCompanion } from "./companion.ts";
import { showNotice } from "./context.ts";

const message = (id: string, createdAt: string, read = false) => ({
  id,
  category: "moment",
  title: "New",
  body: "Report is done.",
  read,
  createdAt,
});

test("the companion's new messages are handed over once, in their order; older and read ones aren't, nor those of a task that is being read or was just told of", async () => {
  const taskId = "00000000-0000-4000-8000-000000000002";
  // With the mocked focus below, this element makes the task count as being read in workspace "w".
  document.body.innerHTML = `<p data-notification-work-item="${taskId}" data-notification-workspace="w"></p>`;
  const focus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  onTestFinished(() => (document.body.replaceChildren(), focus.mockRestore()));
  // Only "new" qualifies: "old" lies before startedAt, 2027-01-01, and "read" has its flag set.
  const items = [
    message("new", "2027-01-03"),
    message("old", "2026-12-31"),
    message("read", "2027-01-03", true),
  ];
  const deliver = vi.fn<(...values: unknown[]) => Promise<void>>(async () => undefined);
  const listTodayCompanionMessages = vi.fn<() => Promise<object>>(async () => ({ items }));
  const controller = new AbortController();
  const context = {
    bridge: {
      inbox: { getPreferences: async () => ({}) },
      shell: {
        notificationPermission: async () => ({ state: "granted" }),
        showNotification: async () => undefined,
      },
      productSettings: {
        getPersonalPreferences: async () => ({ nativeNotifications: true }),
        listTodayCompanionMessages,
        deliverTodayMomentNotification: deliver,
      },
    },
    workspaceId: "w",
    startedAt: Date.parse("2027-01-01"),
    signal: controller.signal,
    current: () => ({ t: createTranslator("en-US"), workspaceSlug: "acme" }),
  } as never;
  watchCompanion(context);
  const announce = () => dispatchEvent(new Event(todaySignalEvent("messages")));
  announce();
  await vi.waitFor(() => expect(deliver).toHaveBeenCalledOnce());
  // The subject has the form that isKnown takes the id from. Unread and dated after the start,
  // these messages are held back by that check alone.
  const ofTask = (id: string) => ({
    ...message(id, "2027-01-04"),
    sourceRef: { subject: `WORK_ITEM:${id}` },
  });
  const notice = {
    notificationId: "n",
    kind: "EXECUTION",
    categoryLabel: "Tasks",
    title: "Done",
    body: "",
  } as const;
  // Goes through the real showNotice, which remembers the id "told" for five minutes in a map of
  // its module, the same one that watchCompanion asks.
  await showNotice(context, { ...notice, target: { type: "WORK_ITEM", id: "told" } });
  // The list has the newest first, and watchCompanion walks it backwards, so "newer" is delivered
  // before "newest". "new" is still in the list but was announced in the first round.
  items.unshift(
    message("newest", "2027-01-05"),
    ofTask("told"),
    ofTask(taskId),
    message("newer", "2027-01-04"),
  );
  announce();
  // One delivery from the first round and two from the second.
  await vi.waitFor(() => expect(deliver).toHaveBeenCalledTimes(3));
  expect(deliver.mock.calls.map(([, id]) => id)).toEqual(["new", "newer", "newest"]);
  controller.abort();
  announce();
  // One listing for each of the two earlier signals. The third finds no listener, because the
  // abort has removed it.
  expect(listTodayCompanionMessages).toHaveBeenCalledTimes(2);
});

test("an edition that is ready is announced by the desktop that has claimed it", async () => {
  const id = "00000000-0000-4000-8000-000000000001";
  const claim = {
    id,
    leaseToken: "l",
    leaseUntil: new Date(Date.now() + 60_000).toISOString(),
    kind: "morning",
  };
  const showNotification = vi.fn<(notice: object) => Promise<void>>(async () => undefined);
  const todayBriefEdition = vi.fn<(...values: unknown[]) => Promise<unknown>>(async () => claim);
  const controller = new AbortController();
  // There is no startedAt here: only the filter for messages reads it, and this test sends no
  // signal for them.
  watchCompanion({
    bridge: {
      inbox: { getPreferences: async () => ({}) },
      shell: { notificationPermission: async () => ({ state: "granted" }), showNotification },
      productSettings: {
        getPersonalPreferences: async () => ({ nativeNotifications: true }),
        getTodayCompanionPolicy: async () => ({ timeZone: "UTC", quietEnd: "08:00" }),
        todayBriefEdition,
      },
    },
    workspaceId: "w",
    signal: controller.signal,
    current: () => ({ t: createTranslator("en-US"), workspaceSlug: "acme" }),
  } as never);
  const detail = { headline: "Norden waits for you", isShown: () => false };
  dispatchEvent(new CustomEvent(BRIEF_READY_EVENT, { detail }));
  // The mock answers every call with the same claim. By the second call the notice must have been
  // shown.
  await vi.waitFor(() => expect(todayBriefEdition).toHaveBeenCalledTimes(2));
  expect(showNotification).toHaveBeenCalledWith(
    expect.objectContaining({ title: "Morning brief: ready to read", body: "Norden waits for you" }),
  );
  // Besides the listeners, this clears the minute timer that is set if the test happens to run
  // within six hours before 08:00 UTC.
  controller.abort();
});

// The quiet hours end at 08:00. From 07:00 that is one hour away, within the six that an edition
// is waited for; from 18:00 the evening before it is fourteen, so no timer starts. The second row
// does start one, but isShown stops the announcement at its end.
test.each([
  ["announced afterwards", "2026-05-04T07:00:00Z", false, 1],
  ["not announced once it was read", "2026-05-04T07:00:00Z", true, 0],
  ["not waited for since the evening before", "2026-05-03T18:00:00Z", false, 0],
])("an edition that is ready in the quiet hours is %s", async (_, readyAt, isRead, notices) => {
  vi.useFakeTimers({ now: Date.parse(readyAt) });
  const controller = new AbortController();
  onTestFinished(() => (controller.abort(), void vi.useRealTimers()));
  const showNotification = vi.fn<(notice: object) => Promise<void>>(async () => undefined);
  // Reads the faked clock, so the answer changes as the test advances the time.
  const isQuiet = () => Date.now() < Date.parse("2026-05-04T08:00:00Z");
  const claim = () => ({ id: "n", leaseToken: "l", leaseUntil: "2026-05-05T00:00:00Z", kind: "morning" });
  watchCompanion({
    bridge: {
      inbox: { getPreferences: async () => ({}) },
      shell: { notificationPermission: async () => ({ state: "granted" }), showNotification },
      productSettings: {
        getPersonalPreferences: async () => ({ nativeNotifications: true }),
        getTodayCompanionPolicy: async () => ({ timeZone: "UTC", quietEnd: "08:00" }),
        // In the quiet hours the answer holds no claim, so the attempt made right after the event
        // shows nothing.
        todayBriefEdition: async () => (isQuiet() ? {} : claim()),
      },
    },
    workspaceId: "w",
    signal: controller.signal,
    current: () => ({ t: createTranslator("en-US"), workspaceSlug: "acme" }),
  } as never);
  const detail = { headline: "Norden waits for you", isShown: () => isRead };
  dispatchEvent(new CustomEvent(BRIEF_READY_EVENT, { detail }));
  // Moves on to 07:59, which is 59 minutes for the first two rows and almost fourteen hours for
  // the third.
  await vi.advanceTimersByTimeAsync(Date.parse("2026-05-04T07:59:00Z") - Date.now());
  expect(showNotification).not.toHaveBeenCalled();
  // On to 08:09. The timer ticks each minute and clears itself at the first tick from 08:00 on, so
  // the remaining ticks add no second notice.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(showNotification).toHaveBeenCalledTimes(notices);
});
