import type { ExecutionRecord, ExecutionState } from "@corvane/client-sdk/executions/records.ts";
import type { ControlPlane } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { pendingApprovalText } from "./approvals.ts";
import { listHumanRequests } from "./humanRequests.ts";
import { answeredExecutions } from "./services.ts";

export interface WaitingNotice {
  readonly about: "approval" | "question" | "stopped";
  /** What it asks, in its own words, or the step that it wants to take. */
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
  if (isWaiting(previous)) {
    const open = plane.sql.all`SELECT DISTINCT occasion FROM notifications
      WHERE workspace_id = ${workspaceId} AND occasion BETWEEN ${keyPrefix} AND ${`${keyPrefix}~`} AND completed = 0`;
    for (const row of open) plane.service(notifier).complete(workspaceId, row["occasion"] as string);
  }
  if (!isWaiting(state)) return;
  const request = listHumanRequests(plane, id).findLast(({ status }) => status === "PENDING");
  const about =
    state === "AWAITING_APPROVAL" ? "approval" : request?.kind === "INTERVENTION" ? "stopped" : "question";
  if (about !== "approval" && plane.services(answeredExecutions).some((isAnswered) => isAnswered(execution)))
    return;
  const body = about === "approval" ? pendingApprovalText(plane, id) : request?.prompt;
  tell({ about, body, key: keyPrefix + version });
}
