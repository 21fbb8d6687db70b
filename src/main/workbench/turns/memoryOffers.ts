import { lastingStatements } from "@corvane/client-sdk/agents/lastingStatements.ts";
import { OFFER_TO_REMEMBER, type MemoryOffer } from "@corvane/client-sdk/agents/memory.ts";
import { isCount, isTextList, present, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { delegateWorkerId } from "@corvane/client-sdk/workbench/delegates.ts";
import { typedText, type StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchMemoryConsolidationNotice } from "../../../shared/workbench/notifications.ts";
import { withDirectReports, type AgentDelegate } from "../../agentRuntime/delegates.ts";
import { report } from "../engine/failures.ts";
import type { MemoryConsolidation, WorkbenchEngine } from "../engine/state.ts";
import type { LiveSession, SessionHead } from "../records/liveSession.ts";
import { automationRunOf } from "../../../shared/automations/localConversations.ts";
import { invokedDigitalEmployees } from "./employeeFollowups.ts";

/**
 * What digital employees may remember of a turn. Others read their memory, so it gets only the words that their writer
 * has seen there and shares: until then they stay on this computer.
 */

const offersOf = (engine: WorkbenchEngine, sessionId: string) =>
  engine.memoryConsolidations.get(sessionId) ?? new Map<number, MemoryConsolidation>();

function forget(engine: WorkbenchEngine, session: SessionHead, sourceSequence: number): void {
  const kept = offersOf(engine, session.id);
  kept.delete(sourceSequence);
  if (kept.size === 0) engine.memoryConsolidations.delete(session.id);
}

/** What the employees have read in the message that is meant to last. */
const quotedIn = (history: readonly StructuredHistoryEntry[], afterSequence: number): string[] =>
  history.flatMap((entry) => {
    if (entry.sequence <= afterSequence || entry.kind !== "tool") return [];
    const { name, input } = entry.toolCall;
    const sentences = name === OFFER_TO_REMEMBER && valueAt(input, "sentences");
    return isTextList(sentences) ? sentences : [];
  });

/** Puts what is meant to last to its writer, if digital employees have worked on it. */
export function offerToRemember(
  engine: WorkbenchEngine,
  { head, history }: LiveSession,
  sourceSequence: number | undefined,
  delegates: readonly AgentDelegate[],
): void {
  const message = history.findLast(({ sequence }) => sequence === sourceSequence);
  if (message?.kind !== "user-message" || automationRunOf(message.messageId) !== undefined) return;
  if (!engine.ports.digitalEmployeeMemoryConsolidator) return;
  const statements = lastingStatements(typedText(message), quotedIn(history, message.sequence));
  if (statements.length === 0) return;
  const invoked = invokedDigitalEmployees(history, message.sequence, delegates);
  const ids = new Set([
    ...invoked.executions.map(({ employeeId }) => employeeId),
    ...invoked.localEmployeeIds,
  ]);
  const employees = new Map(
    withDirectReports(delegates)
      .filter(({ workerKind }) => workerKind === "DIGITAL_EMPLOYEE")
      .map((delegate) => {
        const { name, ownerId, participantType, squadRouting } = delegate;
        const id = delegateWorkerId(delegate).toLowerCase();
        const own = participantType === "SQUAD" ? (squadRouting?.leaderName ?? name) : name;
        return [id, present({ id, name: own, ownerId })] as const;
      })
      .filter(([id]) => ids.has(id)),
  );
  if (employees.size === 0) return;
  const { sequence, messageId, at } = message;
  const offer = present({
    sourceSequence: sequence,
    messageId,
    employees: [...employees.values()],
    statements,
  });
  const turn = {
    executions: invoked.executions.filter(({ employeeId }) => employees.has(employeeId)),
    localEmployeeIds: invoked.localEmployeeIds,
    workspaceId: head.workspaceId,
    sourceSessionId: head.id,
    sourceSequence: sequence,
    occurredAt: new Date(at).toISOString(),
  };
  const kept = offersOf(engine, head.id);
  engine.memoryConsolidations.set(head.id, kept.set(sequence, { offer, turn, isInFlight: false }));
  engine.changes.publishChange(head, ["memoryOffers"]);
}

export async function memoryOffers(
  engine: WorkbenchEngine,
  sessionId: string,
): Promise<readonly MemoryOffer[]> {
  return [...offersOf(engine, sessionId).values()].map(({ offer }) => offer);
}

async function submit(
  engine: WorkbenchEngine,
  session: SessionHead,
  consolidation: MemoryConsolidation,
  text: string,
  isRetry: boolean,
): Promise<void> {
  const { turn } = consolidation;
  const { sourceSequence } = turn;
  const consolidator = engine.ports.digitalEmployeeMemoryConsolidator;
  if (!consolidator) throw new Error("DIGITAL_EMPLOYEE_MEMORY_CONSOLIDATION_UNAVAILABLE");
  if (consolidation.isInFlight) throw new Error("DIGITAL_EMPLOYEE_MEMORY_CONSOLIDATION_IN_PROGRESS");
  Object.assign(consolidation, { shared: text, isInFlight: true });
  const publish = (notice: Omit<WorkbenchMemoryConsolidationNotice, "sourceSequence">) =>
    engine.changes.publishMemoryConsolidation(session, { sourceSequence, ...notice });
  if (isRetry) publish({ status: "retrying" });
  try {
    await consolidator.consolidate({ ...turn, text });
    forget(engine, session, sourceSequence);
    engine.changes.publishChange(session, ["memoryOffers"]);
    publish({ status: "succeeded" });
  } catch (failure) {
    await report(engine, session.workspaceId, "DIGITAL_EMPLOYEE_MEMORY_CONSOLIDATION_FAILED", failure);
    const needsModel = failure instanceof Error && failure.message.includes("MODEL_NOT_CONFIGURED");
    publish({ status: "failed", ...(needsModel && { reasonCode: "MODEL_NOT_CONFIGURED" }) });
    throw failure;
  } finally {
    consolidation.isInFlight = false;
  }
}

async function findOffer(engine: WorkbenchEngine, sessionId: string, sourceSequence: number) {
  if (!isCount(sourceSequence) || sourceSequence < 1)
    throw new Error("DIGITAL_EMPLOYEE_MEMORY_RETRY_INVALID");
  const session = await engine.records.requireSummary(sessionId);
  const consolidation = offersOf(engine, sessionId).get(sourceSequence);
  if (consolidation?.turn.workspaceId !== session.workspaceId)
    throw new Error("DIGITAL_EMPLOYEE_MEMORY_RETRY_UNAVAILABLE");
  return { session, consolidation };
}

/** The page chooses among the statements that it was given, and adds none. Without any the offer is declined. */
export async function answerMemoryOffer(
  engine: WorkbenchEngine,
  sessionId: string,
  sourceSequence: number,
  statements: readonly string[],
): Promise<void> {
  const { session, consolidation } = await findOffer(engine, sessionId, sourceSequence);
  const shared = consolidation.offer.statements.filter((statement) => statements.includes(statement));
  if (shared.length > 0) return submit(engine, session, consolidation, shared.join("\n"), false);
  if (consolidation.isInFlight) throw new Error("DIGITAL_EMPLOYEE_MEMORY_CONSOLIDATION_IN_PROGRESS");
  forget(engine, session, sourceSequence);
  engine.changes.publishChange(session, ["memoryOffers"]);
}

/** Only what was shared before can be submitted again: a page names no employee and no text. */
export async function retryDigitalEmployeeMemory(
  engine: WorkbenchEngine,
  sessionId: string,
  sourceSequence: number,
): Promise<void> {
  const { session, consolidation } = await findOffer(engine, sessionId, sourceSequence);
  if (consolidation.shared === undefined) throw new Error("DIGITAL_EMPLOYEE_MEMORY_RETRY_UNAVAILABLE");
  await submit(engine, session, consolidation, consolidation.shared, true);
}
