import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { delegateWorkerId } from "@corvane/client-sdk/workbench/delegates.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { workbenchNotificationRequest } from "@corvane/client-sdk/workbench/notificationRequests.ts";
import { withDirectReports, type AgentDelegate } from "../../agentRuntime/delegates.ts";
import { report } from "../engine/failures.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import type { DigitalEmployeeMemoryConsolidationRequest } from "../ports.ts";
import type { LiveSession } from "../records/liveSession.ts";

/** What follows a turn in which delegates took part. None of it changes the turn's outcome. */

function agentRunTargetId(input: unknown): string | undefined {
  const id = isRecord(input) ? input["agentId"] : undefined;
  return isString(id) ? id.trim().toLowerCase() : undefined;
}

/** Who completed a run after the message: formally, with attempts, or only inside the agent runtime. */
export function invokedDigitalEmployees(
  history: readonly StructuredHistoryEntry[],
  afterSequence: number,
  delegates: readonly AgentDelegate[],
): Pick<DigitalEmployeeMemoryConsolidationRequest, "executions" | "localEmployeeIds"> {
  const byId = new Map(withDirectReports(delegates).map((delegate) => [delegate.id.toLowerCase(), delegate]));
  const attempts = new Map<string, Set<string>>();
  const local = new Set<string>();
  for (const entry of history) {
    if (entry.sequence <= afterSequence || entry.kind !== "tool") continue;
    const { name, status, input, executionAttemptId } = entry.toolCall;
    if (name !== "agent_run" || status !== "completed") continue;
    const actorId = entry.actor?.type === "AGENT" ? entry.actor.id.toLowerCase() : agentRunTargetId(input);
    const delegate = byId.get(actorId ?? "");
    if (!delegate) continue;
    const id = delegateWorkerId(delegate).toLowerCase();
    if (executionAttemptId)
      attempts.set(id, (attempts.get(id) ?? new Set()).add(executionAttemptId.toLowerCase()));
    else if (delegate.workerKind === "DIGITAL_EMPLOYEE") local.add(id);
  }
  return {
    executions: Array.from(attempts, ([employeeId, ids]) => ({ employeeId, attemptIds: [...ids] })),
    localEmployeeIds: [...local].filter((id) => !attempts.has(id)),
  };
}

/** Asks, once per worker and without waiting, whether its result should be announced. */
export function scheduleNotifications(
  engine: WorkbenchEngine,
  { head: { id, workspaceId, ownerScope }, history }: LiveSession,
  delegates: readonly AgentDelegate[],
  locale: string | undefined,
): void {
  const port = engine.ports.notificationPort;
  const source = port && history.findLast(({ kind }) => kind === "user-message");
  if (!port || !source || !ownerScope) return;
  const workers = withDirectReports(delegates).filter(({ participantType }) => participantType !== "SQUAD");
  for (const workerId of new Set(workers.map((worker) => worker.id))) {
    const request = workbenchNotificationRequest(id, source.sequence, workerId, history, locale);
    if (!request) continue;
    port
      .evaluate(workspaceId, ownerScope, request)
      .catch((error: unknown) =>
        report(engine, workspaceId, "WORKBENCH_NOTIFICATION_DECISION_FAILED", error),
      );
  }
}
