/*
 * Runs the account sync against a test host whose handlers answer the desktop calls. `follow`
 * restores a signed-in frame, exchanges the handlers, starts the sync under fake timers and lets
 * its first reads finish. A test then changes what the host answers, wakes the sync by a window
 * event, a pushed realtime message or `refreshWorkspaces`, and reads the outcome from the frame's
 * state.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { DESKTOP_REALTIME_MESSAGE_CHANNEL } from "../../shared/ipc/channels.ts";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { refreshWorkspaces, startAccountSync } from "./accountSync.ts";
import { DesktopFrame } from "./desktopFrame.ts";

const ann = testSignedInState(["design"]);
const { actorId, currentWorkspaceId: workspaceId } = ann;
/**
 * `id` and `workspaceId` have to be those the sync was started with, or the loaded preferences
 * would be dropped. The `syncKey` stays "1", so once these are fully applied, loading them again
 * changes nothing.
 */
const korean = {
  id: actorId,
  workspaceId,
  displayName: "Anna",
  locale: "ko-KR",
  appearance: "dark",
  syncKey: "1",
};

/**
 * `preferences` receives the frame so that a load can change it halfway. Both handlers must be in
 * place before `startAccountSync`, which reads identity and preferences at once.
 */
async function follow(status: unknown, preferences: (frame: DesktopFrame) => unknown) {
  const host = createTestHost({
    "identity:restore": () => ann,
    "shell:window-state": () => ({ maximized: false }),
  });
  const frame = new DesktopFrame(host.desktop);
  await vi.waitFor(() => expect(frame.state().auth).toBeDefined());
  host.handlers["identity:status"] = () => status;
  host.handlers["identity:load-account-preferences"] = () => preferences(frame);
  vi.useFakeTimers();
  const stop = startAccountSync(frame, actorId, workspaceId);
  onTestFinished(() => {
    stop();
    frame.dispose();
    vi.useRealTimers();
  });
  // Advancing by zero lets pending promises settle without moving the clock on to a later poll.
  await vi.advanceTimersByTimeAsync(0);
  return { frame, host };
}

test("a local change wins over a load in flight; the next wake brings the other desktop's preferences", async () => {
  const load = vi.fn<(frame: DesktopFrame) => unknown>(() => korean);
  // The locale changes while the load is running, which raises the preference revision, so the
  // loaded "ko-KR" is dropped. Its key isn't recorded either, and therefore the next wake can
  // apply the same answer.
  load.mockImplementationOnce((frame) => (frame.updateLocale("ja-JP"), korean));
  const { frame } = await follow(ann, load);
  expect(frame.state().locale).toBe("ja-JP");
  dispatchEvent(new Event("online"));
  await vi.advanceTimersByTimeAsync(0);
  expect(frame.state()).toMatchObject({ locale: "ko-KR", appearance: "dark", auth: { displayName: "Anna" } });
});

test("the companion takes the new preferences too; when it couldn't, they are applied once more", async () => {
  const load = vi.fn<() => unknown>(() => korean).mockRejectedValueOnce(new Error("OFFLINE"));
  const { frame, host } = await follow(ann, load);
  const synchronize = vi.fn<() => unknown>(() => ({})).mockRejectedValueOnce(new Error("OFFLINE"));
  host.handlers["digitalCompanion:synchronize-personal-preferences"] = synchronize;
  // The load during `follow` failed, so nothing is applied yet. Round one applies "ko-KR", but the
  // companion fails and the key isn't kept; round two applies it again and keeps "1"; round three
  // finds the same key and leaves the local "ja-JP".
  for (const locale of ["ko-KR", "ko-KR", "ja-JP"]) {
    frame.updateLocale("ja-JP");
    dispatchEvent(new Event("online"));
    await vi.advanceTimersByTimeAsync(0);
    expect(frame.state().locale).toBe(locale);
  }
  expect(synchronize).toHaveBeenCalledTimes(2);
});

// "Stale" must not reach the frame: from a status of the same account and workspace only the
// workspace fields are taken. Preferences fail to load here, so they can't hide a wrong name.
test.each([
  [
    "takes a new workspace",
    { ...testSignedInState(["design", "sales"]), displayName: "Stale" },
    testSignedInState(["design", "sales"]),
  ],
  ["signs out", { authenticated: false }, { authenticated: false }],
  ["never switches accounts", { ...ann, actorId: "bob", selectionVersion: 9 }, ann],
])("the identity poll %s", async (_name, status, expected) => {
  const { frame } = await follow(status, () => Promise.reject(new Error("OFFLINE")));
  expect(frame.state().auth).toEqual(expected);
});

test.each([
  ["REALTIME_ACCESS_DENIED", undefined],
  ["REALTIME_TIMEOUT", workspaceId],
])(
  "after %s the current workspace is %s, without waiting for the poll",
  async (reason, currentWorkspaceId) => {
    const { frame, host } = await follow(ann, () => Promise.reject(new Error("OFFLINE")));
    // Replaced after the first reads are over, so the frame can lose its workspace only if the
    // pushed message causes another read. A timeout causes none, and `ann` stays.
    host.handlers["identity:status"] = () => testSignedInState([]);
    host.push(DESKTOP_REALTIME_MESSAGE_CHANNEL, {
      kind: "state",
      workspaceId: crypto.randomUUID(),
      subscriptionId: crypto.randomUUID(),
      state: { kind: "reconnecting", transport: "websocket", attempt: 1, reason },
    });
    await vi.advanceTimersByTimeAsync(0);
    expect(frame.state().auth).toEqual(currentWorkspaceId ? ann : testSignedInState([]));
    expect(frame.state().lostWorkspace).toBe(currentWorkspaceId ? undefined : "design");
  },
);

test("whoever opens the list of workspaces sees one that was gained a moment ago", async () => {
  let known = ann;
  const { frame, host } = await follow(ann, () => Promise.reject(new Error("OFFLINE")));
  host.handlers["identity:status"] = () => known;
  // The new workspace becomes known only by expiring the status, so the test fails if the status
  // is read before that.
  host.handlers["identity:expire-status"] = () => void (known = testSignedInState(["design", "sales"]));
  refreshWorkspaces();
  await vi.advanceTimersByTimeAsync(0);
  expect(frame.state().auth).toEqual(testSignedInState(["design", "sales"]));
});
