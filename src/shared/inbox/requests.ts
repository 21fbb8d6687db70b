/*
 * Declares the requests for the work inbox, notifications and their preferences. Each of them
 * starts with `workspaceId`, so `InWorkspace` can offer the whole group to a screen without that
 * argument. Lists are read either by page number or, in `list`, onward from a cursor, which is one
 * object for callers but two flat keys in the payload.
 */
import {
  INBOX_SCOPES,
  NOTIFICATION_CHANNELS,
  NOTIFICATION_EVENTS,
  notificationSources,
  type InboxList,
  type InboxMutationResult,
  type NotificationCursor,
  type NotificationPage,
  type NotificationPreferences,
} from "@corvane/client-sdk/inbox/types.ts";
import type { WorkInboxPage } from "@corvane/client-sdk/inbox/workInbox.ts";
import { parseWorkInboxQuery } from "@corvane/client-sdk/inbox/workInboxQuery.ts";
import {
  argument,
  flag,
  integer,
  oneOf,
  optional,
  parsed,
  request,
  requestGroup,
  spread,
  text,
  type Argument,
} from "../ipc/contract.ts";
import { readRecord, readString } from "../ipc/payload.ts";
import { readNotificationIds } from "./payloadFields.ts";

/** Both keys or neither. */
const cursor: Argument<NotificationCursor | undefined> = {
  required: [],
  optional: ["beforeOccurredAt", "beforeId"],
  // `buildPayload` hands the returned object to the next argument, so both branches must return
  // the payload. The cursor's `occurredAt` and `id` are renamed on the way.
  put: (payload, input) =>
    input ? Object.assign(payload, { beforeOccurredAt: input.occurredAt, beforeId: input.id }) : payload,
  // One key is enough to make both be read, so half a cursor is not mistaken for a missing one,
  // which would start the list from its beginning.
  take: (payload) =>
    ["beforeOccurredAt", "beforeId"].some((key) => Object.hasOwn(readRecord(payload), key))
      ? { occurredAt: readString(payload, "beforeOccurredAt"), id: readString(payload, "beforeId") }
      : undefined,
};

const workspaceId = text("workspaceId");
/**
 * The type arguments let callers pass a readonly list, although the reader returns a mutable one.
 */
const ids = argument<"ids", readonly string[]>("ids", readNotificationIds);
/**
 * Several methods can share this declaration because it holds no action: the group derives
 * `inbox:mark-read` or `inbox:archive` from each method's name. Setting an action here with `as`
 * would give them all one channel.
 */
const changeSelected = request(workspaceId, ids).returns<InboxMutationResult>();
const changeAll = request(workspaceId).returns<InboxMutationResult>();

/** What the user wants to hear of a workspace. */
export interface NoticeSettings extends Pick<NotificationPreferences, "enabledChannels"> {
  readonly nativeNotifications: boolean;
}

/**
 * In `list` the cursor comes before the limit, so a caller who wants only a limit must pass
 * undefined as the third argument.
 */
export const inboxRequests = requestGroup("inbox", {
  unreadCount: request(workspaceId).returns<number>(),
  listWork: request(workspaceId, parsed("query", parseWorkInboxQuery)).returns<WorkInboxPage>(),
  listNotificationsPage: request(
    workspaceId,
    spread(
      integer("page"),
      integer("pageSize"),
      flag("unreadOnly"),
      optional(oneOf("kind", ["SUBSCRIPTION"])),
      optional(flag("archivedOnly")),
      optional(oneOf("source", notificationSources)),
    ),
  ).returns<NotificationPage>(),
  list: request(
    workspaceId,
    spread(oneOf("scope", INBOX_SCOPES), oneOf("kind", ["ALL", ...NOTIFICATION_EVENTS])),
    cursor,
    optional(integer("limit")),
  ).returns<InboxList>(),
  markRead: changeSelected,
  archive: changeSelected,
  restore: changeSelected,
  archiveAll: changeAll,
  markAllRead: changeAll,
  archiveRead: changeAll,
  archiveCompleted: changeAll,
  getPreferences: request(workspaceId).returns<NotificationPreferences>(),
  /** Of any of the user's workspaces. */
  getNoticeSettings: request(workspaceId).returns<NoticeSettings>(),
  updatePreference: request(
    workspaceId,
    oneOf("event", NOTIFICATION_EVENTS),
    oneOf("channel", NOTIFICATION_CHANNELS),
    flag("enabled"),
  ).returns<NotificationPreferences>(),
});
