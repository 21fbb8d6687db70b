/*
 * Joins the notification tables, the notifier service and the client operations into one module.
 * Both list operations build on one query that is bound to the caller, while marking, archiving
 * and restoring share one update helper and differ in assignment and condition. Rows get their
 * language when they are read, from the reader's profile. The work inbox page comes from a service
 * that another module provides, and the caller's waiting notifications are added to it here.
 */
import { notificationOperations } from "@corvane/client-sdk/controlPlane/operations/notifications.ts";
import { parseWorkInboxQuery } from "@corvane/client-sdk/inbox/workInboxQuery.ts";
import { isDateString } from "@corvane/client-sdk/validation/values.ts";
import { chosenLocale } from "../account/profile.ts";
import { ApiError, byName, controlPlaneModule, type WorkspaceCaller } from "../module.ts";
import { provide } from "../services.ts";
import { allRows, fragment, joinFragments, type Fragment } from "../storage/fragments.ts";
import { pageByNumber, parsePageSize } from "../storage/paging.ts";
import { preferencesMigration, readPreferences, updatePreferences } from "./preferences.ts";
import { notifier, workInboxSource } from "./services.ts";
import {
  asksMigration,
  countUnread,
  countUnreadWorkItems,
  createNotifier,
  listWaiting,
  notificationsMigration,
  textKindsMigration,
  toNotification,
  updateNotifications,
  wordingsMigration,
} from "./store.ts";
import { evaluateWorkerAnswer, recordWorkbenchEvent } from "./workbenchEvents.ts";

interface Filter {
  readonly kind?: string | undefined;
  readonly source?: string | undefined;
  readonly unreadOnly?: string | undefined;
  readonly archivedOnly?: string | undefined;
}

/**
 * Current and archived notifications never mix in one list. The flags arrive as strings, so
 * "false" leaves them off just as a missing value does. Ordering by id after the time gives
 * notifications of the same millisecond a fixed order, which continuing a list depends on.
 */
function select({ workspaceId, actorId }: WorkspaceCaller, filter: Filter, ...more: Fragment[]): Fragment {
  const conditions = [
    fragment`workspace_id = ${workspaceId} AND actor_id = ${actorId}`,
    filter.archivedOnly === "true" ? fragment`archived = 1` : fragment`archived = 0`,
    ...(filter.unreadOnly === "true" ? [fragment`read = 0`] : []),
    ...(filter.kind ? [fragment`kind = ${filter.kind}`] : []),
    ...(filter.source ? [fragment`source = ${filter.source}`] : []),
    ...more,
  ];
  return fragment`SELECT * FROM notifications WHERE ${joinFragments(conditions, " AND ")}
    ORDER BY occurred_at DESC, id DESC`;
}

/**
 * Builds the condition that continues a list after its last item. With both values empty it adds
 * nothing, which gives the first page; one without the other is refused.
 */
function before(occurredAt: string, id: string): Fragment[] {
  if (!occurredAt && !id) return [];
  if (!isDateString(occurredAt) || !id)
    throw new ApiError(400, "REQUEST_INVALID", { field: "beforeOccurredAt" });
  // Times are stored as ISO text in UTC, so the client's date is brought into that form before it
  // is compared as text. The row comparison looks at the id only where the times are equal, so
  // notifications of the same millisecond are neither skipped nor repeated between pages.
  return [fragment`(occurred_at, id) < (${new Date(occurredAt).toISOString()}, ${id})`];
}

/**
 * The ids travel as one JSON parameter, so the statement stays the same for any number of them,
 * and an empty list matches nothing. Lower-casing lets an id sent in capitals match one stored in
 * small letters.
 */
const among = (ids: readonly string[]) =>
  fragment`id IN (SELECT lower(value) FROM json_each(${JSON.stringify(ids)}))`;

/**
 * Whatever the parser throws is answered as a 400, so a malformed query counts as the client's
 * mistake.
 */
function readWorkInboxQuery(body: unknown) {
  try {
    return parseWorkInboxQuery(body);
  } catch {
    throw new ApiError(400, "WORK_INBOX_QUERY_INVALID");
  }
}

