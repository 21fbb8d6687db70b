import type { InboxMutationResult } from "@corvane/client-sdk/inbox/types.ts";

/** Detail: `workspaceId` and the new `unreadCount`. */
export const NOTIFICATION_READ_EVENT = "corvane:notification-read";
/** Detail: `workspaceSlug`. */
export const NOTIFICATION_ARRIVED_EVENT = "corvane:notification-arrived";

/** Updates the window's unread count with the result of a read, archive or restore. */
export async function announceUnreadCount(workspaceId: string, write: Promise<InboxMutationResult>) {
  const result = await write;
  const detail = { workspaceId, unreadCount: result.unreadCount };
  dispatchEvent(new CustomEvent(NOTIFICATION_READ_EVENT, { detail }));
  return result;
}
