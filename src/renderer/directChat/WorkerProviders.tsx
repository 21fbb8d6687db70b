/*
 * Builds the one object through which the worker chat screens below reach the desktop: the chat
 * API, the outbox, and the ways to follow conversations and answers. The object comes from the
 * bridge, account and workspace, and is rebuilt only when one of these changes. A followed answer
 * gets its own workspace subscription, whose events are narrowed to one attempt here and handed on
 * as messages, steps or gaps.
 */
import { executionMessagesFromRealtimePayload } from "@corvane/client-sdk/executions/messageReaders.ts";
import { payloadString } from "@corvane/client-sdk/realtime/events.ts";
import {
  WorkersScreenProvider,
  type AnswerListener,
  type WorkersScreen,
} from "@corvane/product-ui/chats/workers/screen.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useMemo, type ReactNode } from "react";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { outboxesOf } from "../groupChats/outboxes.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import {
  isExecutionMessageEvent,
  onRealtimeRecovered,
  subscribeDesktopWorkspace,
} from "../realtime/subscriptions.ts";

export const workerChatHref = (conversationId?: string): string =>
  conversationId ? `/chat?conversation=${encodeURIComponent(conversationId)}` : "/chat";

/**
 * Hands back what the subscription returns, so whoever follows an answer also has to end it.
 */
function followAnswer(workspaceId: string, attemptId: string, listener: AnswerListener): () => void {
  const { onMessages, onStep, onGap } = listener;
  return subscribeDesktopWorkspace({
    workspaceId,
    onEvent(event) {
      if (event.aggregateId !== attemptId) return;
      const content = payloadString(event, "progressSummary");
      if (content !== undefined) onStep({ sequence: Number(event.payload?.["logVersion"]), content });
      // One event can pass several of these checks. A changed log that carries a progress summary
      // reports the step first and then a gap.
      if (event.eventType === "EXECUTION_LOG_CHANGED") onGap();
      if (!isExecutionMessageEvent(event, attemptId)) return;
      try {
        onMessages(executionMessagesFromRealtimePayload(event.payload));
      } catch {
        // A payload that can't be read counts as a gap, so the listener learns that something is
        // missing instead of silently losing text.
        onGap();
      }
    },
    onGap,
    onState: onRealtimeRecovered(onGap),
  });
}

interface WorkerProvidersProps extends Pick<WorkersScreen, "openConversation"> {
  readonly children: ReactNode;
}

/** What conversations with workers need, below `ChatProviders`. */
export function WorkerProviders({ openConversation, children }: WorkerProvidersProps) {
  const bridge = useBridge();
  const { directChat } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  // The parent may pass a new function with each render. The stable one keeps that from rebuilding
  // the screen below.
  const open = useStableCallback(openConversation);
  const screen = useMemo<WorkersScreen>(
    () => ({
      api: directChat,
      outbox: outboxesOf(bridge, actorId, workspaceId).workers,
      followConversations: onWorkspaceEvents(workspaceId, ["conversation"]),
      followAnswer: (attemptId, listener) => followAnswer(workspaceId, attemptId, listener),
      openConversation: open,
    }),
    [directChat, bridge, actorId, workspaceId, open],
  );
  return <WorkersScreenProvider value={screen}>{children}</WorkersScreenProvider>;
}