export const notifications = controlPlaneModule({
  name: "notifications",
  operations: notificationOperations,
  migrations: {
    "create-notifications": notificationsMigration,
    "create-notification-preferences": preferencesMigration,
    "index-notifications-of-target": `CREATE INDEX notifications_of_target
      ON notifications (workspace_id, actor_id, target_id) WHERE archived = 0`,
    "word-notifications-in-each-language": wordingsMigration,
    "tell-plain-notifications": textKindsMigration,
    "mark-what-notifications-ask": asksMigration,
  },
  provides: [provide(notifier, createNotifier)],
  handlers: (plane) => {
    // The `read = 0` condition limits the change to rows that are still unread, so a repeated call
    // changes nothing and announces nothing.
    const markRead = (caller: WorkspaceCaller, condition: Fragment) =>
      updateNotifications(plane, caller, fragment`read = 1`, fragment`read = 0 AND ${condition}`);
    const archive = (caller: WorkspaceCaller, condition: Fragment) =>
      updateNotifications(plane, caller, fragment`archived = 1`, fragment`archived = 0 AND ${condition}`);
    return {
      listNotificationsV1: byName(notificationOperations.listNotificationsV1, (caller, request) => {
        const { beforeOccurredAt, beforeId, limit, ...filter } = request;
        const size = parsePageSize(limit, { defaultSize: 50, maxSize: 100 });
        const query = select(caller, filter, ...before(beforeOccurredAt, beforeId));
        // Reads one row more than asked for, such as 51 for a size of 50. The extra row only
        // proves that there is more and isn't returned; the cursor is taken from the 50th, the
        // last one handed out.
        const found = allRows(plane, fragment`${query} LIMIT ${size + 1}`).map(
          toNotification(chosenLocale(plane, caller.actorId)),
        );
        const last = found.length > size ? found[size - 1] : undefined;
        return {
          items: found.slice(0, size),
          ...(last && { next: { occurredAt: last.occurredAt, id: last.id } }),
        };
      }),
      listNotificationPageV1: (caller, _workspaceId, query) => {
        const page = pageByNumber(plane, select(caller, query), query);
        return {
          ...page,
          items: page.items.map(toNotification(chosenLocale(plane, caller.actorId))),
          unreadCount: countUnread(plane, caller),
          unreadWorkItems: countUnreadWorkItems(plane, caller),
        };
      },
      getNotificationUnreadCountV1: (caller) => ({ unreadCount: countUnread(plane, caller) }),
      markNotificationsReadV1: (caller, _workspaceId, { ids }) => markRead(caller, among(ids)),
      archiveNotificationsV1: (caller, _workspaceId, { ids }) => archive(caller, among(ids)),
      // Only `archived` is reset, so what was unread when it was archived counts as unread again.
      restoreNotificationsV1: (caller, _workspaceId, { ids }) =>
        updateNotifications(plane, caller, fragment`archived = 0`, fragment`archived = 1 AND ${among(ids)}`),
      markAllNotificationsReadV1: (caller) => markRead(caller, fragment`archived = 0`),
      // `archive` itself adds `archived = 0`, so TRUE covers all that isn't archived yet.
      archiveAllNotificationsV1: (caller) => archive(caller, fragment`TRUE`),
      archiveReadNotificationsV1: (caller) => archive(caller, fragment`read = 1`),
      archiveCompletedNotificationsV1: (caller) => archive(caller, fragment`completed = 1`),
      getNotificationPreferencesV1: ({ workspaceId, actorId }) =>
        readPreferences(plane, workspaceId, actorId),
      updateNotificationPreferencesV1: (caller, _workspaceId, { enabledChannels, expectedVersion }) =>
        updatePreferences(plane, caller, enabledChannels, expectedVersion),
      recordWorkbenchNotificationV1: (caller, _workspaceId, event) =>
        recordWorkbenchEvent(plane, caller, event),
      evaluateWorkbenchNotificationsV1: (caller, _workspaceId, request) =>
        evaluateWorkerAnswer(plane, caller, request),
      async listWorkInboxV1(caller, body) {
        // Taking the first of a list, which may be empty, lets a missing provider be answered with
        // a 503.
        const [listWork] = plane.services(workInboxSource);
        if (!listWork) throw new ApiError(503, "WORK_INBOX_UNAVAILABLE");
        const page = await listWork(caller, readWorkInboxQuery(body));
        return { ...page, waiting: listWaiting(plane, caller, chosenLocale(plane, caller.actorId)) };
      },
    };
  },
});
