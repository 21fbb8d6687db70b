import type { ControlPlane } from "../../module.ts";
import type { FinishedRun } from "../../orchestrations/services.ts";
import { loadItem } from "../store.ts";
import { followExecution } from "../writes.ts";

/** An item that is assigned to an orchestration goes on with its run, as with an agent's work. */
export function followRun(plane: ControlPlane, run: FinishedRun): void {
  const { source, sourceId, orchestrationId: id, status } = run;
  const item = source === "WORK_ITEM" ? loadItem(plane, sourceId) : undefined;
  const flow = item?.assignees.find((each) => each.type === "ORCHESTRATION" && each.id === id);
  if (!item || !flow || item.status === "DONE" || item.status === "CANCELLED") return;
  const next = status === "COMPLETED" ? "IN_REVIEW" : status === "CANCELLED" ? "TODO" : "BLOCKED";
  if (item.status !== next) followExecution(plane, item, flow, next);
}
