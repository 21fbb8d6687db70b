/*
 * Shows the messages page from what the address says: its query yields the open room and the
 * search text, and the search text selects the rooms. Searching and changing tabs keep no local
 * state but navigate, and the new address comes back in as `route`.
 */
import { unreadByTab } from "@corvane/product-ui/chats/drawer/recentChats.ts";
import { ProductGroupChatPage } from "@corvane/product-ui/chats/rooms/ProductGroupChatPage.tsx";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";
import { ChatProviders } from "./ChatProviders.tsx";
import { groupChatHref, messagesTabHref, parseGroupChatRoute } from "./routes.ts";
import { useRecentChats } from "./useRecentChats.ts";
import { useRooms } from "./useRooms.ts";

export function GroupChatPage() {
  const route = parseGroupChatRoute(useRoute().query);
  const { navigate } = useNavigation();
  const rooms = useRooms(route.searchQuery);
  const recent = useRecentChats().data;
  // The title is undefined while the rooms load, or when the open room isn't among those the
  // search found.
  useTabTitle(rooms.data?.rooms.find(({ id }) => id === route.roomId)?.title);
  return (
    <ChatProviders>
      <ProductGroupChatPage
        route={route}
        rooms={rooms}
        counts={unreadByTab(recent)}
        onSearch={(searchQuery) => void navigate(groupChatHref({ ...route, searchQuery }))}
        onTabChange={(tab) => void navigate(messagesTabHref(tab))}
      />
    </ChatProviders>
  );
}
