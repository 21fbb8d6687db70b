/*
 * Declares the requests a page can make of the desktop shell, in one group for window controls and
 * one for the rest. Where a request takes an argument, its reader checks the payload. The types
 * given to returns are erased when the code runs, so nothing here checks an answer.
 */
import type { DesktopNotificationOpenRequest } from "../notifications/notificationOpen.ts";
import { readDesktopSystemNotification, type NotificationPermissionStatus } from "../notifications/types.ts";
import { readNumber, refusePayload } from "../ipc/payload.ts";
import type { DesktopWindowState } from "./types.ts";
import { argument, first, flag, request, requestGroup, text, rawPayload } from "../ipc/contract.ts";

const MAXIMUM_UNREAD_COUNT = 100_000;

/**
 * Both ends are allowed: 0 and 100000 pass, -1 and 100001 are refused. NaN fails both comparisons
 * and would be refused too.
 */
function readUnreadCount(payload: unknown, key: string): number {
  const count = readNumber(payload, key);
  return count >= 0 && count <= MAXIMUM_UNREAD_COUNT ? count : refusePayload();
}

export const windowRequests = requestGroup("shell", {
  closeWindow: request(),
  minimizeWindow: request(),
  toggleMaximizeWindow: request(),
  windowState: request().returns<DesktopWindowState>(),
  expandHomeWindow: request(),
});

/**
 * Has the same group name as windowRequests; no request name is in both.
 */
export const shellRequests = requestGroup("shell", {
  openDocumentation: request(),
  reportUnsaved: request(flag("hasUnsaved")),
  /** Answers "window.leave". */
  answerLeave: request(flag("mayLeave")),
  setRouteContext: request(text("route")),
  setUnreadBadge: request(argument("count", readUnreadCount)),
  showNotification: request(first(rawPayload(readDesktopSystemNotification))),
  /** For the bridge alone, which gives pages what it claims. */
  consumeNotificationOpen: request().returns<DesktopNotificationOpenRequest | null>(),
  notificationPermission: request().returns<NotificationPermissionStatus>(),
  requestNotificationPermission: request().returns<NotificationPermissionStatus>(),
  openNotificationSettings: request(),
});
