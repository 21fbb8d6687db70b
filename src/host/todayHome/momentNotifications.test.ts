/*
 * Tests the moment notifications against a fake shell and window, with fake timers. setUp builds a
 * signed-in host and records the notifications it creates, so that a test can emit the system's
 * events itself and then look at what show resolves to, whether the notice was closed and what the
 * window was sent.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { NotificationEvents } from "../../../platform/desktop-shell/index.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { events, fakeShell, fakeWindow } from "../testing/fakeShell.ts";
import { createMomentNotifications } from "./momentNotifications.ts";

const WORKSPACE = { id: "w1", slug: "team" };
const CLAIM_MS = 3000;

function setUp({ permission = "granted" } = {}) {
  vi.useFakeTimers();
  // Registered right after the switch, so real timers come back even when the test fails.
  onTestFinished(() => void vi.useRealTimers());
  const shown: (ReturnType<typeof events<NotificationEvents>> & { title: string; isClosed: boolean })[] = [];
  const shell = Object.assign(fakeShell(), {
    notifications: {
      supported: true,
      create({ title }: { title: string }) {
        const notification = { ...events<NotificationEvents>(), title, isClosed: false };
        shown.push(notification);
        // The caller gets a copy that shares the event functions; close marks the object in shown,
        // which is the one the tests look at.
        const close = () => void (notification.isClosed = true);
        return { ...notification, show: () => undefined, close };
      },
    },
  });
  const host = new DesktopHost({
    shell,
    identity: { applicationId: "corvane" },
    environment: {},
    platform: "linux",
  } as never);
  const mainWindow = fakeWindow();
  Object.assign(mainWindow.page, { evaluate: async () => permission });
  host.mainWindow = mainWindow;
  const state = {
    authenticated: true,
    actorId: "a1",
    locale: "en-US",
    currentWorkspaceId: "w1",
    workspaces: [WORKSPACE],
  };
  host.provide(desktopAuth, { service: { status: async () => state } } as never);
  const user = { isCurrent: true };
  const show = (workspaceSlug = "team") =>
    createMomentNotifications(host).show({
      workspaceSlug,
      messageId: "m1",
      postId: "p1",
      claimUntil: Date.now() + CLAIM_MS,
      // Read at the time of the call, so a test can change user.isCurrent while a notice is up.
      isCurrent: async () => user.isCurrent,
    });
  /** The notification, once the system has been asked for it. */
  const created = async () => {
    // Advancing by 0 ms lets the promises before create settle without using up any of the claim's
    // time.
    await vi.advanceTimersByTimeAsync(0);
    return shown[0] as (typeof shown)[number];
  };
  return { mainWindow, show, created, shown, user };
}

test("a notice that the system shows in time counts, and leads its user to the moment", async () => {
  const { mainWindow, show, created, user } = setUp();
  const result = show();
  const notice = await created();
  expect(notice.title).toBe("New moment from your companion");
  notice.emit("show");
  expect(await result).toBe(true);
  notice.emit("click");
  await vi.advanceTimersByTimeAsync(0);
  const target = { type: "TODAY_MOMENT", id: "p1", actorId: "a1", workspaceId: "w1" };
  expect(mainWindow.sent).toMatchObject([["shell:notification-open", { workspaceSlug: "team", target }]]);
  // The user is checked anew at each click: the second one, after the change, sends nothing, so
  // the count stays at 1.
  user.isCurrent = false;
  notice.emit("click");
  await vi.advanceTimersByTimeAsync(0);
  expect(mainWindow.sent).toHaveLength(1);
});

test("what comes too late, fails or is for somebody else doesn't count", async () => {
  const late = setUp();
  const result = late.show();
  const notice = await late.created();
  // No show event came within the 3000 ms, so the timer closes the notice and the result is false.
  await vi.advanceTimersByTimeAsync(CLAIM_MS);
  expect(await result).toBe(false);
  expect(notice.isClosed).toBe(true);

  const gone = setUp();
  const withdrawn = gone.show();
  (await gone.created()).emit("failed");
  expect(await withdrawn).toBe(false);

  const other = setUp();
  expect(await other.show("other")).toBe(false);
  other.user.isCurrent = false;
  expect(await other.show()).toBe(false);
  expect(await setUp({ permission: "denied" }).show()).toBe(false);
  // The wrong workspace and the changed user are both refused before a notification is created, so
  // the system was never asked.
  expect(other.shown).toEqual([]);
});
