/*
 * Decides whether a realtime event reports a new state of one of the user's cloud sessions, and
 * reduces it to the few fields that matter. The checks run from the kind of event through its
 * addressee to the payload's values, and the first that fails gives undefined, so callers can pass
 * in unrelated events.
 */
import type { EventEnvelopeV1 } from "../realtime/realtimeMessage.ts";
import { isCount, isOneOf, isString } from "../validation/values.ts";

export const CLOUD_WORKBENCH_SESSION_AGGREGATE = "cloud_workbench_session";
/** The aggregate id is the session id; the payload names `workspaceId`, `origin`, `state` and `updatedAt`. */
export const CLOUD_WORKBENCH_SESSION_STATE_CHANGED = "CloudWorkbenchSessionStateChanged";

const CLOUD_SESSION_STATES = [
  "starting",
  "running",
  "recovering",
  "stopping",
  "paused",
  "waiting_input",
  "waiting_external",
  "blocked",
  "usage_limited",
  "budget_limited",
  "completed",
  "completed_degraded",
  "cancelled",
  "failed",
  "restored",
] as const;

export interface CloudSessionStateChange {
  readonly sessionId: string;
  readonly workspaceId: string;
  readonly origin: "WEB" | "DESKTOP";
  readonly state: (typeof CLOUD_SESSION_STATES)[number];
  readonly updatedAt: number;
}

/**
 * Ids are compared without regard to case; a value that isn't a string matches nothing.
 */
const isSameId = (value: unknown, id: string) => isString(value) && value.toLowerCase() === id.toLowerCase();

export function cloudWorkbenchSessionInvalidationFromEvent(
  { aggregateType, aggregateId, aggregateVersion, eventType, targetUserId, payload }: EventEnvelopeV1,
  workspaceId: string,
  actorId: string,
): CloudSessionStateChange | undefined {
  if (
    aggregateType !== CLOUD_WORKBENCH_SESSION_AGGREGATE ||
    eventType !== CLOUD_WORKBENCH_SESSION_STATE_CHANGED
  )
    return undefined;
  if (!payload || !isSameId(targetUserId, actorId) || !isSameId(payload["workspaceId"], workspaceId))
    return undefined;
  const { origin, state, updatedAt } = payload;
  if (!isOneOf(origin, ["WEB", "DESKTOP"]) || !isOneOf(state, CLOUD_SESSION_STATES)) return undefined;
  // The time of the change doubles as the version of the aggregate, so an event in which the two
  // differ is dropped.
  if (!isCount(updatedAt) || updatedAt < 1 || updatedAt !== aggregateVersion) return undefined;
  // The session id is put in lower case, while `workspaceId` keeps the caller's spelling.
  return { sessionId: aggregateId.toLowerCase(), workspaceId, origin, state, updatedAt };
}
