/*
 * Binds the bridge's to-do calls to one source object, memoized so that it keeps its identity
 * until the account, workspace, language, bridge settings or marksRead change. Its key joins
 * tenant, workspace and actor, so the same person has another key in another workspace.
 */
import type { ExternalTodoSource } from "@corvane/product-ui/externalTodos/source.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useMemo } from "react";
import { useAccount, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";

/** What the drawer needs, for the page and the home alike. */
export function useTodoSource({ marksRead }: { readonly marksRead: boolean }): ExternalTodoSource {
  const locale = useLocale();
  const { actorId } = useAccount();
  const { id, tenantId } = useWorkspace();
  const { productSettings } = useWorkspaceBridge();
  return useMemo(
    () => ({
      key: [tenantId, id, actorId].join(":"),
      loadTodo: productSettings.getExternalTodo,
      // Without marksRead the call carries the id alone.
      loadDetail: (todoId: string) =>
        marksRead
          ? productSettings.getExternalTodoWorkflowDetail(todoId, false, true)
          : productSettings.getExternalTodoWorkflowDetail(todoId),
      loadWorkflowLog: productSettings.getExternalTodoWorkflowLog,
      loadRejectTargets: productSettings.listExternalTodoRejectTargets,
      process: productSettings.processExternalTodo,
      // The locale is captured here, which is why it is among the dependencies.
      openSource: (todoId: string) => productSettings.openExternalTodoSource(todoId, locale),
    }),
    [productSettings, locale, tenantId, id, actorId, marksRead],
  );
}
