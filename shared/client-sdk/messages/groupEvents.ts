/*
 * Builds a predicate that lets through the group creations and invitations addressed to one member
 * in one workspace. What it has accepted lives in a set inside the returned function, so a new
 * filter starts with nothing remembered.
 */
import type { EventEnvelopeV1 } from "../realtime/realtimeMessage.ts";
import { isString, isUuid } from "../validation/values.ts";

const lowerCased = (value: unknown) => (isString(value) ? value.toLowerCase() : undefined);

/** Accepts each group's creation and each invitation of the member once, however often they are delivered. */
export function createGroupCreatedEventFilter(
  actorId: string,
  workspaceId: string,
): (event: EventEnvelopeV1) => boolean {
  const accepted = new Set<string>();
  return ({ aggregateType, eventType, eventId, targetUserId, payload }) => {
    const groupId = lowerCased(payload?.["groupId"]);
    // Two creation events with different event ids but one group id count as one, while a second
    // invitation to the same group has its own event id and passes.
    const key = eventType === "GROUPCHAT_CREATED" ? groupId : eventId;
    if (
      aggregateType !== "work_message_directory" ||
      !["GROUPCHAT_CREATED", "GROUPCHAT_INVITED"].includes(eventType)
    )
      return false;
    if (
      lowerCased(targetUserId) !== actorId.toLowerCase() ||
      lowerCased(payload?.["workspaceId"]) !== workspaceId.toLowerCase()
    )
      return false;
    if (!isUuid(groupId) || !isUuid(key) || accepted.has(key)) return false;
    accepted.add(key);
    return true;
  };
}
