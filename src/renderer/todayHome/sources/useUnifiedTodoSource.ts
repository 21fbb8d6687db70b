/*
 * Builds the source behind the list of external to-dos and decides whether there is anything to
 * show. The memoized source carries the calls, and a query then loads a first page through that
 * same source. The answer of the query chooses the result: undefined while unknown, null without a
 * connected system, else the source together with the loaded page.
 */
import type { ExternalTodoQuery } from "@corvane/client-sdk/externalTodos/records.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import type { ScreenPoint } from "@corvane/product-ui/externalTodos/LoginNotices.tsx";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useDocumentTabVisible } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { TODOS_KEY } from "@corvane/product-ui/todayHome/keys.ts";
import type { UnifiedTodoSource } from "@corvane/product-ui/todayHome/todos/port.ts";
import { useMemo } from "react";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { beginOstrelAuthorization } from "../../externalTodos/cliInstallations.ts";
import { useTodoSource } from "../../externalTodos/useTodoSource.ts";
import { onTodayChange } from "../signals.ts";

/** Null while no system is connected, and undefined until that is known. */
export function useUnifiedTodoSource(): UnifiedTodoSource | null | undefined {
  const locale = useLocale();
  const { actorId } = useAccount();
  const { id, tenantId } = useWorkspace();
  const bridge = useBridge();
  const { productSettings } = useWorkspaceBridge();
  const todos = useTodoSource({ marksRead: true });
  const source = useMemo(
    () => ({
      key: [tenantId, id, actorId].join(":"),
      // The bridge gets a value for each filter: a bare { page: 2 } becomes status "ALL", empty
      // application and query, page 2 of size 10 and no forced check. Sort alone is left out when
      // it isn't given.
      loadPage: ({ status, applicationId, query, sort, ...paging }: ExternalTodoQuery) =>
        productSettings.listExternalTodos({
          status: status ?? "ALL",
          applicationId: applicationId ?? "",
          query: query ?? "",
          page: paging.page ?? 1,
          pageSize: paging.pageSize ?? 10,
          forceAuthorizationCheck: paging.forceAuthorizationCheck === true,
          ...(sort && { sort }),
        }),
      todos,
      autoApproval: productSettings,
      cloudDesktopSource: {
        // Both ids must be present for a request to count as pending, though only the request id
        // is handed on. Anything less gives an empty object.
        async pending() {
          const { available, requestId, attemptId } = await productSettings.getAutoApprovalDesktopPending();
          return available && requestId && attemptId ? { requestId } : {};
        },
        // Without a request id the answer is "unavailable" and the bridge isn't called.
        connect: async (requestId: string | undefined) =>
          requestId === undefined
            ? { state: "unavailable" as const }
            : productSettings.connectAutoApprovalDesktop(requestId),
      },
      synchronize: productSettings.synchronizeExternalTodos,
      openSource: (todoId: string) => productSettings.openExternalTodoSource(todoId, locale),
      authorize: (applicationId: string, origin: ScreenPoint) =>
        beginOstrelAuthorization(bridge.productSettings, actorId, id, applicationId, locale, origin),
      requestSuggestion: (todoId: string) =>
        productSettings.generateExternalTodoApprovalSuggestion(todoId, locale),
      onChanged: onTodayChange("todos"),
    }),
    [bridge, productSettings, todos, locale, tenantId, id, actorId],
  );
  const { data, error } = useQuery({
    key: [...TODOS_KEY, "systems"],
    enabled: useDocumentTabVisible(),
    invalidateOn: [source.onChanged],
    load: () => source.loadPage({ status: "PENDING", sort: "due", pageSize: 10 }),
  });
  // A failure before the first answer counts as not connected. Once there is data, a later error
  // doesn't hide the source.
  if (!data) return error === undefined ? undefined : null;
  // An authorization alone is enough, so a system without a single to-do still counts: 0 counts
  // and 1 authorization give 1.
  const isConnected = data.applicationCounts.length + data.authorizations.length > 0;
  return isConnected ? { ...source, waiting: data } : null;
}
