/*
 * Connects the shared page for chats with workers to this desktop's route and bridge. The route
 * decides which conversation is open and which `before` position applies: choosing a conversation
 * or a tab only navigates, and the changed query then comes back as props. The list of
 * conversations is loaded separately and refreshed by the workspace's conversation events.
 */
import { unreadByTab } from "@corvane/product-ui/chats/drawer/recentChats.ts";
import { CHATS } from "@corvane/product-ui/chats/rooms/screen.ts";
import { ProductDirectChatPage } from "@corvane/product-ui/chats/workers/ProductDirectChatPage.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { ChatProviders } from "../groupChats/ChatProviders.tsx";
import { messagesTabHref, sequenceValue, trimmedValue } from "../groupChats/routes.ts";
import { useRecentChats } from "../groupChats/useRecentChats.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";
import { workerChatHref, WorkerProviders } from "./WorkerProviders.tsx";

export function DesktopDirectChatPage() {
  const { query } = useRoute();
  const { directChat } = useWorkspaceBridge();
  const { id: workspaceId } = useWorkspace();
  const { navigate } = useNavigation();
  const recent = useRecentChats().data;
  const conversations = useQuery({
    key: [CHATS, "workers"],
    load: () => directChat.load(),
    invalidateOn: [onWorkspaceEvents(workspaceId, ["conversation"])],
  });
  const conversationId = trimmedValue(query, "conversation");
  // The title is looked up in the loaded list, so there is none while the list is loading, when
  // the route names no conversation, or when its id isn't in the list.
  useTabTitle(conversations.data?.sessions.find(({ id }) => id === conversationId)?.title);
  return (
    <ChatProviders>
      <WorkerProviders openConversation={(id) => void navigate(workerChatHref(id))}>
        <ProductDirectChatPage
          conversations={conversations}
          conversationId={conversationId}
          beforeSequence={sequenceValue(query, "before")}
          counts={unreadByTab(recent)}
          onTabChange={(tab) => void navigate(messagesTabHref(tab))}
        />
      </WorkerProviders>
    </ChatProviders>
  );
}
