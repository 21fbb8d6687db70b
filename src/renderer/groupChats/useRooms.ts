import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import { CHATS } from "@corvane/product-ui/chats/rooms/screen.ts";
import type { InvalidationSource } from "@corvane/product-ui/data/invalidation.ts";
import { useQuery, type Query } from "@corvane/product-ui/data/useQuery.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT } from "@corvane/product-ui/profileEvents.ts";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";

/** What changes more than one room in the lists; for the rest see `useRoomChanges`. */
export const ROOM_LIST_EVENTS = ["work_message", "work_message_directory"];

export const ROOMS = [CHATS, "rooms", ""] as const;

/** The caller's rooms with their last messages, shared by the page and the count beside its entry. */
export function useRooms(searchQuery = ""): Query<GroupChatWorkspaceView> {
  const { groupChats } = useWorkspaceBridge();
  const { id } = useWorkspace();
  const locale = useLocale();
  return useQuery({
    key: [CHATS, "rooms", searchQuery],
    load: () =>
      groupChats.load(locale, undefined, undefined, searchQuery || undefined, "DIRECT", false, true),
    invalidateOn: [
      onWorkspaceEvents(id, searchQuery ? [...ROOM_LIST_EVENTS, "group_chat"] : ROOM_LIST_EVENTS),
    ],
    keepPrevious: true,
  });
}

const onProfileUpdated: InvalidationSource = (invalidate) => {
  addEventListener(PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT, invalidate);
  return () => removeEventListener(PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT, invalidate);
};

/** The people and workers of the workspace. */
export function useMessageDirectory(): Query<GroupChatWorkspaceView> {
  const { groupChats } = useWorkspaceBridge();
  const { id } = useWorkspace();
  const locale = useLocale();
  return useQuery({
    key: [CHATS, "directory"],
    // The host keeps what it has read for a while, and this asks because something has changed.
    load: () => groupChats.load(locale, undefined, undefined, undefined, "GROUP", true, false, true),
    invalidateOn: [onWorkspaceEvents(id, ["workspace_member"]), onProfileUpdated],
    staleMs: 60_000,
  });
}
