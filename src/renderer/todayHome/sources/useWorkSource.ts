/*
 * Supplies the home page with tasks, activity, conversations and notifications of one workspace.
 * Each loader makes its own bridge request, so a failure stays within its panel. Two change
 * sources tell the panels when to load again: one for work and notifications, one for
 * conversations.
 */
import { oncePerInterval } from "@corvane/client-sdk/async/oncePerInterval.ts";
import type { WorkInboxQuery } from "@corvane/client-sdk/inbox/workInboxQuery.ts";
import { workbenchNotificationChanged } from "@corvane/client-sdk/realtime/events.ts";
import type { TodayWorkSource } from "@corvane/product-ui/todayHome/types.ts";
import { useMemo } from "react";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { withLocalNames } from "../../inbox/localNames.ts";
import { useWorkChanges } from "../../workItems/useWorkChanges.ts";
import { homeConversation } from "./homeConversation.ts";

const HOME_PAGE_SIZE = 5;
const HOME_ACTIVITY_SIZE = 3;
const HOME_CONVERSATION_PAGE_SIZE = 3;
const HOME_NOTIFICATION_PAGE_SIZE = 10;
/** Bursts of changes cost one load. */
const COALESCE_MS = 250;

/**
 * Tasks and activity share this query and differ in size and in needsResponse, which is true for
 * tasks. It asks for the first page, most recent first.
 */
const workQuery = (pageSize: number, needsResponse: boolean): WorkInboxQuery => ({
  scope: "all",
  q: "",
  statuses: [],
  needsResponse,
  sort: "recent",
  page: 1,
  pageSize,
});

const onConversations =
  ({ workbench }: DesktopBridgeApi, id: string) =>
  (invalidate: () => void) => {
    // Ten session changes in quick succession end in far fewer loads than ten, as requests within
    // the interval are merged.
    const changes = oncePerInterval(invalidate, COALESCE_MS);
    const stop = workbench.onChanged(({ workspaceId, areas }) => {
      // Changes of other workspaces arrive here too, and those of other areas, so both are checked
      // before a load is requested.
      if (workspaceId === id && areas.includes("session")) changes.request();
    });
    // A load that is still held back is cancelled, else it could run after the panel has
    // unsubscribed.
    return () => {
      changes.cancel();
      stop();
    };
  };

/** The member's work: each panel of the home page loads, fails and reloads by itself. */
export function useWorkSource(): TodayWorkSource {
  const bridge = useBridge();
  const { actorId } = useAccount();
  const { id } = useWorkspace();
  // Notifications for this actor in this workspace count as a change of work as well.
  const onWorkChanged = useWorkChanges({
    alsoOn: (event) => workbenchNotificationChanged(event, id, actorId),
  });
  return useMemo(() => {
    const { inbox, workbench } = bridge;
    return {
      async loadTasks(dueBy) {
        // dueBy comes last and adds the day limit to the shared query.
        const page = await inbox.listWork(id, { ...workQuery(HOME_PAGE_SIZE, true), dueBy });
        // Only the waiting entries get local names here. The items pass through as they came.
        return { ...page, waiting: await withLocalNames(bridge, id, page.waiting) };
      },
      loadActivity: (size = HOME_ACTIVITY_SIZE) => inbox.listWork(id, workQuery(size, false)),
      loadConversations: async (size = HOME_CONVERSATION_PAGE_SIZE) =>
        (await workbench.listPage(id, 1, size)).items.map(homeConversation),
      async loadNotifications() {
        const latest = { page: 1, pageSize: HOME_NOTIFICATION_PAGE_SIZE, unreadOnly: false };
        const page = await inbox.listNotificationsPage(id, latest);
        // Here the items themselves get the names, and the other fields of the page are kept.
        return { ...page, items: await withLocalNames(bridge, id, page.items) };
      },
      onWorkChanged,
      onConversationsChanged: onConversations(bridge, id),
    };
  }, [bridge, id, onWorkChanged]);
}
