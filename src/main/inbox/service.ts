/*
 * Serves a workspace's notifications, work inbox and notification preferences from the control
 * plane. Each method resolves the caller's scope afresh and makes its calls with the bearer from
 * it; nothing is kept between calls. The usual scope follows the access rule for the workbench's
 * workspace, while unread pages, marking as read and notice settings also work for the user's
 * other workspaces. Changes to a selection or to a whole inbox are built by two shared helpers, so
 * they report their counts in the same form.
 */
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  INBOX_RESPONSE_INVALID,
  loadNotificationPage,
  notificationPreferences,
  notificationSchema,
  sortedChannels,
} from "@corvane/client-sdk/inbox/notifications.ts";
import {
  INBOX_SCOPES,
  MAX_NOTIFICATION_SELECTION,
  NOTIFICATION_CHANNELS,
  NOTIFICATION_EVENTS,
  NOTIFICATION_PAGE_SIZES,
  type InboxFilter,
  type InboxList,
  type InboxNotification,
  type NotificationChannel,
  type NotificationCursor,
  type NotificationKind,
  type NotificationPageQuery,
} from "@corvane/client-sdk/inbox/types.ts";
import { loadWorkInboxPage } from "@corvane/client-sdk/inbox/workInbox.ts";
import type { WorkInboxQuery } from "@corvane/client-sdk/inbox/workInboxQuery.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count, integer, list, timestamp, uniqueBy, uuid } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import type { NoticeSettings } from "../../shared/inbox/requests.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import { parsePersonalPreferences } from "../productSettings/personalPreferences.ts";

const LIMIT_INVALID = "DESKTOP_INBOX_LIMIT_INVALID";

/**
 * Used both for the cursor a caller sends and for `next` in a response, so the `next` of one page
 * can be handed back as it is.
 */
const cursorSchema = z.object({ occurredAt: timestamp, id: uuid });
const listSchema = z.object({ items: z.array(notificationSchema), next: z.nullish(cursorSchema) });
const unreadSchema = z.object({ unreadCount: count });
const mutationSchema = z.object({ changed: count, unreadCount: count });
const selectionSchema = list(uuid, MAX_NOTIFICATION_SELECTION, 1).check(uniqueBy());
const pageQuerySchema = z.object({
  page: integer(1),
  pageSize: z.literal(NOTIFICATION_PAGE_SIZES),
  unreadOnly: z.boolean(),
  archivedOnly: z.optional(z.boolean()),
});

/** What the scope shows, one notification for each source event, newest first. */
function visibleItems(items: readonly InboxNotification[], { scope }: InboxFilter): InboxNotification[] {
  // The first visible item of a source event wins, in the order received. Hidden items are passed
  // over before that: if an archived and an open item share an event, the open one is kept for
  // "UNREAD" as long as it is unread.
  const bySourceEvent = new Map<string, InboxNotification>();
  for (const item of items) {
    // "ARCHIVED" shows archived items whether read or not, "UNREAD" leaves out both archived and
    // read ones, and any other scope shows what is not archived.
    const isVisible = item.archived === (scope === "ARCHIVED") && !(scope === "UNREAD" && item.read);
    if (isVisible && !bySourceEvent.has(item.sourceEventId)) bySourceEvent.set(item.sourceEventId, item);
  }
  // Times are compared as text, which matches their order in time while they share one format and
  // zone. Equal times fall back to the id, so the order does not depend on the response.
  return [...bySourceEvent.values()].sort(
    (one, other) => other.occurredAt.localeCompare(one.occurredAt) || other.id.localeCompare(one.id),
  );
}

