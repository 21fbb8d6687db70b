import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { Omission } from "@corvane/client-sdk/results/omissions.ts";
import { executionQueue } from "../../executions/services.ts";
import type { ControlPlane } from "../../module.ts";
import { hasEntriesSince } from "../activity.ts";
import { loadComment } from "../collaboration/commentStore.ts";
import type { WorkItem } from "../services.ts";
import { hasWaitingTriggers } from "./triggers.ts";

/** What a run there has brought. No change of its request reaches an agent that is at it, so its result has to tell. */
export function resultOfRun(
  plane: ControlPlane,
  item: WorkItem,
  { id, source, workerId, knowsUntil }: ExecutionRecord,
) {
  const result = plane.service(executionQueue).result(id);
  const comment = source.type === "WORK_ITEM_COMMENT" ? loadComment(plane, source.id) : undefined;
  const isChanged =
    knowsUntil !== undefined &&
    ((comment?.updatedAt ?? "") > knowsUntil ||
      hasEntriesSince(plane, item, knowsUntil, [
        "DESCRIPTION_CHANGED",
        "ACCEPTANCE_CRITERIA_CHANGED",
        "ATTACHMENT_ADDED",
      ]));
  const since: Omission[] = [
    ...(isChanged ? [{ reason: "REQUEST_CHANGED" as const }] : []),
    // "Sorry, for the other one" is answered in its own thread, above this result.
    ...(hasWaitingTriggers(plane, item, workerId) ? [{ reason: "ASKED_SINCE" as const }] : []),
  ];
  return since.length > 0 ? { ...result, omissions: [...result.omissions, ...since] } : result;
}
