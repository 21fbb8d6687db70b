/*
 * Writes the XML of a Windows toast and reads back the arguments that a click on it returns. The
 * whole open request travels in the launch string, so no memory of the shown notification is
 * needed to follow a click. Writer and reader share the source names and must agree on the six
 * arguments: a name changed in one alone makes the reader drop the clicks.
 */
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import {
  isDesktopNotificationOpenRequest,
  type DesktopNotificationOpenRequest,
} from "../../shared/notifications/notificationOpen.ts";
import type { DesktopSystemNotification } from "../../shared/notifications/types.ts";

const MAXIMUM_ARGUMENTS_LENGTH = 1024;
/**
 * Kept in sorted order, because it is compared with the sorted names joined by commas.
 */
const ARGUMENT_NAMES = "source,tag,targetId,targetType,type,workspaceSlug";

const TODO_SOURCE = "unified-todo";
const KNOWLEDGE_SOURCE = "knowledge-collaboration";

const entities: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&apos;",
};

/**
 * Works in one pass over the text, so the `&` of an entity just written is not escaped again.
 */
const escapeXml = (text: string) => text.replace(/[&<>"']/g, (character) => entities[character] ?? "");

/** What Windows shows, with all that a click on it needs even when this process is long gone. */
export function windowsNotificationToastXml(notification: DesktopSystemNotification): string {
  const { categoryLabel, kind, notificationId, target, workspaceSlug } = notification;
  const launch = new URLSearchParams({
    type: "click",
    source: target.type === "KNOWLEDGE_DOCUMENT" ? KNOWLEDGE_SOURCE : TODO_SOURCE,
    tag: notificationId,
    workspaceSlug,
    targetType: target.type,
    targetId: target.id,
  });
  const values = [`corvane-${kind.toLowerCase()}`, categoryLabel, notification.title, notification.body];
  const [group, category, title, body] = values.map(escapeXml);
  // Two layers of encoding: the query string encodes the values, then its `&` separators become
  // `&amp;` for the attribute.
  const activation = escapeXml(launch.toString());
  return [
    `<toast activationType="foreground" launch="${activation}">`,
    `<header id="${group}" title="${category}" arguments="${activation}"/>`,
    `<visual><binding template="ToastGeneric"><text>${title}</text><text>${body}</text></binding></visual>`,
    "</toast>",
  ].join("");
}

export interface NotificationActivation {
  readonly notificationId: string;
  readonly request: DesktopNotificationOpenRequest;
}

/** Reads the arguments of a clicked toast; other programs can send such clicks too. */
export function parseWindowsNotificationActivation(details: {
  readonly type: string;
  readonly arguments: string;
}): NotificationActivation | undefined {
  if (details.type !== "click" || details.arguments.length > MAXIMUM_ARGUMENTS_LENGTH) return undefined;
  const pairs = new URLSearchParams(details.arguments);
  // Comparing the joined names refuses a missing, an extra and a repeated argument at once: a
  // second `tag` gives a list that starts `source,tag,tag`.
  if ([...pairs.keys()].toSorted().join() !== ARGUMENT_NAMES || pairs.get("type") !== "click")
    return undefined;
  const source = pairs.get("source");
  const type = pairs.get("targetType");
  const isOurs =
    (source === TODO_SOURCE && type === "EXTERNAL_TODO") ||
    (source === KNOWLEDGE_SOURCE && type === "KNOWLEDGE_DOCUMENT");
  const notificationId = pairs.get("tag");
  const request = {
    workspaceSlug: pairs.get("workspaceSlug"),
    target: { type, id: pairs.get("targetId") },
  };
  return isOurs && isUuid(notificationId) && isDesktopNotificationOpenRequest(request)
    ? { notificationId, request }
    : undefined;
}
