import {
  isIdentifier,
  isOneOf,
  isRecord,
  isUuid,
  isUuidV7,
  textOf,
} from "@corvane/client-sdk/validation/values.ts";

/** What a notification opens when its target is identified by type and id alone. */
export const notificationTargetTypes = [
  "INBOX_ITEM",
  "WORK_ITEM",
  "GROUP_CHAT",
  "DIRECT_CHAT",
  "WORKBENCH_SESSION",
  "TODAY_COMPANION",
  "EXTERNAL_TODO",
  "KNOWLEDGE_DOCUMENT",
] as const;

export interface NotificationTarget {
  readonly type: (typeof notificationTargetTypes)[number];
  readonly id: string;
}

export interface TodayMomentTarget {
  readonly type: "TODAY_MOMENT";
  readonly id: string;
  /** Generated for every click, to distinguish a second click from the first. */
  readonly nonce: string;
  readonly actorId: string;
  readonly workspaceId: string;
}

/** What the page is to show after a click on a notification. */
export interface DesktopNotificationOpenRequest {
  readonly workspaceSlug: string;
  readonly target: NotificationTarget | TodayMomentTarget;
}

export const isWorkspaceSlug = textOf(/^[a-z0-9][a-z0-9-]{0,62}$/);

export function isNotificationTarget(value: unknown): value is NotificationTarget {
  if (!isRecord(value) || !isOneOf(value["type"], notificationTargetTypes)) return false;
  return value["type"] === "WORKBENCH_SESSION" ? isIdentifier(value["id"]) : isUuid(value["id"]);
}

function isTodayMomentTarget(value: unknown): value is TodayMomentTarget {
  return (
    isRecord(value) &&
    value["type"] === "TODAY_MOMENT" &&
    isUuidV7(value["id"]) &&
    isUuid(value["nonce"]) &&
    isUuid(value["actorId"]) &&
    isUuid(value["workspaceId"])
  );
}

export function isDesktopNotificationOpenRequest(value: unknown): value is DesktopNotificationOpenRequest {
  return (
    isRecord(value) &&
    isWorkspaceSlug(value["workspaceSlug"]) &&
    (isNotificationTarget(value["target"]) || isTodayMomentTarget(value["target"]))
  );
}
