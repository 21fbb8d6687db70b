/*
 * Shows a page of work items and marks those that are running or awaiting approval. Scope, view
 * and cursor live in the route: a change writes a new route, and the next render reads it back.
 * The page query supplies the ids on which the marker query and its event subscriptions are built.
 */
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { isRealtimeExecutionLifecycleEvent } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  ISSUE_SCOPES,
  ISSUE_VIEWS,
  ProductIssuesListPage,
} from "@corvane/product-ui/workItems/lists/ProductIssuesListPage.tsx";
import { useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { onScopeEvents } from "../../realtime/invalidation.ts";
import { useRouteState, withRouteState } from "../../routes/useRouteState.ts";
import { useNavigation } from "../../shell/context.ts";
import { desktopWorkItemErrorMessage } from "../errorMessages.ts";

const MAX_CURSOR_LENGTH = 500;

const executionLifecycleChanged = ({ aggregateType, eventType }: EventEnvelopeV1) =>
  aggregateType === "execution" && isRealtimeExecutionLifecycleEvent(eventType.toUpperCase());

/** A plain listing for any member. No route leads here: "/issues" opens the task monitor. */
export function DesktopIssuesPage() {
  const t = useTranslate();
  const { workItems } = useWorkspaceBridge();
  const { id: workspaceId } = useWorkspace();
  const { navigate, openNewTab } = useNavigation();
  const [route, changeRoute] = useRouteState();
  const query = parseRoute(route).searchParams;
  // Cut to length before it enters the query key and the request. A missing cursor becomes an
  // empty string.
  const cursor = (query.get("cursor") ?? "").slice(0, MAX_CURSOR_LENGTH);

  // Scope and view are not in the key, so changing them alone starts no new read.
  const page = useQuery({
    key: ["workIssues", "page", cursor],
    load: () => workItems.list(cursor),
  });
  const ids = page.data?.items.map(({ id }) => id) ?? [];
  // The ids are in the key, so another page of items reads the markers again. The order in
  // Promise.all fixes the result: index 0 is running, index 1 awaiting approval. If one read
  // fails, neither list is updated. Each listed item has its own subscription.
  const markers = useQuery({
    key: ["workIssues", "markers", ids],
    load: () =>
      Promise.all([workItems.listRunningWorkItemIds(), workItems.listAwaitingApprovalWorkItemIds()]),
    invalidateOn: ids.map((id) =>
      onScopeEvents(workspaceId, { type: "work_item", id }, executionLifecycleChanged),
    ),
    keepPrevious: true,
  });
  // A scope or view in the route that is not in the known lists falls back to "all" or "board".
  return (
    <ProductIssuesListPage
      data={page.data}
      errorMessage={page.error === undefined ? undefined : desktopWorkItemErrorMessage(page.error, t)}
      runningWorkItemIds={markers.data?.[0]}
      awaitingApprovalWorkItemIds={markers.data?.[1]}
      cursor={cursor}
      scope={ISSUE_SCOPES.find((scope) => scope === query.get("scope")) ?? "all"}
      view={ISSUE_VIEWS.find((view) => view === query.get("view")) ?? "board"}
      onChange={(change) => changeRoute(withRouteState(route, change))}
      onNavigate={(href) => void navigate(href)}
      onOpenNewTab={(href) => void openNewTab(href)}
    />
  );
}
