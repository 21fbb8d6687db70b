/*
 * Supplies the room list and the message directory with data. The room list draws on two queries:
 * the recent chats, which are read anyway, and a search that runs only while there is search text.
 * Both are brought into one shape, so that the list need not know which it shows. The directory is
 * a query of its own, reloaded when members or avatars change.
 */
import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import type { FoundRooms } from "@corvane/product-ui/chats/rooms/RoomList.tsx";
import { CHAT_LISTS, CHATS } from "@corvane/product-ui/chats/rooms/screen.ts";
import type { InvalidationSource } from "@corvane/product-ui/data/invalidation.ts";
import { useQuery, type AsyncState, type Query } from "@corvane/product-ui/data/useQuery.ts";
import { untilIdle } from "@corvane/product-ui/data/whenIdle.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT } from "@corvane/product-ui/profileEvents.ts";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { ROOM_LIST_EVENTS, useRecentChats } from "./useRecentChats.ts";

/** The caller's rooms, which the window has read already, or those that a search finds. */
export function useRooms(searchQuery: string): AsyncState<FoundRooms> {
  const { groupChats } = useWorkspaceBridge();
  const { id } = useWorkspace();
  const locale = useLocale();
  // Called without keepsCurrent, so this use adds no reload on events and no polling.
  const recent = useRecentChats();
  const found = useQuery<FoundRooms>({
    key: [...CHAT_LISTS, "rooms", searchQuery],
    enabled: searchQuery !== "",
    load: () => groupChats.load(locale, undefined, undefined, searchQuery, "DIRECT", false, true),
    invalidateOn: [onWorkspaceEvents(id, [...ROOM_LIST_EVENTS, "group_chat"])],
    keepPrevious: true,
  });
  // Until a search has its first answer, the caller's own rooms stay in place, and they return
  // once the text is cleared.
  if (searchQuery !== "" && !found.isPending) return found;
  return { ...recent, data: recent.data && { rooms: recent.data.groupRooms, foundMessages: [] } };
}

/**
 * Adding and removing must get the same function, or the listener would stay on the window after
 * the query is gone.
 */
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
    async load() {
      // Waits for an idle moment, so that this read does not compete with more urgent work.
      await untilIdle();
      // The host keeps what it has read for a while, and this asks because something has changed.
      return groupChats.load(locale, undefined, undefined, undefined, "GROUP", true, false, true);
    },
    invalidateOn: [onWorkspaceEvents(id, ["workspace_member"]), onProfileUpdated],
    staleMs: 60_000,
  });
}
