/*
 * Picks from realtime events those that raise, withdraw or outdate the attention for a completed
 * task, and answers undefined for the rest. The first two must be addressed to the actor; the
 * third must belong to the workspace.
 */
import { payloadString } from "../realtime/events.ts";
import type { EventEnvelopeV1 } from "../realtime/realtimeMessage.ts";
import { isSameId, isUuid } from "../validation/values.ts";

const SUPERSEDING_EVENTS = new Set([
  "EXECUTION_ENQUEUED",
  "EXECUTION_RETRY_ENQUEUED",
  "EXECUTION_STARTED",
  "EXECUTION_FAILED",
  "EXECUTION_CANCELLED",
  "EXECUTION_EXPIRED",
]);

/**
 * Anything but a UUID counts as absent. Lower case lets ids from different events be compared with
 * `===`.
 */
function payloadId(event: EventEnvelopeV1, key: string): string | undefined {
  const id = payloadString(event, key);
  return isUuid(id) ? id.toLowerCase() : undefined;
}

const completedWorkItemId = (event: EventEnvelopeV1, actorId: string) =>
  event.aggregateType === "task_completion_notification" && isSameId(event.targetUserId, actorId)
    ? payloadId(event, "workItemId")
    : undefined;

export function taskCompletionAttentionFromEvent(event: EventEnvelopeV1, actorId: string) {
  const workItemId = completedWorkItemId(event, actorId);
  // Only this event type is compared regardless of case.
  if (!workItemId || event.eventType.toUpperCase() !== "TASK_COMPLETION_NOTIFICATION") return undefined;
  return { eventId: event.eventId.toLowerCase(), occurredAt: event.occurredAt, workItemId };
}

/**
 * The `eventId` returned is the payload's `completionEventId`, not the id of the withdrawing event
 * itself.
 */
export function taskCompletionAttentionInvalidationFromEvent(event: EventEnvelopeV1, actorId: string) {
  if (event.eventType !== "TASK_COMPLETION_NOTIFICATION_INVALIDATED") return undefined;
  const workItemId = completedWorkItemId(event, actorId);
  const eventId = payloadId(event, "completionEventId");
  return workItemId && eventId ? { workItemId, eventId } : undefined;
}

/** An execution that makes the earlier completions of its work item old news. */
export function taskCompletionSupersedingExecutionFromEvent(event: EventEnvelopeV1, workspaceId: string) {
  if (event.aggregateType !== "execution" || !SUPERSEDING_EVENTS.has(event.eventType)) return undefined;
  // No actor is checked here: an execution counts whoever it was for.
  if (payloadString(event, "workspaceId") !== workspaceId) return undefined;
  const workItemId = payloadId(event, "workItemId");
  // Milliseconds here, whereas an attention keeps the event's text. An unreadable time discards
  // the event, since NaN is neither before nor after anything.
  const occurredAt = Date.parse(event.occurredAt);
  return workItemId && !Number.isNaN(occurredAt) ? { workItemId, occurredAt } : undefined;
}