export function createDesktopInboxService(
  client: ControlPlaneClient,
  identity: ScopeIdentity,
  workspaceClient: (workspaceId: string) => ControlPlaneClient = () => client,
) {
  const rules = {
    invalid: "DESKTOP_INBOX_WORKSPACE_INVALID",
    denied: "DESKTOP_INBOX_WORKSPACE_SCOPE_DENIED",
  };
  const scopeOf = workspaceScope(identity, rules);
  // `isForAll` lifts just the access rule for the workbench's workspace: the id must still be
  // valid and in the signed-in user's own list.
  const anyScopeOf = workspaceScope(identity, { ...rules, isForAll: true });
  const authorize = async (workspaceId: string) => (await scopeOf(workspaceId)).bearer;
  const authorizeAnywhere = async (workspaceId: string) => (await anyScopeOf(workspaceId)).bearer;

  const readUnreadCount = async (workspaceId: string, bearer: string) =>
    parse(
      unreadSchema,
      await client.getNotificationUnreadCountV1(workspaceId, bearer),
      INBOX_RESPONSE_INVALID,
    ).unreadCount;

  const readPreferences = async (workspaceId: string, bearer: string) =>
    notificationPreferences(await client.getNotificationPreferencesV1(workspaceId, bearer));

  // Builds a method for a set of ids. `authorized` decides which workspaces it reaches; the
  // default keeps to the stricter scope.
  const changeSelected =
    (
      operation: `${"markNotificationsRead" | "archiveNotifications" | "restoreNotifications"}V1`,
      authorized = authorize,
    ) =>
    async (workspaceId: string, selection: readonly string[]) => {
      // The scope comes first, so a caller without access gets the scope's error whatever the
      // selection holds.
      const bearer = await authorized(workspaceId);
      const ids = parse(selectionSchema, selection, "DESKTOP_INBOX_SELECTION_INVALID");
      return parse(
        mutationSchema,
        await client[operation](workspaceId, { ids }, bearer),
        INBOX_RESPONSE_INVALID,
      );
    };

  // Sends no ids: the control plane decides which notifications are affected, not what a page
  // happens to have loaded.
  const changeAll =
    (operation: "markAllNotificationsReadV1" | `archive${"All" | "Read" | "Completed"}NotificationsV1`) =>
    async (workspaceId: string) =>
      parse(
        mutationSchema,
        await client[operation](workspaceId, await authorize(workspaceId)),
        INBOX_RESPONSE_INVALID,
      );

  return {
    unreadCount: async (workspaceId: string) => readUnreadCount(workspaceId, await authorize(workspaceId)),

    async list(
      workspaceId: string,
      filter: InboxFilter,
      cursor?: NotificationCursor,
      limit = 50,
    ): Promise<InboxList> {
      const bearer = await authorize(workspaceId);
      parse(integer(1, 100), limit, LIMIT_INVALID);
      const scope = parse(z.enum(INBOX_SCOPES), filter.scope, "DESKTOP_INBOX_FILTER_INVALID");
      if (cursor) parse(cursorSchema, cursor, INBOX_RESPONSE_INVALID);
      // Both requests run at once with the same bearer, and if either fails, so does the list. The
      // unread count is for the workspace and takes no account of the filter.
      const [response, unreadCount] = await Promise.all([
        client.listNotificationsV1(
          workspaceId,
          filter.kind === "ALL" ? "" : filter.kind,
          String(scope === "UNREAD"),
          String(scope === "ARCHIVED"),
          cursor?.occurredAt ?? "",
          cursor?.id ?? "",
          limit,
          bearer,
        ),
        readUnreadCount(workspaceId, bearer),
      ]);
      const { items, next } = parse(listSchema, response, INBOX_RESPONSE_INVALID);
      // Filtering comes after paging, so a page can be shorter than `limit` while more follow: of
      // 50 items, two with the same source event leave 49. Callers should go by `next`, which is
      // left out when it is null or missing.
      return { items: visibleItems(items, filter), unreadCount, ...(next && { next }) };
    },

    /** Their user is also told of what is new while they are in another workspace. */
    async listNotificationsPage(workspaceId: string, query: NotificationPageQuery) {
      // One code stands for the whole query, so a wrong flag is reported in the same way as a
      // wrong page size.
      parse(pageQuerySchema, query, LIMIT_INVALID);
      const { bearer } = await (query.unreadOnly ? anyScopeOf : scopeOf)(workspaceId);
      return loadNotificationPage(client, workspaceId, bearer, query);
    },

    async listWork(workspaceId: string, query: WorkInboxQuery) {
      const bearer = await authorize(workspaceId);
      const fileUrl = (objectId: string) => inlineContentUrl(workspaceId, objectId);
      // The work inbox is read with a client obtained for this workspace; the other methods pass
      // the workspace id to the shared client.
      return loadWorkInboxPage(workspaceClient(workspaceId), bearer, query, fileUrl);
    },

    /** Reminders of all workspaces stand in the window. */
    markRead: changeSelected("markNotificationsReadV1", authorizeAnywhere),
    archive: changeSelected("archiveNotificationsV1"),
    restore: changeSelected("restoreNotificationsV1"),
    markAllRead: changeAll("markAllNotificationsReadV1"),
    archiveAll: changeAll("archiveAllNotificationsV1"),
    archiveRead: changeAll("archiveReadNotificationsV1"),
    archiveCompleted: changeAll("archiveCompletedNotificationsV1"),

    getPreferences: async (workspaceId: string) => readPreferences(workspaceId, await authorize(workspaceId)),

    async getNoticeSettings(workspaceId: string): Promise<NoticeSettings> {
      // Wider than `getPreferences`, which reads the same channels but under the stricter scope.
      const { bearer } = await anyScopeOf(workspaceId);
      const [{ enabledChannels }, personal] = await Promise.all([
        readPreferences(workspaceId, bearer),
        client.getPersonalProductPreferencesV1(workspaceId, bearer),
      ]);
      const { nativeNotifications } = parsePersonalPreferences(personal);
      return { enabledChannels, nativeNotifications };
    },

    /** A concurrent change reaches the caller as the control plane's version conflict. */
    async updatePreference(
      workspaceId: string,
      event: NotificationKind,
      channel: NotificationChannel,
      enabled: boolean,
    ) {
      const bearer = await authorize(workspaceId);
      parse(z.enum(NOTIFICATION_EVENTS), event, "DESKTOP_NOTIFICATION_EVENT_INVALID");
      parse(z.enum(NOTIFICATION_CHANNELS), channel, "DESKTOP_NOTIFICATION_CHANNEL_INVALID");
      parse(z.boolean(), enabled, "DESKTOP_NOTIFICATION_PREFERENCE_INVALID");
      // Read just before the write, since the update replaces the whole channel map and must name
      // the version that it was based on.
      const { enabledChannels, version } = await readPreferences(workspaceId, bearer);
      // The channel is taken out first in either case, so enabling it twice cannot list it twice.
      // From [A, B], enabling B gives [A] and then [A, B]; disabling B leaves [A].
      const others = enabledChannels[event].filter((each) => each !== channel);
      // The other events go back as they were read, because the map is sent whole.
      const changed = {
        ...enabledChannels,
        [event]: sortedChannels(enabled ? [...others, channel] : others),
      };
      const update = { enabledChannels: changed, expectedVersion: version };
      return notificationPreferences(
        await client.updateNotificationPreferencesV1(workspaceId, update, bearer),
      );
    },
  };
}

export type DesktopInboxService = ReturnType<typeof createDesktopInboxService>;
