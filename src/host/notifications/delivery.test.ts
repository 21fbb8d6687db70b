/*
 * Drives the to-do delivery through a faked shell and checks the text of Windows toasts in both
 * directions. `deliver` wires a `UnifiedTodoNotificationDelivery` to recording ports, so a test
 * can emit events on a shown notification or replay an activation from Windows, then look at what
 * was opened. The sample to-do also goes through the toast writer to get launch arguments, which
 * the parser must accept as written and refuse when altered.
 */
import { expect, test, vi } from "vitest";
import type { NotificationEvents, ShellNotification } from "../../../platform/desktop-shell/index.ts";
import type { DesktopSystemNotification } from "../../shared/notifications/types.ts";
import { events } from "../testing/fakeShell.ts";
import { UnifiedTodoNotificationDelivery } from "./delivery.ts";
import { parseWindowsNotificationActivation, windowsNotificationToastXml } from "./windowsToast.ts";

/**
 * `uuid(1)` ends in `000000000001`; padding to twelve digits keeps the form valid.
 */
const uuid = (index: number) => `3f2504e0-4f89-41d3-9a0c-${String(index).padStart(12, "0")}`;

/**
 * The label and title together hold all five characters that the XML escaping replaces. Target ids
 * are offset by 1000, so a mix-up with the notification's own id would show.
 */
const todo = (index: number): DesktopSystemNotification => ({
  workspaceSlug: "acme",
  notificationId: uuid(index),
  kind: "INTEGRATION",
  categoryLabel: "待办 <1>",
  title: `"Plan" & 'do'`,
  body: "",
  target: { type: "EXTERNAL_TODO", id: uuid(1000 + index) },
});

const requestOf = ({ workspaceSlug, target }: DesktopSystemNotification) => ({ workspaceSlug, target });

/** The launch arguments as Windows gives them back. */
function argumentsOf(notification: DesktopSystemNotification): string {
  const launch = / launch="([^"]*)"/.exec(windowsNotificationToastXml(notification))?.[1] ?? "";
  // Undoing `&amp;` is enough: `URLSearchParams` has percent-encoded quotes and angle brackets
  // before the XML escaping.
  return launch.replaceAll("&amp;", "&");
}

function deliver(platform: NodeJS.Platform) {
  const shown = new Map<string, ReturnType<typeof events<NotificationEvents>>>();
  const opened = vi.fn();
  const failed = vi.fn();
  let activate: (details: { type: string; arguments: string }) => void = () => undefined;
  const delivery = new UnifiedTodoNotificationDelivery({
    platform,
    // Called just on win32, where it keeps the listener that `activate` below then triggers;
    // elsewhere `activate` does nothing.
    handleActivation: (listener) => (activate = listener),
    create(notification) {
      const made = { ...events<NotificationEvents>(), show: () => undefined, close: () => undefined };
      shown.set(notification.notificationId, made);
      return made satisfies ShellNotification;
    },
    open: opened,
    failed,
  });
  return {
    delivery,
    shown,
    opened,
    failed,
    activate: (text: string) => activate({ type: "click", arguments: text }),
  };
}

test("a to-do opens once, and its request waits for the page that takes it", () => {
  const { delivery, shown, opened } = deliver("linux");
  expect(delivery.show(todo(1))).toBe(true);
  expect(delivery.show(todo(2))).toBe(true);
  shown.get(uuid(1))?.emit("click");
  shown.get(uuid(2))?.emit("click");
  shown.get(uuid(1))?.emit("click");
  // The third click repeats the first to-do and is ignored. One request is kept at a time, so the
  // click on the second to-do replaced the first, and taking again finds null.
  expect(opened.mock.calls).toEqual([[requestOf(todo(1))], [requestOf(todo(2))]]);
  expect([delivery.consumeOpenRequest(), delivery.consumeOpenRequest()]).toEqual([requestOf(todo(2)), null]);
});

test("everything else is left to plain notifications", () => {
  const { delivery, shown } = deliver("linux");
  expect(delivery.show({ ...todo(1), target: { type: "WORK_ITEM", id: uuid(1) } })).toBe(false);
  expect(delivery.show({ ...todo(1), kind: "MENTION" })).toBe(false);
  expect(shown.size).toBe(0);
});

test("on Windows a click in the notification centre opens what its toast says", () => {
  const { activate, delivery, opened, shown } = deliver("win32");
  delivery.show(todo(1));
  activate(argumentsOf(todo(1)));
  // The toast's activation came first and marked this id as used, so the banner's own click adds
  // no second opening.
  shown.get(uuid(1))?.emit("click");
  expect(opened.mock.calls).toEqual([[requestOf(todo(1))]]);
});

test("a toast says everything in one escaped line", () => {
  const launch = `type=click&amp;source=unified-todo&amp;tag=${uuid(1)}&amp;workspaceSlug=acme&amp;targetType=EXTERNAL_TODO&amp;targetId=${uuid(1001)}`;
  expect(windowsNotificationToastXml(todo(1))).toBe(
    `<toast activationType="foreground" launch="${launch}">` +
      `<header id="corvane-integration" title="待办 &lt;1&gt;" arguments="${launch}"/>` +
      `<visual><binding template="ToastGeneric"><text>&quot;Plan&quot; &amp; &apos;do&apos;</text><text></text></binding></visual>` +
      "</toast>",
  );
});

/**
 * Each row changes one thing in a click that would otherwise open its target; the length row goes
 * one character past the limit of 1024.
 */
const launch = argumentsOf(todo(1));
test.each([
  ["another activation", { type: "reply", arguments: launch }],
  ["more arguments", { type: "click", arguments: `${launch}&extra=1` }],
  ["a repeated argument", { type: "click", arguments: `${launch}&tag=${uuid(1)}` }],
  ["another source", { type: "click", arguments: launch.replace("unified-todo", "knowledge-collaboration") }],
  ["a target without an id", { type: "click", arguments: launch.replace(uuid(1001), "1") }],
  ["endless arguments", { type: "click", arguments: launch.padEnd(1025, " ") }],
])("a click with %s opens nothing", (_case, details) => {
  expect(parseWindowsNotificationActivation(details)).toBeUndefined();
});
