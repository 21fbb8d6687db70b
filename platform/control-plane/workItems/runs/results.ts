import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { executionQueue } from "../../executions/services.ts";
import type { ControlPlane } from "../../module.ts";
import { hasEntriesSince } from "../activity.ts";
import { loadComment } from "../collaboration/commentStore.ts";
import type { WorkItem } from "../services.ts";

/** What a run there has brought. No change of its request reaches an agent that is at it, so its result has to tell. */
export function resultOfRun(
  plane: ControlPlane,
  item: WorkItem,
  { id, source, knowsUntil }: ExecutionRecord,
) {
  const result = plane.service(executionQueue).result(id);
  if (knowsUntil === undefined) return result;
  const comment = source.type === "WORK_ITEM_COMMENT" ? loadComment(plane, source.id) : undefined;
  const isChanged =
    (comment?.updatedAt ?? "") > knowsUntil ||
    hasEntriesSince(plane, item, knowsUntil, [
      "DESCRIPTION_CHANGED",
      "ACCEPTANCE_CRITERIA_CHANGED",
      "ATTACHMENT_ADDED",
    ]);
  return isChanged
    ? { ...result, omissions: [...result.omissions, { reason: "REQUEST_CHANGED" as const }] }
    : result;
}
