/*
 * Connects the shared to-do page to the desktop: its route, tabs, bridge and account. The route
 * decides which to-do is open, while `useTodoLoads` holds the list, its filters and the selected
 * to-do, and the handlers here change one or the other. Signing in and out go through the bridge,
 * then tell the rest of the window with a signal, and only then refresh this page if it is still
 * there. The exported component is keyed by workspace, so no state passes from one workspace to
 * the next.
 */
import { isUsableAuthorization } from "@corvane/client-sdk/externalTodos/records.ts";
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { todaySignalEvent } from "@corvane/client-sdk/todayHome/signals.ts";
import type { ScreenPoint } from "@corvane/product-ui/externalTodos/LoginNotices.tsx";
import { ProductExternalTodosPage } from "@corvane/product-ui/externalTodos/ProductExternalTodosPage.tsx";
import { externalTodoPath } from "@corvane/product-ui/externalTodos/paths.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useRef } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useConfigureModels } from "../modelProviders/useConfigureModels.ts";
import { useRouteState } from "../routes/useRouteState.ts";
import { useNavigation, useTabTitle } from "../shell/context.ts";
import { beginOstrelAuthorization } from "./cliInstallations.ts";
import { useSuggestions } from "./useSuggestions.ts";
import { useTodoLoads } from "./useTodoLoads.ts";
import { useTodoSource } from "./useTodoSource.ts";

const LIST_ROUTE = "/external-todos";

export const todoIdOf = (route: string): string | undefined =>
  /^\/external-todos\/([\da-f-]{36})(?:[?#]|$)/i.exec(route)?.[1];

function ExternalTodos() {
  const locale = useLocale();
  const { productSettings } = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId, role } = useWorkspace();
  const [route, changeRoute] = useRouteState();
  const { navigate, openNewTab } = useNavigation();
  const open = (target: string) => void navigate(target);
  const todoId = todoIdOf(route);
  const todos = useTodoLoads(todoId, () => changeRoute(LIST_ROUTE));
  const { page, selected, list, load, change } = todos;
  const { needsModel, requestSuggestion } = useSuggestions(page, todos.updateTodo, () => {
    // Asking the system itself shows which one it is.
    void load(true, true);
  });
  // Without this right the page gets no handler for connecting a system.
  const isAdministrator = canManageWorkspace(role);
  useTabTitle(selected?.title);

  // Signing in can outlast the page, so the handlers ask this before they touch its state. The
  // effect sets it to true again because React's strict mode runs the cleanup once and then the
  // effect anew.
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  // The point of the click and the way home are passed along for an installation that may begin
  // meanwhile; `cliInstallations.ts` uses them when its progress arrives.
  async function authorize(applicationId: string, origin: ScreenPoint): Promise<void> {
    const openHome = () => open("/home?section=unified");
    const status = await beginOstrelAuthorization(
      productSettings,
      actorId,
      workspaceId,
      applicationId,
      locale,
      origin,
      openHome,
    );
    // Any other outcome leaves the page as it was: no signal, no reload.
    if (status.status !== "AUTHORIZED") return;
    // The first to-dos come with a synchronisation, for which nobody else asks. By now the home may be open.
    if (isUsableAuthorization(status))
      await productSettings.synchronizeExternalTodos(workspaceId).catch(() => undefined);
    // Sent before the check below, since other parts of the window have to hear of the login even
    // when this page has been left. A failed synchronisation doesn't stop it either.
    dispatchEvent(new Event(todaySignalEvent("todos")));
    if (!isShown.current) return;
    todos.updateAuthorization(status);
    await load();
  }

  async function revoke(applicationId: string): Promise<void> {
    // There is no catch, so a failure still reaches the page, which can then report it. The
    // refresh in `finally` happens first.
    try {
      await productSettings.revokeExternalTodoAuthorization(workspaceId, applicationId);
    } finally {
      // Whatever became of the other copy, there is no login here any more.
      dispatchEvent(new Event(todaySignalEvent("todos")));
      // An open to-do belongs to a login that is gone, so the page returns to the list instead of
      // loading again.
      if (isShown.current) await (todoId === undefined ? load() : changeRoute(LIST_ROUTE));
    }
  }

  return (
    <ProductExternalTodosPage
      page={page}
      busy={todos.busy}
      isFirstLoad={todos.isFirstLoad}
      hasFailed={todos.hasFailed}
      status={list.status}
      query={list.query}
      applicationId={list.applicationId}
      selectedId={todoId}
      selected={selected}
      source={useTodoSource({ marksRead: false })}
      needsModel={needsModel}
      onConfigureModels={useConfigureModels()}
      onConnectSystem={isAdministrator ? () => open(settingsTabRoute("unified-todos")) : undefined}
      onApplicationChange={(applicationId) => change({ applicationId })}
      onStatusChange={(status) => change({ status })}
      onQueryChange={(query) => change({ query })}
      onPageChange={change}
      onRefresh={() => void load(false, true)}
      onDecided={() => void load(true)}
      onOpen={(id) => changeRoute(id === undefined ? LIST_ROUTE : externalTodoPath(id))}
      onNavigate={open}
      onOpenNewTab={(href) => void openNewTab(href)}
      onRequestSuggestion={requestSuggestion}
      onAuthorize={authorize}
      onRevoke={revoke}
    />
  );
}

/** The to-dos of other systems. Another workspace begins afresh. */
export const DesktopExternalTodosPage = () => <ExternalTodos key={useWorkspace().id} />;
