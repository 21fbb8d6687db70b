/*
 * Describes the calls on the caller's notifications in a workspace: listing, counting, marking,
 * archiving, preferences and the events that a workbench reports. Two builders make the changes,
 * one for chosen ids and one that sends no ids and leaves the choice to the control plane. The
 * work inbox search stands apart, since it takes its workspace from a header and its result is
 * left unknown.
 */
import * as z from "zod/mini";
import {
  MAX_NOTIFICATION_SELECTION,
  NOTIFICATION_CHANNELS,
  NOTIFICATION_EVENTS,
  type InboxList,
  type InboxMutationResult,
  type NotificationPage,
  type NotificationPageQuery,
  type NotificationPreferences,
} from "../../inbox/types.ts";
import type { WorkInboxQuery } from "../../inbox/workInboxQuery.ts";
import { boundedString, count, list, uuid } from "../../validation/schemas.ts";
import { body, operation, query } from "../operation.ts";

/**
 * Only a type: the operation that sends it passes no schema to body, so a malformed event is found
 * by the control plane and not by a check here.
 */
export interface WorkbenchNotificationEvent {
  readonly sessionId: string;
  readonly kind: string;
  readonly eventKey: string;
  readonly state: string;
  readonly sessionTitle?: string;
}

const BASE = "/v1/workspaces/{workspaceId}/notifications";

/**
 * One body for mark-read, archive and restore. It needs at least one id and takes at most
 * MAX_NOTIFICATION_SELECTION.
 */
const selection = body(z.lazy(() => z.object({ ids: list(uuid, MAX_NOTIFICATION_SELECTION, 1) })));

// The inbox is the caller's own, so viewers may change it too.
const changeSelected = (action: string) =>
  operation(`POST ${BASE}/${action}`, "workspaceId", selection).role("VIEWER").returns<InboxMutationResult>();
/**
 * The action alone says what is meant: changeAll("archive-read") gives "POST
 * /v1/workspaces/{workspaceId}/notifications/archive-read", without a body.
 */
const changeAll = (action: string) =>
  operation(`POST ${BASE}/${action}`, "workspaceId").role("VIEWER").returns<InboxMutationResult>();

/**
 * The plain list leaves unreadCount out of its type, because the count has its own operation.
 * Preferences are saved with the expected version in the body, not with an entity tag. Their
 * record is keyed by an enum, and Zod then wants every key: an event left out fails, while an
 * event with an empty list of channels passes.
 */
export const notificationOperations = {
  listNotificationsV1: operation(
    `GET ${BASE}`,
    "workspaceId",
    "kind",
    "unreadOnly",
    "archivedOnly",
    "beforeOccurredAt",
    "beforeId",
    "limit",
  ).returns<Omit<InboxList, "unreadCount">>(),
  listNotificationPageV1: operation(
    `GET ${BASE}/page`,
    "workspaceId",
    query<NotificationPageQuery>(),
  ).returns<NotificationPage>(),
  getNotificationUnreadCountV1: operation(`GET ${BASE}/unread-count`, "workspaceId").returns<{
    readonly unreadCount: number;
  }>(),
  markNotificationsReadV1: changeSelected("mark-read"),
  archiveNotificationsV1: changeSelected("archive"),
  restoreNotificationsV1: changeSelected("restore"),
  markAllNotificationsReadV1: changeAll("mark-all-read"),
  archiveAllNotificationsV1: changeAll("archive-all"),
  archiveReadNotificationsV1: changeAll("archive-read"),
  archiveCompletedNotificationsV1: changeAll("archive-completed"),
  getNotificationPreferencesV1: operation(
    `GET ${BASE}/preferences`,
    "workspaceId",
  ).returns<NotificationPreferences>(),
  updateNotificationPreferencesV1: operation(
    `PUT ${BASE}/preferences`,
    "workspaceId",
    body(
      z.lazy(() =>
        z.object({
          enabledChannels: z.record(z.enum(NOTIFICATION_EVENTS), z.array(z.enum(NOTIFICATION_CHANNELS))),
          expectedVersion: count,
        }),
      ),
    ),
  )
    .role("VIEWER")
    .returns<NotificationPreferences>(),
  /** Repeatable. Refuses a malformed event with "NOTIFICATION_EVENT_INVALID". */
  recordWorkbenchNotificationV1: operation(
    `POST ${BASE}/workbench-events`,
    "workspaceId",
    body<WorkbenchNotificationEvent>(),
  ).role("VIEWER"),
  /** Repeatable. The control plane decides whether a worker's answer in a workbench turn is announced. */
  evaluateWorkbenchNotificationsV1: operation(
    `POST ${BASE}/workbench-decisions`,
    "workspaceId",
    body(
      z.lazy(() =>
        z.object({
          sessionId: boundedString(256, 1),
          sourceSequence: count,
          workerId: uuid,
          locale: z.optional(boundedString(35)),
        }),
      ),
    ),
  ).role("VIEWER"),
  listWorkInboxV1: operation("POST /v1/work-inbox/search", body<WorkInboxQuery>())
    .workspaceFrom("header")
    .role("VIEWER")
    .returns<unknown>(),
};
