/*
 * Turns a notification into the route of the page it is about. Workbench sessions come first,
 * because their id may stand in the context, then work items with a comment, then the other listed
 * targets. Whatever matches none of these has no route.
 */
import { isIdentifier, isOneOf, isUuid } from "../validation/values.ts";
import { WORKSPACE_TASK_MONITOR_ROUTE } from "../navigation/routes.ts";
import { WORK_ITEM_STATUSES } from "../workItems/vocabulary.ts";
import type { InboxNotification } from "./types.ts";

/**
 * Derived from the vocabulary, so a status added there counts as open unless it is excluded here.
 */
const OPEN_STATUSES = WORK_ITEM_STATUSES.filter((status) => !isOneOf(status, ["DONE", "CANCELLED"]));

const TARGET_ROUTES = {
  INBOX_ITEM: (id: string) => `/notifications?selected=${id}`,
  WORK_ITEM: (id: string) => `/inbox?workItem=${id}`,
  WORKBENCH_SESSION: (id: string) => `/work/${id}`,
  ORCHESTRATION: (id: string) => `/orchestrations/${id}`,
  ORCHESTRATION_RUN: (id: string) => `/orchestrations?runId=${id}`,
  AUTOMATION: (id: string) => `/autopilots/${id}`,
  KNOWLEDGE_DOCUMENT: (id: string) => `/knowledge/documents/${id}?collaboration=1`,
  GOVERNANCE_APPROVAL: () => "/settings?tab=guardrails",
  EXTERNAL_TODO: () => "/external-todos",
  MEETING: (id: string) => `/meetings?meeting=${id}`,
  /** What a member has left behind. */
  ASSIGNED_WORK: (id: string) =>
    `${WORKSPACE_TASK_MONITOR_ROUTE.route}?assigneeIds=${id}&statuses=${OPEN_STATUSES.join()}`,
  AUTOMATIONS: () => "/autopilots",
  ORCHESTRATIONS: () => "/orchestrations",
  TODAY_COMPANION: () => "/home",
  TODAY_REMINDER: () => "/home?section=reminders",
};

/**
 * Encodes the id once for every builder: "a/b" becomes "a%2Fb" and adds no path segment. Builders
 * without a parameter ignore it.
 */
export const notificationTargetRoute = (type: keyof typeof TARGET_ROUTES, id: string): string =>
  TARGET_ROUTES[type](encodeURIComponent(id));

/** Only UUIDs are kept as `targetId`, so the context names the session. */
export function notificationSessionId({ targetType, targetId, context }: InboxNotification) {
  // An ill-formed `sessionId` in the context is not replaced by `targetId`; only a missing or null
  // one is.
  const id = context?.["sessionId"] ?? targetId;
  return targetType === "WORKBENCH_SESSION" && isIdentifier(id) ? id : undefined;
}

/** The page that a notification is about, if there is one. */
export function notificationRoute(item: InboxNotification): string | undefined {
  const { targetType, targetId } = item;
  const sessionId = notificationSessionId(item);
  if (sessionId) return notificationTargetRoute("WORKBENCH_SESSION", sessionId);
  const commentId = item.context?.["commentId"];
  // The work item route already has a query, hence the "&"; a UUID needs no encoding.
  if (targetId && targetType === "WORK_ITEM" && isUuid(commentId))
    return `${notificationTargetRoute(targetType, targetId)}&commentId=${commentId}`;
  // `targetType` is free text, so the list narrows it to keys of the table. A `targetId` is
  // required even where the route ignores it.
  return targetId &&
    isOneOf(targetType, [
      "WORK_ITEM",
      "ORCHESTRATION",
      "ORCHESTRATION_RUN",
      "AUTOMATION",
      "TODAY_COMPANION",
      "TODAY_REMINDER",
      "KNOWLEDGE_DOCUMENT",
      "EXTERNAL_TODO",
      "MEETING",
      "GOVERNANCE_APPROVAL",
      "ASSIGNED_WORK",
      "AUTOMATIONS",
      "ORCHESTRATIONS",
    ])
    ? notificationTargetRoute(targetType, targetId)
    : undefined;
}
