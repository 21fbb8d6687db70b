/*
 * Keeps the tabs of each account apart and drops those whose route the account may no longer see.
 * Each call resolves the account's scope, asks about the routes concerned and verifies the scope
 * again before it goes on. A change of account in the middle therefore ends in
 * WORKBENCH_OWNER_SCOPE_DENIED and not in another account's tabs.
 */
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { withTimeout } from "../../shared/async/withTimeout.ts";
import type { TabCommand, WorkspaceTabsSnapshot } from "../../shared/tabs/types.ts";
import { WorkspaceTabs, type TabSnapshotStore } from "./workspaceTabs.ts";

export interface AccountWorkspaceTabs {
  load(workspaceId: string): Promise<WorkspaceTabsSnapshot>;
  apply(workspaceId: string, command: TabCommand): Promise<WorkspaceTabsSnapshot>;
}

type RouteCheck = (workspaceId: string, route: string) => Promise<boolean>;

/** How long opening a workspace or a work item waits for a slow control plane's word on it. */
const ROUTE_CHECK_WAIT_MS = 1000;

export function workItemIdForTabRoute(route: string): string | undefined {
  const { pathname, searchParams } = parseRoute(route);
  if (pathname === "/inbox") return searchParams.get("workItem") ?? undefined;
  // /issues/42 and /issues/42/ both give 42, while a longer path such as /issues/42/edit gives
  // undefined.
  const id = /^\/issues\/([^/]+)\/?$/.exec(pathname)?.[1];
  // That route opens the create dialog.
  return id === "new" ? undefined : id;
}

/** Only a clear no refuses a route. Without an answer the tab stays, and its page says what is wrong. */
const isRefused = (answer: Promise<boolean>, waitMs: number): Promise<boolean> =>
  withTimeout(answer, waitMs, "TAB_ROUTE_CHECK_TIMEOUT").then(
    (canShow) => !canShow,
    () => false,
  );

/** One store per account. The account is resolved again after every wait and before every write. */
export function createAccountWorkspaceTabs(
  openStore: (scope: string) => TabSnapshotStore,
  resolveScope: (workspaceId: string) => Promise<string>,
  canShowRoute: RouteCheck = () => Promise.resolve(true),
  routeCheckWaitMs = ROUTE_CHECK_WAIT_MS,
): AccountWorkspaceTabs {
  const tabsByScope = new Map<string, WorkspaceTabs>();

  async function verifyScope(workspaceId: string, scope: string): Promise<void> {
    if ((await resolveScope(workspaceId)) !== scope) throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
  }

  function guardedStore(scope: string): TabSnapshotStore {
    const store = openStore(scope);
    return {
      async load(workspaceId) {
        const stored = await store.load(workspaceId);
        // Verified after the read, so that data read during a change of account is not handed on.
        // WorkspaceTabs lets this error through and doesn't take it for a damaged snapshot.
        await verifyScope(workspaceId, scope);
        return stored;
      },
      async save(snapshot) {
        await verifyScope(snapshot.workspaceId, scope);
        await store.save(snapshot);
      },
      // WorkspaceTabs calls this straight after a load, which has just verified the scope.
      moveAside: (workspaceId) => store.moveAside(workspaceId),
    };
  }

  function tabsOf(scope: string): WorkspaceTabs {
    // Callers must share one instance per scope, because its queue is what keeps the work on a
    // workspace in order.
    const tabs = tabsByScope.get(scope) ?? new WorkspaceTabs(guardedStore(scope));
    tabsByScope.set(scope, tabs);
    return tabs;
  }

  async function refusedAmong(workspaceId: string, routes: Iterable<string>): Promise<ReadonlySet<string>> {
    const distinct = [...new Set(routes)];
    // The questions go out together, so many routes wait about as long as one. Answers keep the
    // order of the routes, which the filter below relies on.
    const refusals = await Promise.all(
      distinct.map((route) => isRefused(canShowRoute(workspaceId, route), routeCheckWaitMs)),
    );
    return new Set(distinct.filter((_, index) => refusals[index]));
  }

  return {
    async load(workspaceId) {
      const scope = await resolveScope(workspaceId);
      const tabs = tabsOf(scope);
      const snapshot = await tabs.load(workspaceId);
      const entries = [...snapshot.tabs, ...snapshot.history];
      const refused = await refusedAmong(
        workspaceId,
        entries.map(({ route }) => route),
      );
      await verifyScope(workspaceId, scope);
      // forget reads the snapshot again inside the queue, so changes made during the checks are
      // not overwritten.
      return refused.size === 0 ? snapshot : tabs.forget(workspaceId, refused);
    },

    async apply(workspaceId, command) {
      const scope = await resolveScope(workspaceId);
      const route =
        command.kind === "add" ? command.tab.route : command.kind === "navigate" ? command.route : undefined;
      // Asked outside the queue, so a slow answer doesn't hold up other commands for the
      // workspace.
      if (route !== undefined && (await refusedAmong(workspaceId, [route])).size > 0)
        throw new Error("WORK_ITEM_UNAVAILABLE");
      await verifyScope(workspaceId, scope);
      return tabsOf(scope).apply(workspaceId, command);
    },
  };
}
