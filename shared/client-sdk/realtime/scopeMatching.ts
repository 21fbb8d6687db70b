/*
 * Decides whether an event concerns a scope by comparing the scope's id with the event's aggregate
 * or with ids in its payload. Each scope type has its own rule: some match one aggregate, some the
 * whole workspace, and others add the executions that belong to the subject. It keeps no state, so
 * the answer depends on the arguments alone.
 */
import {
  isRealtimeExecutionLifecycleEvent,
  isWorkspaceMemberDisplayNameEvent,
  isWorkspaceMemberProfileEvent,
  payloadString,
} from "./events.ts";
import type { EventEnvelopeV1 } from "./realtimeMessage.ts";
import type { RealtimeScope } from "./scopes.ts";

const WORK_ITEM_TYPES = ["work_item", "work_item_collaboration"];

/**
 * Case and hyphens are levelled, so "Work-Item" matches "work_item". Comparisons made directly on
 * `aggregateType` are exact.
 */
const isAggregate = ({ aggregateType }: EventEnvelopeV1, types: readonly string[]) =>
  types.includes(aggregateType.toLowerCase().replaceAll("-", "_"));

/**
 * The key names the payload field that must hold the id. Execution events outside the lifecycle
 * don't match.
 */
const isLifecycleOf = (event: EventEnvelopeV1, key: string, id: string) =>
  event.aggregateType === "execution" &&
  payloadString(event, key) === id &&
  isRealtimeExecutionLifecycleEvent(event.eventType);

/** Redaction rules belong to the user, so their events name no workspace. */
const isPersonalRedactionChange = ({ eventType, aggregateType, targetUserId }: EventEnvelopeV1) =>
  eventType === "DesensitizationChanged" &&
  aggregateType.startsWith("desensitization_") &&
  targetUserId !== undefined;

/** Whether a subscription in the workspace receives the event. */
export function scopeMatches(
  workspaceId: string,
  { type, id }: RealtimeScope,
  event: EventEnvelopeV1,
): boolean {
  const eventWorkspaceId = payloadString(event, "workspaceId");
  const isOwn = (types: readonly string[]) => event.aggregateId === id && isAggregate(event, types);
  // There is no default, so the compiler reports a new scope type that has no case.
  switch (type) {
    case "workspace":
      // An event that names no workspace passes only as a personal redaction change; one that
      // names another workspace fails.
      return (
        id === workspaceId &&
        (eventWorkspaceId === undefined ? isPersonalRedactionChange(event) : eventWorkspaceId === id)
      );
    case "workspace_members":
      return (
        id === workspaceId &&
        eventWorkspaceId === id &&
        (isWorkspaceMemberDisplayNameEvent(event) || isWorkspaceMemberProfileEvent(event))
      );
    case "pull_request":
      return isOwn(["pull_request"]);
    case "pull_request_collection":
      // Here the id is the workspace's, so each pull request in it matches.
      return eventWorkspaceId === id && isAggregate(event, ["pull_request"]);
    case "runtime":
      return isOwn(["runtime"]) || isLifecycleOf(event, "runtimeId", id);
    case "work_item":
      // Takes every event of the item's executions, where a runtime takes only those of the
      // lifecycle.
      return (
        isOwn(WORK_ITEM_TYPES) ||
        (event.aggregateType === "execution" && payloadString(event, "workItemId") === id)
      );
    case "execution_collection":
      return isOwn(WORK_ITEM_TYPES) || isLifecycleOf(event, "workspaceId", id);
    case "agent_execution":
      return (
        isOwn(WORK_ITEM_TYPES) ||
        isLifecycleOf(event, "workerId", id) ||
        (event.aggregateType === "memory" && payloadString(event, "workerId") === id)
      );
    case "execution":
    case "group_chat":
    case "orchestration_assistant":
    case "orchestration_definition":
    case "orchestration_run":
    case "orchestration_run_collection":
      return event.aggregateType === type && event.aggregateId === id;
  }
}
