/*
 * Declares two groups of requests, one for the window and one for the rest of the shell, with a
 * bounded reader for the unread count.
 */
import type { DesktopNotificationOpenRequest } from "../notificationOpen.ts";
import { readDesktopSystemNotification, type NotificationPermissionStatus } from "../notifications.ts";
import { readNumber, refusePayload } from "../payload.ts";
import type { DesktopWindowState } from "../shell.ts";
import { argument, first, request, requestGroup, text, whole } from "./contract.ts";

const MAXIMUM_UNREAD_COUNT = 100_000;

/**
 * Both bounds are included: 0 and 100000 pass, -1 and 100001 are refused. A count above the
 * maximum is not clamped, so the caller has to cap it first.
 */
function readUnreadCount(payload: unknown, key: string): number {
  const count = readNumber(payload, key);
  return count >= 0 && count <= MAXIMUM_UNREAD_COUNT ? count : refusePayload();
}

/**
 * Has the same channel prefix as `shellRequests`: `closeWindow` travels on `shell:close-window`.
 * An action used in both groups would give two requests one channel.
 */
export const windowRequests = requestGroup("shell", {
  closeWindow: request(),
  minimizeWindow: request(),
  toggleMaximizeWindow: request(),
  windowState: request().gives<DesktopWindowState>(),
  expandHomeWindow: request(),
});

export const shellRequests = requestGroup("shell", {
  openDocumentation: request(),
  setRouteContext: request(text("route")),
  setUnreadBadge: request(argument("count", readUnreadCount)),
  showNotification: request(first(whole(readDesktopSystemNotification))),
  /** For the bridge alone, which gives pages what it claims. */
  consumeNotificationOpen: request().gives<DesktopNotificationOpenRequest | null>(),
  notificationPermission: request().gives<NotificationPermissionStatus>(),
  requestNotificationPermission: request().gives<NotificationPermissionStatus>(),
  openNotificationSettings: request(),
});
