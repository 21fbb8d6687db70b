import { isBoolean, isIdentifier, isString } from "../validation/values.ts";
import type { EventEnvelopeV1 } from "./realtimeMessage.ts";

/** Which events mean what to a page. */

export const WORK_ITEM_AGGREGATE = "work_item";
export const WORK_ITEM_CHANGED_EVENT = "WORK_ITEM_CHANGED";
/** Follows the change event where an automation has made the item. */
export const WORK_ITEM_CREATED_EVENT = "WORK_ITEM_CREATED";
/** A run waits for a tool on its starter's computer. */
export const LOCAL_MCP_AGGREGATE = "orchestration_local_mcp";
export const NOTIFICATION_AGGREGATE = "notification";
/** Something on the user's home page has changed; the payload's `area` tells what. */
export const TODAY_COMPANION_CHANGED_EVENT = "TODAY_COMPANION_CHANGED";

const EXECUTION_PROGRESS_EVENTS = new Set([
  "EXECUTION_LOG_CHANGED",
  "EXECUTION_PROGRESS",
  "EXECUTION_PROGRESS_REPORTED",
  "EXECUTION_SEMANTIC_ACTIVITY_REPORTED",
]);

const COMMENT_EVENTS = new Set(["COMMENT_CREATED", "COMMENT_REPLIED", "COMMENT_UPDATED", "COMMENT_DELETED"]);

/** A member of the payload, if it is a string. */
export function payloadString({ payload }: EventEnvelopeV1, key: string): string | undefined {
  const value = payload?.[key];
  return isString(value) ? value : undefined;
}

/** Everything but messages and progress changes the execution's state, so unknown types cause a reload. */
export function routeWorkItemExecutionEvent(eventType: string): "append-messages" | "progress" | "reload" {
  if (eventType === "EXECUTION_MESSAGES_APPENDED") return "append-messages";
  return EXECUTION_PROGRESS_EVENTS.has(eventType) ? "progress" : "reload";
}

export const isRealtimeExecutionLifecycleEvent = (eventType: string): boolean =>
  routeWorkItemExecutionEvent(eventType) === "reload";

export const WORKSPACE_MEMBER_ROLE_CHANGED_EVENT = "WorkspaceMemberRoleChanged";

const MEMBER_LIST_EVENTS = new Set([
  "WorkspaceMemberDisplayNameChanged",
  "WorkspaceMemberJoined",
  "WorkspaceMemberLeft",
  WORKSPACE_MEMBER_ROLE_CHANGED_EVENT,
]);

/** The list of names must be read again: also when somebody joins or leaves, or reads it in another role. */
export const isWorkspaceMemberDisplayNameEvent = ({ aggregateType, eventType }: EventEnvelopeV1): boolean =>
  aggregateType === "workspace_member" && MEMBER_LIST_EVENTS.has(eventType);

export const isWorkspaceMemberProfileEvent = ({ aggregateType, eventType }: EventEnvelopeV1): boolean =>
  aggregateType === "workspace_member_profile" && eventType === "WorkspaceMemberProfileChanged";

/** The user's notifications in the workspace have changed: one arrived, or was read, archived or completed. */
export const workbenchNotificationChanged = (
  event: EventEnvelopeV1,
  workspaceId: string,
  actorId: string,
): boolean =>
  event.aggregateType === NOTIFICATION_AGGREGATE &&
  event.targetUserId === actorId &&
  payloadString(event, "workspaceId") === workspaceId;

export function shouldRefreshMyWorkFromRealtime(event: EventEnvelopeV1, workspaceId: string): boolean {
  const { aggregateType, aggregateId, eventType } = event;
  const workItemId = payloadString(event, "workItemId");
  if (aggregateType === "work_item_collaboration") {
    return workItemId === aggregateId && COMMENT_EVENTS.has(eventType.toUpperCase());
  }
  if (payloadString(event, "workspaceId") !== workspaceId) return false;
  if (aggregateType === "execution") return isRealtimeExecutionLifecycleEvent(eventType);
  return (
    aggregateType === WORK_ITEM_AGGREGATE && eventType === WORK_ITEM_CHANGED_EVENT && workItemId !== undefined
  );
}

export interface AutomationRunChange {
  readonly runId: string;
  readonly automationId: string;
  readonly createdBy: string;
  readonly workspaceConversationRequested: boolean;
}

export function automationRunChangedFromEvent(
  { aggregateType, aggregateId, eventType, payload }: EventEnvelopeV1,
  workspaceId: string,
): AutomationRunChange | undefined {
  if (aggregateType !== "automation_run" || eventType !== "AUTOMATION_RUN_CHANGED") return undefined;
  if (payload?.["workspaceId"] !== workspaceId || payload["schemaVersion"] !== 1) return undefined;
  const { runId, automationId, createdBy, workspaceConversationRequested } = payload;
  if (!isIdentifier(runId) || !isIdentifier(automationId) || !isIdentifier(createdBy)) return undefined;
  if (runId !== aggregateId || !isBoolean(workspaceConversationRequested)) return undefined;
  return { runId, automationId, createdBy, workspaceConversationRequested };
}
