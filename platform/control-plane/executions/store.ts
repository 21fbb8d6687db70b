import {
  isTerminalExecutionState,
  type ExecutionRecord,
  type ExecutionState,
} from "@corvane/client-sdk/executions/records.ts";
import type {
  ClaimOrder,
  LeaseDirectives,
  LeaseOutcome,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { appendEvent } from "../events/eventLog.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import type { ServiceKey } from "../services.ts";
import { allRows, fragment, joinFragments, type Fragment, type Row } from "../storage/fragments.ts";
import {
  executionObservers,
  executionRestrictions,
  type ExecutionFilter,
  type ExecutionTask,
  type HumanAnswer,
} from "./services.ts";

export interface Lease {
  readonly id: string;
  readonly registrationId: string;
  readonly tokenHash: string;
  readonly order?: ClaimOrder | undefined;
  /** Its agent knows what people had said until then. */
  readonly claimedAt?: string;
  expiresAt: number;
  /** How often in a row its worker was found silent while the desktop was there. */
  silentLooks?: number;
  /** Of the last report that was applied. */
  sequence: number;
  directives: LeaseDirectives;
}

export interface Control {
  readonly locale: Locale;
  readonly timeoutMs: number;
  readonly queueTimeoutMs: number;
  /** When the present state has lasted too long. */
  deadline?: number | undefined;
  /** Until when it may wait for a worker, should the one that has taken it never begin. */
  queuedUntil?: number | undefined;
  /** The running time that was left when the wait for an approval began. */
  remainingMs?: number | undefined;
  /** A digest of the step that the agent waits to be allowed. */
  awaitedStep?: string | undefined;
  /** Somebody has allowed this step after the agent had given up its place. It holds once, when the agent comes back to it. */
  allowedStep?: { readonly step: string; readonly approvalId: string } | undefined;
  /** The execution that has to succeed first. The time in the queue counts from then. */
  waitsFor?: string | undefined;
  lease?: Lease | undefined;
  /** The agent session to go on with, and the answer that it waits for once there is one. */
  resume?: {
    readonly sessionId: string;
    readonly knowsUntil?: string | undefined;
    readonly answeredAt?: number;
  } & Partial<HumanAnswer>;
  /** How its digital employee wants to end or go on, while a model judges what people would read of it. */
  unchecked?: { readonly outcome: LeaseOutcome; readonly words: string; readonly since: number } | undefined;
  /** What it was told when its reply was rejected, which it writes once more. */
  revision?: string | undefined;
  lostLeases: number;
  /** It may have acted outside its folder, so it is never restarted by itself. */
  hasEffects: boolean;
  /** The request was taken back, so nobody who works there later hears what it has done. */
  readonly isTakenBack?: boolean;
  /** Another computer of its requester may do it. What older versions have queued stays where it is. */
  readonly isMovable?: boolean;
}

/** Loaded, changed and saved within one transaction. */
export interface Execution {
  readonly record: { -readonly [Key in keyof ExecutionRecord]: ExecutionRecord[Key] };
  readonly control: Control;
}

export const REPLY_OWNER = "HUMAN_REQUEST";

export const isoTime = (milliseconds: number): string => new Date(milliseconds).toISOString();

export const recordOf = <Parsed = ExecutionRecord>(row: Row): Parsed =>
  JSON.parse(row["record"] as string) as Parsed;

const executionOf = (row: Row): Execution => ({
  record: recordOf(row),
  control: JSON.parse(row["control"] as string) as Control,
});

/** `clauses` is what follows WHERE. */
export const selectExecutions = (plane: ControlPlane, clauses: Fragment): Execution[] =>
  allRows(plane, fragment`SELECT record, control FROM executions WHERE ${clauses}`).map(executionOf);

export function findExecution({ sql }: ControlPlane, attemptId: string): Execution | undefined {
  const row = sql.get`SELECT record, control FROM executions WHERE id = ${attemptId}`;
  return row && executionOf(row);
}

export const executionNotFound = () => new ApiError(404, "EXECUTION_NOT_FOUND");

export function requireExecution(plane: ControlPlane, attemptId: string): Execution {
  const execution = findExecution(plane, attemptId);
  if (!execution) throw executionNotFound();
  return execution;
}

/** A task that an older version has queued permits nothing. */
export function taskOf({ sql }: ControlPlane, attemptId: string): ExecutionTask {
  const row = sql.get`SELECT task FROM execution_tasks WHERE attempt_id = ${attemptId}`;
  return { userText: "", ...(JSON.parse(row?.["task"] as string) as Omit<ExecutionTask, "userText">) };
}

export const IS_UNFINISHED = fragment`record ->> 'finishedAt' IS NULL`;

export function visibleTo(plane: ControlPlane, actorId: string): Fragment {
  const restrictions = plane.services(executionRestrictions).map((restriction) => restriction(actorId));
  const isShared = joinFragments([fragment`record ->> 'visibility' = 'WORKSPACE'`, ...restrictions], " AND ");
  return fragment`(record ->> 'requesterId' = ${actorId} OR (${isShared}))`;
}

export function filterCondition(plane: ControlPlane, filter: ExecutionFilter): Fragment {
  const { workspaceId, workItemId, workerId, runtimeId, source, states, createdSince } = filter;
  const conditions = [
    fragment`workspace_id = ${workspaceId}`,
    workItemId && fragment`work_item_id = ${workItemId}`,
    workerId && fragment`worker_id = ${workerId}`,
    runtimeId && fragment`runtime_id = ${runtimeId}`,
    source && fragment`source_id = ${source.id} AND record ->> '$.source.type' = ${source.type}`,
    states && fragment`state IN (SELECT value FROM json_each(${JSON.stringify(states)}))`,
    filter.unfinished && IS_UNFINISHED,
    filter.visibleTo && visibleTo(plane, filter.visibleTo),
    createdSince && fragment`record ->> 'createdAt' >= ${isoTime(createdSince)}`,
  ];
  return joinFragments(
    conditions.filter((condition) => typeof condition === "object"),
    " AND ",
  );
}

/** Writes without an event, for changes that no client needs to be notified of. */
export function write({ sql }: ControlPlane, { record, control }: Execution): void {
  const dueAt = Math.min(control.deadline ?? Infinity, control.lease?.expiresAt ?? Infinity);
  // JSON has null for Infinity.
  sql.run`INSERT INTO executions (id, workspace_id, record, control)
    VALUES (${record.id}, ${record.workspaceId}, ${JSON.stringify(record)}, ${JSON.stringify({ ...control, dueAt })})
    ON CONFLICT (id) DO UPDATE SET record = excluded.record, control = excluded.control`;
}

export function save(plane: ControlPlane, execution: Execution, eventType: string, details?: object): void {
  const { record } = execution;
  record.version += 1;
  record.lastActivityAt = isoTime(plane.now());
  write(plane, execution);
  const { id, tenantId, workspaceId, workItemId, workerId, runtimeId, state, logVersion } = record;
  appendEvent(
    plane,
    { tenantId, workspaceId, targetUserId: record.visibility === "PRIVATE" ? record.requesterId : undefined },
    {
      aggregateType: "execution",
      aggregateId: id,
      aggregateVersion: record.version,
      eventType,
      payload: { attemptId: id, workItemId, workerId, runtimeId, state, logVersion, ...details },
    },
  );
}

/** Logs "EXECUTION_" and the state. Observers may change the execution in turn, so do this last. */
export function enterState(plane: ControlPlane, execution: Execution, state: ExecutionState): void {
  const { record } = execution;
  const previous = record.state;
  if (isTerminalExecutionState(previous)) throw new ApiError(409, "EXECUTION_STATE_CONFLICT");
  record.state = state;
  save(plane, execution, `EXECUTION_${state}`);
  tell(plane, execution, executionObservers, previous);
}

/** A failure undoes only the observer's own writes. */
export function tell<More extends readonly unknown[]>(
  plane: ControlPlane,
  { record }: Execution,
  observers: ServiceKey<(execution: ExecutionRecord, ...more: More) => void>,
  ...more: More
): void {
  for (const observe of plane.services(observers)) {
    try {
      plane.transaction(() => observe({ ...record }, ...more));
    } catch (failure) {
      console.error("[control-plane] An execution observer failed.", failure);
    }
  }
}

/** Wakes the worker's keep-alive once the execution is saved. */
export function direct({ control }: Execution, change: Partial<LeaseDirectives>): void {
  if (!control.lease) return;
  const { directives } = control.lease;
  control.lease.directives = { ...directives, ...change, revision: directives.revision + 1 };
}
