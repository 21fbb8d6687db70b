import { hash } from "node:crypto";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import {
  WORKBENCH_USAGE_REPORT_LIMITS as LIMITS,
  type WorkbenchUsageReport,
} from "@corvane/client-sdk/workbench/usageFacts.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";

export interface SessionUsageFacts extends Pick<WorkbenchUsageReport, "turns" | "agentCalls"> {
  readonly session: WorkbenchUsageReport["sessions"][number];
}

type AgentOutcome = WorkbenchUsageReport["agentCalls"][number]["outcome"];

const EARLIEST_TIME = Date.parse("2024-01-01T00:00:00Z");
const MAX_CLOCK_SKEW_MS = 300_000;

const isValidTime = (time: number) =>
  Number.isSafeInteger(time) && time >= EARLIEST_TIME && time <= Date.now() + MAX_CLOCK_SKEW_MS;
const isoTime = (time: number) => new Date(time).toISOString();
const keyHash = (...parts: readonly (string | number)[]) => hash("sha256", parts.join("\0"));
const normalizedId = (id: unknown) => (isString(id) ? id.trim().toLowerCase() : "");
const agentIdOf = ({ actor }: StructuredHistoryEntry) =>
  actor?.type === "AGENT" ? normalizedId(actor.id) : "";

/** What an agent's entry says about how its call ended. */
export function agentOutcomeOf(entry: StructuredHistoryEntry): AgentOutcome | undefined {
  if (entry.kind === "agent-message") {
    const { messagePhase = "final_answer" } = entry;
    if (messagePhase === "final_answer") return "SUCCEEDED";
    return messagePhase === "discarded" ? "FAILED" : undefined;
  }
  const hasFailed =
    entry.kind === "error" || (entry.kind === "activity" && entry.activity.status === "failed");
  return hasFailed ? "FAILED" : undefined;
}

/** The control plane has counted these agents' executions itself. */
function formallyExecutedAgents(turn: readonly StructuredHistoryEntry[]): ReadonlySet<string> | "all" {
  const agents = new Set<string>();
  for (const entry of turn) {
    if (entry.kind !== "tool" || !entry.toolCall.executionAttemptId) continue;
    const { input, squadRouting } = entry.toolCall;
    const named = [agentIdOf(entry), normalizedId(isRecord(input) && input["agentId"])].filter(Boolean);
    if (squadRouting || named.length === 0) return "all";
    for (const id of named) agents.add(id);
  }
  return agents;
}

/** `turn` holds the delegated entries that follow the user message with this sequence. */
function agentCallsOf(sessionKeyHash: string, sequence: number, turn: readonly StructuredHistoryEntry[]) {
  const formal = formallyExecutedAgents(turn);
  if (formal === "all") return [];
  const calls = new Map<string, { at: number; outcome?: AgentOutcome }>();
  for (const entry of turn) {
    const id = agentIdOf(entry);
    if (id === "" || formal.has(id) || !isValidTime(entry.at)) continue;
    const call = calls.get(id) ?? { at: entry.at };
    if (call.outcome !== "SUCCEEDED") call.outcome = agentOutcomeOf(entry) ?? call.outcome;
    calls.set(id, call);
  }
  return [...calls].flatMap(([id, { at, outcome }]) =>
    outcome
      ? {
          sessionKeyHash,
          callKeyHash: keyHash(sessionKeyHash, sequence, id),
          occurredAt: isoTime(at),
          outcome,
        }
      : [],
  );
}

export function sessionUsageFacts(
  session: StoredWorkbenchSession,
  owner: WorkbenchOwnerScope,
): SessionUsageFacts | undefined {
  const isReported =
    session.workspaceId === owner.workspaceId &&
    session.experience !== "digital-companion" &&
    isValidTime(session.createdAt) &&
    sameWorkbenchOwner(session.ownerScope ?? owner, owner);
  if (!isReported) return undefined;

  const sessionKeyHash = keyHash(owner.tenantId, owner.workspaceId, owner.actorId, session.id);
  const turns: SessionUsageFacts["turns"] = [];
  const delegated = new Map<number, StructuredHistoryEntry[]>();
  let turnSequence: number | undefined;
  for (const entry of session.history) {
    if (entry.kind === "user-message") {
      turnSequence = entry.sequence;
      if (isValidTime(entry.at)) turns.push({ sessionKeyHash, turnSequence, occurredAt: isoTime(entry.at) });
    } else if (turnSequence !== undefined) {
      if (!entry.actor && !(entry.kind === "tool" && entry.toolCall.executionAttemptId)) continue;
      const entries = delegated.get(turnSequence) ?? [];
      entries.push(entry);
      delegated.set(turnSequence, entries);
    }
  }
  return {
    session: { sessionKeyHash, startedAt: isoTime(session.createdAt) },
    turns,
    agentCalls: [...delegated].flatMap(([sequence, turn]) => agentCallsOf(sessionKeyHash, sequence, turn)),
  };
}

/** A session whose facts span several reports is named in each. */
export function* usageReports(facts: readonly SessionUsageFacts[]): Generator<WorkbenchUsageReport> {
  const emptyReport = (): WorkbenchUsageReport => ({ sessions: [], turns: [], agentCalls: [] });
  let report = emptyReport();
  for (const { session, ...lists } of facts) {
    const turns = [...lists.turns];
    const agentCalls = [...lists.agentCalls];
    do {
      const isFull = (["sessions", "turns", "agentCalls"] as const).some(
        (list) => report[list].length >= LIMITS[list],
      );
      if (isFull) {
        yield report;
        report = emptyReport();
      }
      report.sessions.push(session);
      report.turns.push(...turns.splice(0, LIMITS.turns - report.turns.length));
      report.agentCalls.push(...agentCalls.splice(0, LIMITS.agentCalls - report.agentCalls.length));
    } while (turns.length > 0 || agentCalls.length > 0);
  }
  if (report.sessions.length > 0) yield report;
}
