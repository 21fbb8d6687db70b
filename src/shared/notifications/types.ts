import { addedText } from "@corvane/client-sdk/text/addedText.ts";
import {
  containsCredentialLikeText,
  shownRedaction,
  type RedactionStyle,
} from "@corvane/client-sdk/text/redaction.ts";
import { isPlainText, isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopOs } from "../shell/desktopOs.ts";
import { isNotificationTarget, isWorkspaceSlug, type NotificationTarget } from "./notificationOpen.ts";
import { assertExactKeys, readOneOf, readRecord, readString, refusePayload } from "../ipc/payload.ts";

const kinds = ["MENTION", "EXECUTION", "WORK_MESSAGE", "SUBSCRIPTION", "INTEGRATION", "INVITATION"] as const;

/** A notification that a page asks the desktop to show, and where a click on it leads. */
export interface DesktopSystemNotification {
  readonly workspaceSlug: string;
  readonly notificationId: string;
  readonly kind: (typeof kinds)[number];
  readonly categoryLabel: string;
  readonly title: string;
  readonly body: string;
  readonly target: NotificationTarget;
}

const style: RedactionStyle = { ...shownRedaction, mask: "••••" };

/** The text as the host accepts it: no control characters, no credentials, and cut between characters. */
export const fitNotificationText = (text: string, maximum: number): string =>
  addedText(text.replace(/[^\P{Cc}\t\n\r]/gu, " ").trim(), maximum, style).trim();

/** The system keeps what notifications say, so texts that hold a secret are refused. */
function readText(payload: unknown, key: string, minimum: number, maximum: number): string {
  const text = readString(payload, key).trim();
  const fits = text.length >= minimum && text.length <= maximum;
  return fits && isPlainText(text) && !containsCredentialLikeText(text, style) ? text : refusePayload();
}

export function readDesktopSystemNotification(payload: unknown): DesktopSystemNotification {
  const record = readRecord(payload);
  assertExactKeys(record, [
    "workspaceSlug",
    "notificationId",
    "kind",
    "categoryLabel",
    "title",
    "body",
    "target",
  ]);
  const { notificationId, target, workspaceSlug } = record;
  assertExactKeys(readRecord(target), ["type", "id"]);
  const kind = readOneOf(record, "kind", kinds);
  if (!isWorkspaceSlug(workspaceSlug) || !isUuid(notificationId) || !isNotificationTarget(target)) {
    return refusePayload();
  }
  if ((kind === "INVITATION") !== (target.type === "KNOWLEDGE_DOCUMENT")) return refusePayload();
  return {
    workspaceSlug,
    notificationId,
    kind,
    categoryLabel: readText(record, "categoryLabel", 1, 60),
    title: readText(record, "title", 1, 120),
    body: readText(record, "body", 0, 1000),
    target,
  };
}

/** "prompt": the user has not been asked yet. */
export type NotificationPermissionState = "granted" | "denied" | "prompt" | "unsupported" | "unknown";

export interface NotificationPermissionStatus {
  readonly platform: DesktopOs;
  readonly state: NotificationPermissionState;
  readonly canRequest: boolean;
}
