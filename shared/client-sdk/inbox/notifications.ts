/*
 * Checks what the control plane answers about notifications before the client uses it. Pages go
 * through schemas, while preferences go through checks by hand that throw a separate code for an
 * unknown event or channel. The preferences that come out have an entry for every kind, with
 * channels sorted and free of duplicates.
 */
import * as z from "zod/mini";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import { TEXT_KINDS } from "../text/textKind.ts";
import { parse, type Schema } from "../validation/parse.ts";
import {
  boundedString,
  compact,
  count,
  emptyAsAbsent,
  mapped,
  timestamp,
  uuid,
} from "../validation/schemas.ts";
import { isOneOf, isPlainText, isRecord, isTextList } from "../validation/values.ts";
import {
  AGENT_REQUESTS,
  byNotificationKind,
  MAX_NOTIFICATION_BODY,
  MAX_NOTIFICATION_TITLE,
  NOTIFICATION_CHANNELS,
  NOTIFICATION_EVENTS,
  type InboxNotification,
  type NotificationChannel,
  type NotificationPage,
  type NotificationPageQuery,
  type NotificationPreferences,
} from "./types.ts";

export const INBOX_RESPONSE_INVALID = "DESKTOP_INBOX_RESPONSE_INVALID";
const PREFERENCES_INVALID = "DESKTOP_NOTIFICATION_PREFERENCES_INVALID";

const plainText = (max: number) => boundedString(max).check(z.refine(isPlainText));

/**
 * Fields not listed here are dropped, and the cast hides a mismatch with `InboxNotification`, so
 * change both together. A null `context` counts as absent; any other value that is no record
 * becomes an empty one instead of failing the notification.
 */
export const notificationSchema = z.lazy(() =>
  compact(
    z.object({
      id: uuid,
      sourceEventId: uuid,
      kind: z.enum(NOTIFICATION_EVENTS),
      title: plainText(MAX_NOTIFICATION_TITLE),
      body: plainText(MAX_NOTIFICATION_BODY),
      targetType: plainText(80),
      targetId: emptyAsAbsent(uuid),
      completed: z.boolean(),
      read: z.boolean(),
      archived: z.boolean(),
      occurredAt: timestamp,
      context: z.optional(
        mapped(z.unknown(), (value) => (isRecord(value) ? value : value === null ? undefined : {})),
      ),
      textKind: z.optional(z.enum(TEXT_KINDS)),
      asks: z.optional(z.enum(AGENT_REQUESTS)),
    }),
  ),
) as Schema<InboxNotification>;

/**
 * One malformed item makes the whole page invalid.
 */
const pageSchema = z.lazy(() =>
  z.object({
    items: z.array(notificationSchema),
    page: count,
    pageSize: count,
    total: count,
    unreadCount: count,
    unreadWorkItems: z.optional(count),
  }),
);

export async function loadNotificationPage(
  client: Pick<ControlPlaneClient, "listNotificationPageV1">,
  workspaceId: string,
  bearer: string,
  query: NotificationPageQuery,
): Promise<NotificationPage> {
  return parse(
    pageSchema,
    await client.listNotificationPageV1(workspaceId, query, bearer),
    INBOX_RESPONSE_INVALID,
  );
}

/**
 * Equal choices give equal arrays: "MOBILE", "EMAIL", "EMAIL" becomes "EMAIL", "MOBILE". The given
 * array stays untouched.
 */
export const sortedChannels = (channels: readonly NotificationChannel[]) => [...new Set(channels)].toSorted();

function parseChannels(value: unknown): NotificationChannel[] {
  if (!isTextList(value)) throw new Error(PREFERENCES_INVALID);
  if (!value.every((channel) => isOneOf(channel, NOTIFICATION_CHANNELS))) {
    throw new Error("DESKTOP_NOTIFICATION_CHANNEL_INVALID");
  }
  return sortedChannels(value);
}

export function notificationPreferences(response: unknown): NotificationPreferences {
  // A response that is no record becomes an empty one, so the checks below refuse it and the
  // destructuring can't throw.
  const { version, enabledChannels: stored } = isRecord(response) ? response : {};
  const validVersion = parse(count, version, INBOX_RESPONSE_INVALID);
  if (!isRecord(stored)) throw new Error(PREFERENCES_INVALID);
  // `byNotificationKind` visits known kinds only and would drop an unknown one silently, so it is
  // refused first.
  if (!Object.keys(stored).every((kind) => isOneOf(kind, NOTIFICATION_EVENTS))) {
    throw new Error("DESKTOP_NOTIFICATION_EVENT_INVALID");
  }
  // A kind that isn't stored gets no channels, except WORK_MESSAGE, which gets IN_APP. A stored
  // empty list stays empty, even for WORK_MESSAGE.
  const enabledChannels = byNotificationKind((kind) =>
    parseChannels(stored[kind] ?? (kind === "WORK_MESSAGE" ? ["IN_APP"] : [])),
  );
  return { enabledChannels, version: validVersion };
}
