import type { RoomKind } from "@corvane/client-sdk/groupChats/records.ts";
import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";

/** Muted rooms count for nothing but their own row. */
export const unreadIn = (view: Pick<GroupChatWorkspaceView, "rooms"> | undefined, kind?: RoomKind): number =>
  (view?.rooms ?? [])
    .filter((room) => (kind === undefined || room.kind === kind) && !room.preference.muted)
    .reduce((sum, { unreadCount }) => sum + unreadCount, 0);
