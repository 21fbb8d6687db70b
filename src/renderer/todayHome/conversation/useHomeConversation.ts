import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useDocumentTabVisible } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { ACTIVE_COMPANION_STATES } from "@corvane/product-ui/digitalCompanion/CompanionConversationHistory.tsx";
import { readThroughCache } from "@corvane/product-ui/todayHome/companion/conversationCache.ts";
import { useCallback } from "react";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";

export const homeConversationKey = (todoId = "") => ["today", "conversation", todoId] as const;

/** Reads the latest entries, of a given session when it is known. */
export function useReadConversation(todoId?: string) {
  const { digitalCompanion } = useBridge();
  const { actorId } = useAccount();
  const { id, tenantId } = useWorkspace();
  const scope = [tenantId, id, actorId, todoId ?? ""].join(":");
  return useCallback(
    (sessionId?: string) =>
      readThroughCache(
        scope,
        () => digitalCompanion.conversationPage(id, undefined, sessionId, todoId),
        // A running turn changes all the time, and is read again at its end.
        ({ state = "" }) => !ACTIVE_COMPANION_STATES.includes(state),
      ),
    [digitalCompanion, id, scope, todoId],
  );
}

/**
 * The latest entries of the companion's conversation on the home page, or of that about one to-do. While a
 * turn runs, the conversation's own screen reads them.
 */
export function useHomeConversation(todoId?: string) {
  const { digitalCompanion } = useBridge();
  const { id } = useWorkspace();
  const readConversation = useReadConversation(todoId);
  return useQuery({
    key: homeConversationKey(todoId),
    enabled: useDocumentTabVisible(),
    invalidateOn: [
      (invalidate) => digitalCompanion.onChanged(({ workspaceId }) => workspaceId === id && invalidate()),
    ],
    load: () => readConversation(),
  });
}
