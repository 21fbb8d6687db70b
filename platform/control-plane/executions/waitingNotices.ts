import type { ExecutionRecord, ExecutionState } from "@corvane/client-sdk/executions/records.ts";
import type { ControlPlane } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { isReviewed, pendingApprovalText } from "./approvals.ts";
import { listHumanRequests } from "./humanRequests.ts";
import { answeredExecutions, executionQueue } from "./services.ts";

export interface WaitingNotice {
  /** A "review" is left to administrators. Of a "computer" it has been answered, but that is off. */
  readonly about: "approval" | "review" | "question" | "stopped" | "computer";
  /** What it asks, in its own words, the step that it wants to take, or the computer's name. */
  readonly body: string | undefined;
  readonly key: string;
}

const isWaiting = (state: ExecutionState) => state.startsWith("AWAITING_");

/** Call it for each change of state: `tell` announces that the execution waits for people, until it goes on. */
export function followWaiting(
  plane: ControlPlane,
  execution: ExecutionRecord,
  previous: ExecutionState,
  occasion: string,
  tell: (notice: WaitingNotice) => void,
): void {
  const { id, state, version, workspaceId } = execution;
  const keyPrefix = `${occasion}:${id}:`;
  if (isWaiting(previous) || previous === "QUEUED") {
    const open = plane.sql.all`SELECT DISTINCT occasion FROM notifications
      WHERE workspace_id = ${workspaceId} AND occasion BETWEEN ${keyPrefix} AND ${`${keyPrefix}~`} AND completed = 0`;
    for (const row of open) plane.service(notifier).complete(workspaceId, row["occasion"] as string);
  }
  const computer = isWaiting(previous) ? plane.service(executionQueue).awaitedComputer(id) : undefined;
  if (computer !== undefined) tell({ about: "computer", body: computer, key: keyPrefix + version });
  if (!isWaiting(state)) return;
  const request = listHumanRequests(plane, id).findLast(({ status }) => status === "PENDING");
  if (state === "AWAITING_APPROVAL") {
    const about = isReviewed(plane, id) ? "review" : "approval";
    return tell({ about, body: pendingApprovalText(plane, id), key: keyPrefix + version });
  }
  if (plane.services(answeredExecutions).some((isAnswered) => isAnswered(execution))) return;
  const about = request?.kind === "INTERVENTION" ? "stopped" : "question";
  tell({ about, body: request?.prompt, key: keyPrefix + version });
}
