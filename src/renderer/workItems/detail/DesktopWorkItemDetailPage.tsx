/*
 * Shows one work item with its comments, files and execution controls, as a page, a pane or a
 * drawer. The exported component reads the id out of the route and mounts the inner one with that
 * id as its key. There the loaded data feeds the view directly, while edits go out through a
 * memoized set of ports, whose actions ask for the page's current state when they are submitted.
 * Until an item is there, a preview, a loading state or an error takes its place. Related items
 * open through the caller's callback or, without one, in a drawer that holds this same component.
 */
import { desktopWorkspaceRoute, parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { isWorkItemUnavailable } from "@corvane/client-sdk/workItems/errorCodes.ts";
import { defaultWorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import { productMyWorkHref } from "@corvane/client-sdk/workItems/myWorkHref.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  ProductWorkItemDetailDrawer,
  ProductWorkItemDetailError,
  ProductWorkItemDetailLoading,
} from "@corvane/product-ui/workItems/detail/DetailStates.tsx";
import { ProductWorkItemProvider, type WorkItemPorts } from "@corvane/product-ui/workItems/detail/ports.ts";
import { ProductWorkItemDetailPage } from "@corvane/product-ui/workItems/detail/ProductWorkItemDetailPage.tsx";
import { UnsentItemTexts } from "@corvane/product-ui/workItems/detail/UnsentItemTexts.tsx";
import { useDeferredValue, useMemo, useState, type ReactNode } from "react";
import { CommentAttachments } from "../../attachments/CommentAttachments.tsx";
import { DesktopWorkItemAttachments } from "../../attachments/DesktopWorkItemAttachments.tsx";
import { readAttachmentSource } from "../../attachments/workAttachmentPort.ts";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { desktopOrchestrationEvents } from "../../orchestrations/runEvents.ts";
import { useDesktopSendBehavior } from "../../productSettings/sendBehavior.ts";
import { DesktopExecutionPreparation } from "../../quickCreate/DesktopExecutionPreparation.tsx";
import { UnstartedWorkers } from "../../quickCreate/UnstartedWorkers.tsx";
import { useActorSource } from "../../quickCreate/useActorSource.ts";
import { DesktopKnowledgePicker, DesktopKnowledgeReference } from "../../knowledge/references.tsx";
import { useNavigation, useRoute, useTabTitle } from "../../shell/context.ts";
import { cloudPreparationPort } from "../cloudPreparationPort.ts";
import { desktopWorkItemErrorMessage, readableCollaborationError } from "../errorMessages.ts";
import type { ActionContext } from "./actionContext.ts";
import { collaborationAction } from "./collaborationAction.ts";
import { collaborationPort, delegationPort, executionPort } from "./ports.ts";
import { useDetailData } from "./useDetailData.ts";
import { workItemAction } from "./workItemAction.ts";

/**
 * One page of matches is all that is requested, so a project beyond the first 100 is found by
 * typing more of its name.
 */
const MAX_PROJECT_CHOICES = 100;

export interface DesktopWorkItemDetailPageProps {
  /** "/issues/", the item's id and an optional query. */
  readonly route: string;
  /**
   * Leaves the tab's title alone, drops the way back and the autofocus, and offers to open the
   * item in a new tab.
   */
  readonly embedded?: boolean;
  /** The list that it was opened from. */
  readonly returnHref?: string | undefined;
  /** Without it, related items open in a drawer. */
  readonly onOpenWorkItemDetail?: ((workItemId: string) => void) | undefined;
  readonly onWorkItemsChanged?: (() => unknown) | undefined;
  readonly onExecutionAttentionChange?: (() => unknown) | undefined;
  /** Gives the bar a close button. */
  readonly onClose?: (() => void) | undefined;
  /** Shown while the item loads. */
  readonly preview?: ReactNode;
}

/**
 * The id is escaped to stay a single path segment; readWorkItemId undoes this.
 */
const itemRoute = (workItemId: string) => `/issues/${encodeURIComponent(workItemId)}`;

/**
 * "/issues/a%2Fb/x" gives "a/b". A path of another shape gives undefined, and so does a broken
 * escape such as "%", on which decodeURIComponent throws.
 */
function readWorkItemId(pathname: string): string | undefined {
  try {
    return decodeURIComponent(/^\/issues\/([^/]+)/.exec(pathname)?.[1] ?? "") || undefined;
  } catch {
    return undefined;
  }
}

/**
 * The id never changes during this component's life, because the parent uses it as the key.
 */
function Detail(props: DesktopWorkItemDetailPageProps & { readonly workItemId: string }) {
  const { workItemId, embedded = false, onClose, onWorkItemsChanged } = props;
  const t = useTranslate();
  const bridge = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId, slug: workspaceSlug, role } = useWorkspace();
  const { navigate, openNewTab } = useNavigation();
  const query = parseRoute(props.route).searchParams;
  // An explicit return address wins over the one implied by from=inbox.
  const returnHref =
    props.returnHref ?? (query.get("from") === "inbox" ? productMyWorkHref(workspaceSlug) : undefined);
  const [drawerId, setDrawerId] = useState<string>();
  const { visit } = useRoute();
  const [lastVisit, setLastVisit] = useState(visit);
  // Setting state while rendering makes React start over before it shows the children, so an old
  // drawer never flashes up on a new visit. Storing the visit first is what ends the repetition.
  if (lastVisit !== visit) {
    setLastVisit(visit);
    // It would cover what was asked for.
    setDrawerId(undefined);
  }
  // The ports list this object as a dependency, so a new one on each render would rebuild them
  // each time.
  const target = useMemo(
    () => ({ controller: bridge.workItems, workspaceId, workItemId }),
    [bridge, workspaceId, workItemId],
  );
  const data = useDetailData(target);
  const { item, resources, collaboration, reload, reloadResources, reloadIfChanged } = data;
  // An embedded item passes undefined, as does one still loading.
  useTabTitle(embedded || !item ? undefined : `${item.identifier} ${item.title}`);

  // Actions call this when they run, so they see the item and resources of that moment. That is
  // why the ports below can do without item, resources and t among their dependencies.
  const actionContext = useStableCallback((): ActionContext => ({
    ...target,
    workspaceSlug,
    t,
    item,
    resources,
    returnHref,
    showItem: data.showItem,
    showResources: data.showResources,
    showCollaboration: collaboration.setData,
    onWorkItemsChanged,
    onExecutionAttentionChange: props.onExecutionAttentionChange,
  }));
  // Without the caller's handler, the id goes into the drawer's state.
  const onOpenWorkItemDetail = useStableCallback((id: string) =>
    (props.onOpenWorkItemDetail ?? setDrawerId)(id),
  );
  // A link to another item still navigates, even where there is an onClose.
  const onNavigate = useStableCallback((href: string) => {
    // A deleted item leaves its pane; the list around it stays where it is.
    if (onClose && !desktopWorkspaceRoute(href, workspaceSlug).startsWith("/issues/")) onClose();
    else void navigate(href);
  });
  const sendBehavior = useDesktopSendBehavior(bridge.productSettings, workspaceId);
  // While the answer is loading or has failed, data is not true and the cloud counts as
  // unavailable.
  const isCloudAvailable =
    useQuery({
      key: ["workbench", "cloudSandboxAvailable"],
      load: () => bridge.workbench.cloudSandboxAvailable(workspaceId),
      staleMs: 60_000,
    }).data === true;
  const actors = useActorSource();
  const loadPage = useStableCallback(actors.loadPage);
  // A source without organizations yields an empty list, so the port can always offer the
  // function.
  const loadOrganizations = useStableCallback(async () => (await actors.loadOrganizations?.()) ?? []);
  // This object is a context value, and a new one renders its consumers again. Whatever the
  // callbacks capture has to be in the dependency list, or they go on using an old value.
  const ports = useMemo((): WorkItemPorts => {
    const { workItems, orchestrations, projects, workbench } = bridge;
    const page = {
      ...target,
      reload,
      reloadResources,
      reloadIfChanged,
      // Looks the callback up on each call, so a changed prop needs no new ports.
      onExecutionAttentionChange: () => actionContext().onExecutionAttentionChange?.(),
    };
    return {
      // The previous result is ignored; what an action needs comes from the context and the form.
      workItemAction: (_previous, form) => workItemAction(actionContext(), form),
      collaborationAction: (_previous, form) => collaborationAction(actionContext(), form),
      executions: executionPort(page),
      collaboration: collaborationPort(page),
      delegations: delegationPort(page),
      cloudPreparation: cloudPreparationPort(workbench, workspaceId),
      actors: { loadPage, loadOrganizations },
      subscribeOrchestrationEvents: desktopOrchestrationEvents(workspaceId),
      // The reload waits for the answer to be accepted. A failure skips it and reaches the caller.
      answerTask: async (response) => {
        await orchestrations.answerTask(workspaceId, workItemId, response);
        reload();
      },
      loadProjects: async (q) =>
        (await projects.listPage(workspaceId, { q, pageSize: MAX_PROJECT_CHOICES })).items,
      // The item's id and the typed text are spread last, so they override the defaults of the
      // query.
      loadRelationCandidates: async (q) =>
        (await workItems.search(workspaceId, { ...defaultWorkMonitorQuery, relationFor: workItemId, q }))
          .items,
      // Marked COMMENT like the files that collaborationAction uploads.
      uploadCommentFile: async (file) =>
        workItems.uploadAttachment(workspaceId, workItemId, {
          ...(await readAttachmentSource(file)),
          purpose: "COMMENT",
        }),
      FileCards: CommentAttachments,
      UnstartedWorkers,
      KnowledgePicker: DesktopKnowledgePicker,
      KnowledgeReference: DesktopKnowledgeReference,
      reload,
      onNavigate,
      onOpenWorkItemDetail,
      sendBehavior,
      isCloudAvailable,
    };
  }, [
    bridge,
    target,
    workspaceId,
    workItemId,
    reload,
    reloadResources,
    reloadIfChanged,
    actionContext,
    onNavigate,
    onOpenWorkItemDetail,
    sendBehavior,
    isCloudAvailable,
    loadPage,
    loadOrganizations,
  ]);

  // The first render of an item that has just arrived is large, so it goes in slices.
  const isRendered = useDeferredValue(item !== undefined);
  // Shared by the loading, error and loaded states, so the way back and the close button stay in
  // place when one follows another.
  const frame = {
    onBack: returnHref && !embedded ? () => void navigate(returnHref) : undefined,
    onOpenPage: embedded ? () => void openNewTab(itemRoute(workItemId), item?.title) : undefined,
    onClose,
  };
  // An item that has arrived but is not rendered yet still shows the preview. The error appears
  // only while there is no item, so a failed reload does not wipe out one already on screen.
  if (!item || !isRendered) {
    if (item || data.error === undefined) return props.preview ?? <ProductWorkItemDetailLoading {...frame} />;
    return (
      <ProductWorkItemDetailError
        {...frame}
        message={desktopWorkItemErrorMessage(data.error, t)}
        unavailable={isWorkItemUnavailable(data.error)}
        onRetry={reload}
        onLeave={embedded ? undefined : () => void navigate(productMyWorkHref(workspaceSlug))}
      >
        <UnsentItemTexts withFields scope={{ viewerId: actorId, workspaceId, workItemId }} />
      </ProductWorkItemDetailError>
    );
  }
  // Comes from the address, so anything but a UUID highlights nothing; a UUID is lowercased first.
  const commentId = query.get("commentId");
  // Without this right the preparation is not rendered at all, while the files stay visible with
  // editing turned off.
  const editable = item.allowedActions.includes("UPDATE");
  const closeDrawer = () => {
    setDrawerId(undefined);
    // No event notifies this item that an ancestor or a grandchild was edited.
    reloadResources();
  };
  // The drawer gets its own handler for related items, so drawers don't stack: another id replaces
  // the one shown, and the id of the page underneath closes the drawer.
  return (
    <ProductWorkItemProvider value={ports}>
      <ProductWorkItemDetailPage
        {...frame}
        item={item}
        resources={resources}
        resourcesLoading={data.resourcesLoading}
        collaboration={collaboration.data}
        collaborationError={
          collaboration.error === undefined
            ? undefined
            : readableCollaborationError(collaboration.error, t, "load")
        }
        mentionGroups={data.mentionGroups}
        workspaceId={workspaceId}
        viewerId={actorId}
        canModerate={role === "OWNER" || role === "ADMIN"}
        duplicated={query.get("duplicated") ?? undefined}
        highlightCommentId={isUuid(commentId) ? commentId.toLowerCase() : undefined}
        visit={visit}
        autoFocus={!embedded}
        preparation={
          editable && (
            <DesktopExecutionPreparation
              workItemId={workItemId}
              files={resources.files}
              version={item.version}
              onChanged={reload}
            />
          )
        }
        files={
          <DesktopWorkItemAttachments
            workItemId={workItemId}
            files={resources.files}
            editable={editable}
            onChanged={reloadResources}
            isRedacted={item.desensitizationEnabled}
            onRedactionChanged={reload}
          />
        }
      />
      {drawerId && (
        <ProductWorkItemDetailDrawer onClose={closeDrawer}>
          <DesktopWorkItemDetailPage
            embedded
            route={itemRoute(drawerId)}
            onOpenWorkItemDetail={(id) => (id === workItemId ? closeDrawer() : setDrawerId(id))}
            onWorkItemsChanged={onWorkItemsChanged}
            onClose={closeDrawer}
          />
        </ProductWorkItemDetailDrawer>
      )}
    </ProductWorkItemProvider>
  );
}

/** One work item, as a page or inside another one. */
export function DesktopWorkItemDetailPage(props: DesktopWorkItemDetailPageProps) {
  const t = useTranslate();
  const workItemId = readWorkItemId(parseRoute(props.route).pathname);
  // The key makes another id mount a new Detail, so an open drawer and other local state don't
  // carry over from the last item.
  if (workItemId) return <Detail key={workItemId} {...props} workItemId={workItemId} />;
  return (
    <ProductWorkItemDetailError unavailable message={t("work.detail.loadFailed")} onClose={props.onClose} />
  );
}

/**
 * Takes everything from the surrounding route. It passes no handler for related items, so they
 * open in the page's drawer.
 */
export function WorkItemPage() {
  const { route, query, embedded } = useRoute();
  return (
    <DesktopWorkItemDetailPage
      route={route}
      embedded={embedded}
      returnHref={query.get("returnHref") ?? undefined}
    />
  );
}
