/*
 * Shows the member's work list with the selected item beside it and a second item in a drawer. The
 * route holds the query, the selection and the drawer; handlers write a new route, and the next
 * render parses it. listRoute is that route without any selection, and serves both as the base for
 * a new selection and as the address to return to. Loaded work passes through a timeout, the
 * unread count and local names before it is shown.
 */
import { parseInboxRoute, workInboxQueryHref } from "@corvane/client-sdk/inbox/workInboxRoute.ts";
import { workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { workbenchNotificationChanged } from "@corvane/client-sdk/realtime/events.ts";
import { useLocalDay } from "@corvane/product-ui/components/text/useNow.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ProductInboxPage } from "@corvane/product-ui/myWork/ProductInboxPage.tsx";
import { requestProductQuickCreate } from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import { withTimeout } from "../../../shared/async/withTimeout.ts";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { withLocalNames } from "../../inbox/localNames.ts";
import { useOpenNotification } from "../../inbox/openNotification.ts";
import { announceUnreadCount } from "../../inbox/windowEvents.ts";
import { useRouteState, withRouteState } from "../../routes/useRouteState.ts";
import { useNavigation } from "../../shell/context.ts";
import { useWorkChanges } from "../useWorkChanges.ts";
import { useNotificationCommand, useWorkItemCommand, WORK_INBOX } from "./useInboxActions.ts";
import { canWriteWork } from "./useWorkBrowser.tsx";
import { WorkItemPane } from "./WorkItemPane.tsx";

const LOAD_TIMEOUT_MS = 20_000;
/**
 * The route parameters that tie the page to particular items, blanked to build listRoute.
 */
const NO_SELECTION = { workItem: "", commentId: "", selected: "", drawerWorkItem: "", deleted: "" };

/** "My work". */
export function InboxPage() {
  const bridge = useBridge();
  const { inbox } = bridge;
  const { actorId } = useAccount();
  const { id: workspaceId, slug, role } = useWorkspace();
  const { navigate, openNewTab } = useNavigation();
  const [route, changeRoute] = useRouteState();
  const { query, hash, workItemId, commentId, drawerWorkItemId, mobileDetailOpen } = parseInboxRoute(route);

  // What the home page counts as waiting needs the member here, too.
  const listed = { ...query, dueBy: useLocalDay(), keepsOrder: true };
  // The key contains all of listed, so a changed filter or the start of a new local day reads the
  // list again.
  const page = useQuery({
    key: [WORK_INBOX, listed],
    async load() {
      const loading = inbox.listWork(workspaceId, listed);
      // Receives the pending read, already limited in time, and hands back its result. A list that
      // takes longer than 20 seconds fails the query instead of leaving it loading.
      const loaded = await announceUnreadCount(
        workspaceId,
        withTimeout(loading, LOAD_TIMEOUT_MS, "WORK_INBOX_TIMEOUT"),
      );
      // Only the waiting entries get local names. They are awaited, so the list appears with the
      // names in place.
      return { ...loaded, waiting: await withLocalNames(bridge, workspaceId, loaded.waiting) };
    },
    invalidateOn: [
      useWorkChanges({ alsoOn: (event) => workbenchNotificationChanged(event, workspaceId, actorId) }),
    ],
    keepPrevious: true,
  });
  // Only a link to a notification makes the page name an item.
  const linked = query.notificationId && !workItemId ? page.data : undefined;

  const listRoute = workInboxQueryHref(withRouteState(route, NO_SELECTION), query);
  const returnHref = workspaceHref(slug, listRoute);
  // Called for every role because hooks must run on each render. Whether the role may write is
  // decided where the handler is passed on.
  const onWorkItemAction = useWorkItemCommand(returnHref);
  // Starts from route, not listRoute, so opening or closing the drawer keeps the item selected
  // beside the list. Undefined closes it.
  const openDrawer = (drawerWorkItem: string | undefined) =>
    changeRoute(withRouteState(route, { drawerWorkItem }));
  const pane = { returnHref, onOpenRelated: openDrawer };

  // Two props below are hook calls, so this return must stay unconditional. An item or comment
  // named in the route goes before one found through a notification link. Selecting an item puts
  // its comment in the route only when it needs a response, and roles that may not write get no
  // create or item action.
  return (
    <ProductInboxPage
      page={page}
      query={query}
      selectedWorkItemId={workItemId ?? linked?.selectedWorkItemId}
      drawerWorkItemId={drawerWorkItemId}
      mobileDetailOpen={mobileDetailOpen}
      onQueryChange={(next) => {
        // Within the same scope the selection is kept. Another scope starts from listRoute, which
        // drops it, as the selected item may not be in the new list.
        const base =
          next.scope === query.scope
            ? route
            : withRouteState(listRoute, { scope: next.scope }, { scope: "all" });
        changeRoute(workInboxQueryHref(base, next));
      }}
      onSelect={(item) =>
        changeRoute(
          withRouteState(listRoute, {
            workItem: item?.id,
            commentId: item?.needsResponse ? item.commentId : undefined,
          }),
        )
      }
      onOpenDrawer={openDrawer}
      onNavigate={(href) => void navigate(href)}
      onOpenNewTab={(href) => void openNewTab(href)}
      onNotificationAction={useNotificationCommand()}
      onOpenRequest={useOpenNotification()}
      onWorkItemAction={canWriteWork(role) ? onWorkItemAction : undefined}
      onCreate={canWriteWork(role) ? () => requestProductQuickCreate() : undefined}
      renderDetail={(id, preview) => (
        <WorkItemPane
          {...pane}
          preview={preview}
          workItemId={id}
          commentId={commentId ?? linked?.selectedCommentId}
          hash={hash}
        />
      )}
      renderQuickDetail={(id) => (
        <WorkItemPane {...pane} workItemId={id} onClose={() => openDrawer(undefined)} />
      )}
    />
  );
}
