import { typedText } from "@corvane/client-sdk/workbench/history.ts";
import { isCount, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { delegateWorkerId } from "@corvane/client-sdk/workbench/delegates.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { workbenchNotificationRequest } from "@corvane/client-sdk/workbench/notificationRequests.ts";
import type { WorkbenchMemoryConsolidationNotice } from "../../../shared/workbench/notifications.ts";
import { withDirectReports, type AgentDelegate } from "../../agentRuntime/delegates.ts";
import { report } from "../engine/failures.ts";
import type { MemoryConsolidation, WorkbenchEngine } from "../engine/state.ts";
import type { DigitalEmployeeMemoryConsolidationRequest } from "../ports.ts";
import type { LiveSession, SessionHead } from "../records/liveSession.ts";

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

async function submitDigitalEmployeeMemory(
  engine: WorkbenchEngine,
  session: SessionHead,
  request: DigitalEmployeeMemoryConsolidationRequest,
  isRetry: boolean,
): Promise<void> {
  const { sourceSequence } = request;
  const consolidator = engine.ports.digitalEmployeeMemoryConsolidator;
  if (!consolidator) throw new Error("DIGITAL_EMPLOYEE_MEMORY_CONSOLIDATION_UNAVAILABLE");
  const kept = engine.memoryConsolidations.get(session.id) ?? new Map<number, MemoryConsolidation>();
  if (kept.get(sourceSequence)?.isInFlight)
    throw new Error("DIGITAL_EMPLOYEE_MEMORY_CONSOLIDATION_IN_PROGRESS");
  const submission = { request, isInFlight: true };
  engine.memoryConsolidations.set(session.id, kept.set(sourceSequence, submission));
  const publish = (notice: Omit<WorkbenchMemoryConsolidationNotice, "sourceSequence">) =>
    engine.changes.publishMemoryConsolidation(session, { sourceSequence, ...notice });
  if (isRetry) publish({ status: "retrying" });
  try {
    await consolidator.consolidate(request);
    kept.delete(sourceSequence);
    if (kept.size === 0) engine.memoryConsolidations.delete(session.id);
    if (isRetry) publish({ status: "succeeded" });
  } catch (failure) {
    await report(engine, session.workspaceId, "DIGITAL_EMPLOYEE_MEMORY_CONSOLIDATION_FAILED", failure);
    const needsModel = failure instanceof Error && failure.message.includes("MODEL_NOT_CONFIGURED");
    publish({ status: "failed", ...(needsModel && { reasonCode: "MODEL_NOT_CONFIGURED" }) });
    throw failure;
  } finally {
    submission.isInFlight = false;
  }
}

/** Never rejects: a failure is shown to the user, who can retry it. */
export async function consolidateDigitalEmployeeMemory(
  engine: WorkbenchEngine,
  { head, history }: LiveSession,
  sourceSequence: number | undefined,
  delegates: readonly AgentDelegate[],
): Promise<void> {
  const message = history.findLast(({ sequence }) => sequence === sourceSequence);
  if (message?.kind !== "user-message" || typedText(message).trim() === "") return;
  const invoked = invokedDigitalEmployees(history, message.sequence, delegates);
  if (invoked.executions.length === 0 && invoked.localEmployeeIds.length === 0) return;
  const request = {
    ...invoked,
    workspaceId: head.workspaceId,
    sourceSessionId: head.id,
    sourceSequence: message.sequence,
    text: typedText(message),
    occurredAt: new Date(message.at).toISOString(),
  };
  await submitDigitalEmployeeMemory(engine, head, request, false).catch(() => undefined);
}

/** Only a request that this process built can be retried: a page names no employee and no text. */
export async function retryDigitalEmployeeMemory(
  engine: WorkbenchEngine,
  sessionId: string,
  sourceSequence: number,
): Promise<void> {
  if (!isCount(sourceSequence) || sourceSequence < 1)
    throw new Error("DIGITAL_EMPLOYEE_MEMORY_RETRY_INVALID");
  const session = await engine.records.requireSummary(sessionId);
  const request = engine.memoryConsolidations.get(sessionId)?.get(sourceSequence)?.request;
  if (request?.workspaceId !== session.workspaceId)
    throw new Error("DIGITAL_EMPLOYEE_MEMORY_RETRY_UNAVAILABLE");
  await submitDigitalEmployeeMemory(engine, session, request, true);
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
