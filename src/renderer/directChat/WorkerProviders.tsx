import { WorkersScreenProvider, type WorkersScreen } from "@corvane/product-ui/chats/workers/screen.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useMemo, type ReactNode } from "react";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { outboxesOf } from "../groupChats/outboxes.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";

export const workerChatHref = (conversationId?: string): string =>
  conversationId ? `/chat?conversation=${encodeURIComponent(conversationId)}` : "/chat";

interface WorkerProvidersProps extends Pick<WorkersScreen, "openConversation"> {
  readonly children: ReactNode;
}

/** What conversations with workers need, below `ChatProviders`. */
export function WorkerProviders({ openConversation, children }: WorkerProvidersProps) {
  const bridge = useBridge();
  const { directChat } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  const open = useStableCallback(openConversation);
  const screen = useMemo<WorkersScreen>(
    () => ({
      api: directChat,
      outbox: outboxesOf(bridge, actorId, workspaceId).workers,
      followConversations: onWorkspaceEvents(workspaceId, ["conversation"]),
      openConversation: open,
    }),
    [directChat, bridge, actorId, workspaceId, open],
  );
  return <WorkersScreenProvider value={screen}>{children}</WorkersScreenProvider>;
}
