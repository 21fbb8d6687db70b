import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useDocumentTabVisible } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { useBridge, useWorkspace } from "../../data/pageContext.ts";

export const homeConversationKey = (todoId = "") => ["today", "conversation", todoId] as const;

/**
 * The latest entries of the companion's conversation on the home page, or of that about one to-do. While a
 * turn runs, the conversation's own screen reads them.
 */
export function useHomeConversation(todoId?: string) {
  const { digitalCompanion } = useBridge();
  const { id } = useWorkspace();
  return useQuery({
    key: homeConversationKey(todoId),
    enabled: useDocumentTabVisible(),
    invalidateOn: [
      (invalidate) => digitalCompanion.onChanged(({ workspaceId }) => workspaceId === id && invalidate()),
    ],
    load: () => digitalCompanion.conversationPage(id, undefined, undefined, todoId),
  });
}
