/*
 * Joins the bridge, the account, the workspace, navigation and realtime events into two contexts:
 * one for the rooms screen, one for what a chat's content needs, such as files, tasks and runs.
 * Components below take their data and actions from there, so the same chat works on the messages
 * page, in the drawer and in the share dialog. Whoever mounts it can pass `openRoom` to decide
 * where a room appears. Functions handed down are mostly memoized or stable, because children may
 * use them in effects.
 */
import { downloadContentUrl, inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { withRouteParameters, workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { payloadString, WORK_ITEM_AGGREGATE } from "@corvane/client-sdk/realtime/events.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import { defaultWorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import { RoomsScreenProvider, type RoomsScreen } from "@corvane/product-ui/chats/rooms/screen.ts";
import { ChatScopeProvider, type ChatScope } from "@corvane/product-ui/chats/types.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { use, useMemo, type ReactNode } from "react";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useDesktopSendBehavior } from "../productSettings/sendBehavior.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { subscribeDesktopRealtime, subscribeDesktopWorkspace } from "../realtime/subscriptions.ts";
import { RouteContext, useNavigation } from "../shell/context.ts";
import { workbenchError } from "../workbench/errors.ts";
import { draftPrefixOf, outboxesOf } from "./outboxes.ts";
import { groupChatHref } from "./routes.ts";
import { useRecentChats } from "./useRecentChats.ts";
import { useMessageDirectory } from "./useRooms.ts";

interface ChatProvidersProps {
  /** Where rooms are opened; by default on the messages page. */
  readonly openRoom?: RoomsScreen["openRoom"];
  readonly children: ReactNode;
}

/**
 * The preview code is imported only when a preview is wanted, which keeps it out of what loads
 * with every chat.
 */
const toPreview: RoomsScreen["toPreview"] = async (preview) =>
  (await import("../workbench/attachments/previews.ts")).toReadyPreview(preview);

/** Binds everything that shows conversations to the bridge, the window and realtime events. */
export function ChatProviders({ openRoom, children }: ChatProvidersProps) {
  const bridge = useBridge();
  const { groupChats, workItems } = useWorkspaceBridge();
  const { actorId, displayName, avatar } = useAccount();
  const { id: workspaceId, slug, role } = useWorkspace();
  // The route context may be absent. The messages page then stands in as the place a file preview
  // returns to.
  const route = use(RouteContext)?.route ?? "/group-chat";
  const { navigate, openNewTab } = useNavigation();
  const sendBehavior = useDesktopSendBehavior(bridge.productSettings, workspaceId);
  const recent = useRecentChats();
  const directory = useMessageDirectory();
  const avatarUrls = directory.data?.avatarUrls;

  // The preview opens in its own tab and takes along the address it was opened from. The callback
  // keeps its identity when `route` changes, so navigating does not rebuild `scope`, which depends
  // on it.
  const openFile = useStableCallback<Parameters<ChatScope["openFile"]>, void>(({ id, fileName }) => {
    const returnTo = workspaceHref(slug, route);
    void openNewTab(
      withRouteParameters(`/attachments/${id}/preview`, { name: fileName, returnTo }),
      fileName,
    );
  });
  // The drawer passes its own `openRoom` to stay where it is; without one, the room opens by
  // navigation.
  const open = useStableCallback<Parameters<RoomsScreen["openRoom"]>, void>((roomId, kind) =>
    openRoom ? openRoom(roomId, kind) : void navigate(groupChatHref({ roomId, kind })),
  );
  // An address from the directory wins. Files it doesn't list, and all files until it has loaded,
  // fall back to the inline content address. The function changes only with the addresses or the
  // workspace, since `scope` is rebuilt whenever it does.
  const avatarHref = useMemo(
    () => (fileId: string) => avatarUrls?.[fileId] ?? inlineContentUrl(workspaceId, fileId),
    [avatarUrls, workspaceId],
  );
  const scope = useMemo<ChatScope>(
    () => ({
      viewerId: actorId,
      workspaceId,
      avatarHref,
      inlineHref: ({ id }) => inlineContentUrl(workspaceId, id),
      downloadHref: ({ id, fileName }) => downloadContentUrl(workspaceId, id, fileName),
      openFile,
      // Reduces a work item to what a chat shows of it. The decision is held back in just one
      // case: it is pending and the viewer isn't allowed to decide. A settled decision is passed
      // on to everybody, and an item without one passes the first check too and simply yields
      // undefined.
      async loadTask(taskId) {
        const item = await workItems.get(taskId);
        const { identifier, title, status, assignees, dueDate, version, humanDecision } = item;
        return {
          identifier,
          title,
          status,
          assigneeName: assignees?.[0]?.displayName ?? undefined,
          dueDate,
          version,
          // A refusal is done, too, and would pass for a yes.
          decision:
            humanDecision?.status !== "PENDING" || item.allowedActions.includes("DECIDE")
              ? humanDecision
              : undefined,
          fullText: item.fullText,
        };
      },
      // Type and id must both match, so other events of the workspace don't make this task load
      // again.
      onTaskChanged: (taskId) =>
        onWorkspaceEvents(
          workspaceId,
          ({ aggregateType, aggregateId }) => aggregateType === WORK_ITEM_AGGREGATE && aggregateId === taskId,
        ),
      openTask: (taskId) => void openNewTab(`/issues/${taskId}`),
      decideTask: workItems.decideHumanDecision,
      openRun: (attemptId) => void openNewTab(`/runs/${attemptId}`),
    }),
    [actorId, avatarHref, workspaceId, openFile, workItems, openNewTab],
  );
  // Depends on the avatar's object id, not on the avatar object, so a fresh but equal account
  // record leaves the viewer unchanged.
  const viewer = useMemo(
    () => ({ id: actorId, name: displayName, avatarObjectId: avatar?.objectId }),
    [actorId, displayName, avatar?.objectId],
  );
  // Follows a room through two subscriptions: the room's own events go straight to the listener,
  // while the workspace's events are watched only for changes of access.
  const followRoom = useMemo<RoomsScreen["followRoom"]>(
    () => (id, listener) => {
      const leaveRoom = subscribeDesktopRealtime({
        workspaceId,
        scope: { type: "group_chat", id },
        ...listener,
      });
      // Whoever is taken out of a room hears nothing more of it there.
      const leaveWorkspace = subscribeDesktopWorkspace({
        workspaceId,
        // A change of visibility that names this room is reported as a gap, the same signal as for
        // missed events. Changes that concern other rooms are ignored.
        onEvent(event) {
          const concernsAccess = event.eventType === "WORK_MESSAGE_VISIBILITY_CHANGED";
          if (concernsAccess && isSameId(payloadString(event, "groupId"), id)) listener.onGap();
        },
      });
      // Both subscriptions were opened for this one listener, so both have to end with it.
      return () => {
        leaveRoom();
        leaveWorkspace();
      };
    },
    [workspaceId],
  );
  // The bridge reports history changes with the workspace they belong to. Those of another
  // workspace are dropped, and the listener gets only the session's id.
  const followWork = useMemo<RoomsScreen["followWork"]>(
    () => (listener) =>
      bridge.workbench.onHistoryDelta((delta) => {
        if (delta.workspaceId === workspaceId) listener(delta.sessionId);
      }),
    [bridge, workspaceId],
  );
  const t = useTranslate();
  const workError = useStableCallback((error: unknown) => workbenchError(error, t));
  // This object is new on each render. That is why `followRoom`, `followWork` and the callbacks
  // above are kept stable one by one: an effect that depends on one of them doesn't start over
  // with every render.
  const screen: RoomsScreen = {
    api: groupChats,
    viewer,
    workspace: { id: workspaceId, slug, role },
    outbox: outboxesOf(bridge, actorId, workspaceId).rooms,
    draftPrefix: draftPrefixOf(actorId, workspaceId),
    sendBehavior,
    rooms: { ...recent, data: recent.data?.groupRooms },
    directory,
    avatarHref,
    openRoom: open,
    followRoom,
    followWork,
    workError,
    toPreview,
    // Searches with the monitor's default filters and replaces only the text; of the result, just
    // the items are kept.
    searchTasks: async (q) => (await workItems.search({ ...defaultWorkMonitorQuery, q })).items,
  };
  return (
    <RoomsScreenProvider value={screen}>
      <ChatScopeProvider value={scope}>{children}</ChatScopeProvider>
    </RoomsScreenProvider>
  );
}
