import { CHATS } from "@corvane/product-ui/chats/rooms/screen.ts";
import { unreadIn } from "@corvane/product-ui/chats/rooms/unread.ts";
import { ProductDirectChatPage } from "@corvane/product-ui/chats/workers/ProductDirectChatPage.tsx";
import { WorkersScreenProvider, type WorkersScreen } from "@corvane/product-ui/chats/workers/screen.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useMemo } from "react";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";
import { ChatProviders } from "../groupChats/ChatProviders.tsx";
import { outboxesOf } from "../groupChats/outboxes.ts";
import { messagesTabHref, sequenceValue, trimmedValue } from "../groupChats/routes.ts";
import { useRooms } from "../groupChats/useRooms.ts";

export function DesktopDirectChatPage() {
  const { query } = useRoute();
  const bridge = useBridge();
  const { directChat } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  const { navigate } = useNavigation();
  const rooms = useRooms().data;
  const onChanges = useMemo(() => onWorkspaceEvents(workspaceId, ["conversation"]), [workspaceId]);
  const conversations = useQuery({
    key: [CHATS, "workers"],
    load: () => directChat.load(),
    invalidateOn: [onChanges],
  });
  const conversationId = trimmedValue(query, "conversation");
  useTabTitle(conversations.data?.sessions.find(({ id }) => id === conversationId)?.title);
  const screen = useMemo<WorkersScreen>(
    () => ({
      api: directChat,
      outbox: outboxesOf(bridge, actorId, workspaceId).workers,
      followConversations: onChanges,
      openConversation: (id) => void navigate(id ? `/chat?conversation=${encodeURIComponent(id)}` : "/chat"),
    }),
    [directChat, bridge, actorId, workspaceId, onChanges, navigate],
  );
  return (
    <ChatProviders>
      <WorkersScreenProvider value={screen}>
        <ProductDirectChatPage
          conversations={conversations}
          conversationId={conversationId}
          beforeSequence={sequenceValue(query, "before")}
          counts={{ GROUP: unreadIn(rooms, "GROUP"), DIRECT: unreadIn(rooms, "DIRECT") }}
          onTabChange={(tab) => void navigate(messagesTabHref(tab))}
        />
      </WorkersScreenProvider>
    </ChatProviders>
  );
}
