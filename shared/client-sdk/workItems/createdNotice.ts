/*
 * Words the notice shown after a work item is created and picks its tone from the state of the
 * item's newest execution.
 */
import type { Translate } from "@corvane/localization";
import { EXECUTION_STATES } from "../executions/records.ts";
import { isOneOf } from "../validation/values.ts";

interface Execution {
  readonly id: string;
  readonly workItemId: string | null;
  readonly state: string;
  readonly createdAt: string;
}

/**
 * At equal times the greater id wins, so the choice doesn't depend on the order of the list.
 */
function newer(kept: Execution | undefined, next: Execution): Execution {
  if (!kept) return next;
  const difference = Date.parse(next.createdAt) - Date.parse(kept.createdAt);
  return difference > 0 || (difference === 0 && next.id > kept.id) ? next : kept;
}

/** The tone says whether the item's agent got going. */
export async function createdWorkItemNotice(
  workItemId: string,
  identifier: string,
  loadExecutions: () => Promise<readonly Execution[]>,
  translate: Translate,
): Promise<{ readonly message: string; readonly tone: "info" | "success" | "warning" }> {
  const message = translate("workItems.created", { identifier });
  // A failed load counts as no executions: the item exists all the same, so the notice still
  // appears, with the tone "info".
  const executions = await loadExecutions().catch(() => []);
  const state = executions
    .filter((each) => each.workItemId === workItemId)
    .reduce<Execution | undefined>(newer, undefined)
    ?.state.toUpperCase();
  // No execution, an unknown state and one that awaits something all stay neutral.
  if (!isOneOf(state, [...EXECUTION_STATES, "STARTING"]) || state.startsWith("AWAITING_"))
    return { message, tone: "info" };
  return { message, tone: isOneOf(state, ["FAILED", "CANCELLED", "EXPIRED"]) ? "warning" : "success" };
}
