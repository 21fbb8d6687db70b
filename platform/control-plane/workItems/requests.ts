import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { findMember } from "../memberships/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import { hasRole } from "../workspaces/membership.ts";
import type { WorkItem, WorkItemChange } from "./services.ts";

/** What an orchestration waits for somebody to decide or answer with an item. */

/** Of `work_items` as `item`. */
export const isRequest: Fragment = fragment`item.record ->> '$.awaitedActorIds' IS NOT NULL`;

/**
 * The caller's part in the request that the item stands for. Those who are asked answer it, or hand it on. So that
 * nobody's absence holds up an orchestration, administrators may do the latter, too. Undefined when nothing waits.
 */
export function partInRequest(
  { actorId, role }: Pick<WorkspaceCaller, "actorId" | "role">,
  { awaitedActorIds }: Pick<WorkItem, "awaitedActorIds">,
): "asked" | "administrator" | "other" | undefined {
  if (!awaitedActorIds) return undefined;
  if (role !== "VIEWER" && awaitedActorIds.includes(actorId)) return "asked";
  return hasRole(role, "ADMIN") ? "administrator" : "other";
}

const denied = () => new ApiError(403, "WORK_AUTHORIZATION_DENIED");

/** For what belongs to the item and is no comment on it. */
export function requireChangeable<Item extends WorkItem>(caller: WorkspaceCaller, item: Item): Item {
  if (isOneOf(partInRequest(caller, item), ["administrator", "other"])) throw denied();
  return item;
}

function handOn(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { assignees, awaitedActorIds = [], askedActorIds = [] }: WorkItem,
  chosen: WorkItem["assignees"],
): WorkItemChange {
  const ids = chosen.filter(({ type }) => type === "MEMBER").map(({ id }) => id.toLowerCase());
  // Agents may help, but a person has to answer.
  if (ids.length === 0)
    return { assignees: [...assignees.filter(({ id }) => awaitedActorIds.includes(id)), ...chosen] };
  const added = ids.filter((id) => !awaitedActorIds.includes(id));
  if (partInRequest(caller, { awaitedActorIds }) !== "asked" && added.includes(caller.actorId))
    throw denied();
  if (added.some((id) => findMember(plane, caller, id)?.role === "VIEWER"))
    throw new ApiError(422, "WORK_ASSIGNEE_UNAVAILABLE");
  return { assignees: chosen, awaitedActorIds: ids, askedActorIds: [...new Set([...askedActorIds, ...ids])] };
}

/** What a member's change does to an item for which an orchestration may wait. */
export function changeWithinRequest(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  change: WorkItemChange,
): WorkItemChange {
  const part = partInRequest(caller, item);
  if (part === undefined) return change;
  const { assignees, status } = change;
  const isOnlyAssigned = Object.entries(change).every(
    ([name, value]) => name === "assignees" || value === undefined,
  );
  if (part !== "asked" && !(part === "administrator" && assignees && isOnlyAssigned)) throw denied();
  const kept = { ...change, ...(assignees && handOn(plane, caller, item, assignees)) };
  if (!isOneOf(status, ["DONE", "CANCELLED"])) return kept;
  if (item.humanDecision) throw new ApiError(409, "WORK_HUMAN_DECISION_PENDING");
  return { ...kept, awaitedActorIds: null, ...(status === "DONE" && { answeredBy: caller.actorId }) };
}
