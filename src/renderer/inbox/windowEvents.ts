import type { InboxMutationResult } from "@corvane/client-sdk/inbox/types.ts";

/** Detail: `workspaceId` and the new `unreadCount`. */
export const NOTIFICATION_READ_EVENT = "corvane:notification-read";
/** Detail: `workspaceSlug`. */
export const NOTIFICATION_ARRIVED_EVENT = "corvane:notification-arrived";

/** Updates the window's unread count with the result of a request that reports it. */
export async function announceUnreadCount<Result extends Pick<InboxMutationResult, "unreadCount">>(
  workspaceId: string,
  request: Promise<Result>,
) {
  const result = await request;
  const detail = { workspaceId, unreadCount: result.unreadCount };
  dispatchEvent(new CustomEvent(NOTIFICATION_READ_EVENT, { detail }));
  return result;
}
