/*
 * Tracks how each edition of a member is being composed: its status, attempts, checkpoints and
 * incidents. Opening an execution hands out a fresh lease token, and reading or updating finds the
 * row by that token, so a newer opening shuts out the earlier holder. Updates extend the lease
 * while the execution runs and change nothing once it has ended. Completion adds a notice and
 * drops the checkpoints; a withdrawal of sources drops them earlier.
 */
import { randomUUID } from "node:crypto";
import type {
  TodayBriefExecutionCommand,
  TodayBriefExecutionProgress,
  TodayBriefExecutionState,
} from "@corvane/client-sdk/controlPlane/operations/todayBriefExecutions.ts";
import type { TodayBriefEditionKind } from "@corvane/client-sdk/todayHome/briefBatches.ts";
import type {
  OpenedTodayBriefExecution,
  TodayBriefExecutionOpening,
} from "@corvane/client-sdk/todayHome/brief/editions.ts";
import { ApiError, type ControlPlane } from "../../module.ts";
import type { TodayMember } from "../changes.ts";
import type { BriefSourceWithdrawal } from "../services.ts";
import { addNotice } from "./notices.ts";

/**
 * The composition of an edition, stage by stage. One desktop holds its lease and may write; after a kill, the next
 * start goes on from the last checkpoint.
 */
export const executionsMigration = `
  CREATE TABLE today_brief_executions (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    edition TEXT NOT NULL,
    locale TEXT NOT NULL,
    kind TEXT NOT NULL,
    local_date TEXT NOT NULL,
    status TEXT NOT NULL,
    attempts INTEGER NOT NULL,
    maximum_attempts INTEGER NOT NULL,
    desktop_id TEXT NOT NULL,
    lease_token TEXT NOT NULL,
    lease_until INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (workspace_id, actor_id, edition, locale),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT;
  CREATE TABLE today_brief_checkpoints (
    execution_id TEXT NOT NULL REFERENCES today_brief_executions ON DELETE CASCADE,
    stage TEXT NOT NULL,
    signature TEXT NOT NULL,
    value TEXT NOT NULL,
    PRIMARY KEY (execution_id, stage)
  ) STRICT;
  CREATE TABLE today_brief_incidents (
    id INTEGER PRIMARY KEY,
    execution_id TEXT NOT NULL REFERENCES today_brief_executions ON DELETE CASCADE,
    attempt INTEGER NOT NULL,
    action TEXT NOT NULL,
    stage TEXT NOT NULL,
    code TEXT,
    details TEXT,
    recorded_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX today_brief_incidents_by_execution ON today_brief_incidents (execution_id, id)`;

/** Longer than a page may be busy between two reports. */
const LEASE_MS = 60_000;
const KEPT_MS = 7 * 24 * 60 * 60_000;
/**
 * For one round: a new execution starts at attempt 1 of 3, and resuming an ended one raises its
 * maximum by 3.
 */
const ATTEMPTS = 3;
/**
 * Different stages of one execution. Writing a known stage again is possible even at the limit.
 */
const MAX_STAGES = 60;
const MAX_INCIDENTS = 200;
/**
 * Characters of the JSON text, not bytes.
 */
const MAX_DETAILS_LENGTH = 10_000;

/**
 * Sent to the desktop among the limits; nothing here counts the cards.
 */
const MINIMUM_CARDS: Readonly<Record<TodayBriefEditionKind, number>> = { morning: 5, evening: 4, welcome: 3 };

interface StoredExecution {
  readonly id: string;
  readonly kind: TodayBriefEditionKind;
  readonly localDate: string;
  readonly status: TodayBriefExecutionProgress["status"];
  readonly attempts: number;
  readonly maximumAttempts: number;
  readonly desktopId: string;
  readonly leaseToken: string;
  readonly leaseUntil: number;
}

/**
 * Leaves out the desktop id and the lease token, so neither goes back with an ordinary answer.
 */
const progressOf = ({
  id,
  kind,
  localDate,
  status,
  attempts,
  maximumAttempts,
  leaseUntil,
}: StoredExecution): TodayBriefExecutionProgress => ({
  id,
  kind,
  localDate,
  status,
  attempts,
  limits: { minimumCards: MINIMUM_CARDS[kind], maximumAttempts },
  leaseUntil: new Date(leaseUntil).toISOString(),
});

function stateOf({ sql }: ControlPlane, execution: StoredExecution): TodayBriefExecutionState {
  const rows = sql.all`SELECT stage, signature, value FROM today_brief_checkpoints
    WHERE execution_id = ${execution.id}`;
  // The values were stored as JSON text by saveCheckpoint, so parsing gives back what the desktop
  // sent.
  const checkpoints = rows.map(({ stage, signature, value }) => [
    stage,
    { signature, value: JSON.parse(value as string) },
  ]);
  return { ...progressOf(execution), checkpoints: Object.fromEntries(checkpoints) };
}

export const openExecution = (
  plane: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  { kind, localDate, locale, desktopId, mode }: TodayBriefExecutionOpening,
): OpenedTodayBriefExecution =>
  plane.transaction(() => {
    const { sql } = plane;
    const now = plane.now();
    // There is one welcome, whatever the day.
    const edition = kind === "welcome" ? kind : `${kind}:${localDate}`;
    // These four columns are unique together, so there is at most one row, for example for
    // "morning:2026-05-04" in "en-US".
    const found = sql.get`SELECT id, status, attempts, desktop_id AS desktopId, lease_until AS leaseUntil
      FROM today_brief_executions
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND edition = ${edition} AND locale = ${locale}` as
      | Pick<StoredExecution, "id" | "status" | "attempts" | "desktopId" | "leaseUntil">
      | undefined;
    // Comes before any look at the mode, so not even a restart takes a running edition from
    // another desktop. A lease that ends at this very moment is free.
    if (found?.status === "running" && found.leaseUntil > now && found.desktopId !== desktopId)
      return { outcome: "busy", leaseUntil: new Date(found.leaseUntil).toISOString() };
    // A running execution with an expired lease passes on to the resumption below and needs no
    // mode.
    if (found && found.status !== "running" && !mode) return { outcome: "ended", status: found.status };

    sql.run`DELETE FROM today_brief_executions
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND updated_at < ${now - KEPT_MS}`;
    // Replaces the stored token on resumption, which is what makes commands with the old one fail.
    const leaseToken = randomUUID();
    const isResumed = found !== undefined && mode !== "restart";
    if (isResumed) {
      // One that had failed gets as many attempts as a new one; what it has left over is tried again.
      const isNewRound = found.status !== "running";
      // Cancelled at attempt 1 of 3, it resumes at 2 of 6. Taken over while still running, it
      // stays at 1 of 3, as a change of desktop is no new attempt.
      const attempts = found.attempts + Number(isNewRound);
      sql.run`UPDATE today_brief_executions SET status = 'running', local_date = ${localDate},
        attempts = ${attempts}, maximum_attempts = maximum_attempts + ${isNewRound ? ATTEMPTS : 0},
        desktop_id = ${desktopId}, lease_token = ${leaseToken}, lease_until = ${now + LEASE_MS}, updated_at = ${now}
        WHERE id = ${found.id}`;
    } else {
      // Needed before the insert, which would otherwise break the unique key. Checkpoints and
      // incidents go with the row by cascade.
      if (found) sql.run`DELETE FROM today_brief_executions WHERE id = ${found.id}`;
      // There is no column list, so the values must keep the order of the columns in the
      // migration.
      sql.run`INSERT INTO today_brief_executions VALUES (${randomUUID()}, ${workspaceId}, ${actorId}, ${edition},
        ${locale}, ${kind}, ${localDate}, 'running', 1, ${ATTEMPTS}, ${desktopId}, ${leaseToken}, ${now + LEASE_MS},
        ${now})`;
    }
    // Read back, as the attempts, the maximum and a new id are settled only in the database.
    const opened = requireByLease(plane, { workspaceId, actorId }, leaseToken);
    return { outcome: "opened", ref: { id: opened.id, leaseToken }, state: stateOf(plane, opened) };
  });

type Member = Pick<TodayMember, "workspaceId" | "actorId">;

/** Whoever has lost the lease learns only that. */
function requireByLease({ sql }: ControlPlane, { workspaceId, actorId }: Member, leaseToken: string) {
  // The end of the lease is not checked: as long as no other opening has replaced the token, a
  // desktop that reports late may go on and extends its lease by that. The token alone isn't
  // enough, since the row must also belong to this member and workspace.
  const row = sql.get`SELECT id, kind, local_date AS localDate, status, attempts,
      maximum_attempts AS maximumAttempts, desktop_id AS desktopId, lease_token AS leaseToken,
      lease_until AS leaseUntil
    FROM today_brief_executions
    WHERE lease_token = ${leaseToken} AND workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  if (!row) throw new ApiError(409, "TODAY_BRIEF_LEASE_LOST");
  return row as unknown as StoredExecution;
}

function requireExecution(plane: ControlPlane, member: Member, id: string, leaseToken: string) {
  const execution = requireByLease(plane, member, leaseToken);
  // A valid token for another execution gets the same error as a lost lease.
  if (execution.id !== id) throw new ApiError(409, "TODAY_BRIEF_LEASE_LOST");
  return execution;
}

export const readExecution = (
  plane: ControlPlane,
  member: Member,
  id: string,
  leaseToken: string,
): TodayBriefExecutionState => stateOf(plane, requireExecution(plane, member, id, leaseToken));

function saveCheckpoint({ sql }: ControlPlane, id: string, stage: string, signature: string, value: unknown) {
  // Leaves out the stage being written, so replacing it passes with 60 stages stored, while a 61st
  // different one is refused.
  const { total } = sql.get`SELECT count(*) AS total FROM today_brief_checkpoints
    WHERE execution_id = ${id} AND stage <> ${stage}` as { total: number };
  if (total >= MAX_STAGES) throw new ApiError(409, "TODAY_BRIEF_CHECKPOINTS_EXCEEDED");
  // An undefined value becomes JSON null. JSON.stringify would otherwise return undefined, and the
  // column takes no NULL.
  sql.run`INSERT OR REPLACE INTO today_brief_checkpoints
    VALUES (${id}, ${stage}, ${signature}, ${JSON.stringify(value ?? null)})`;
}

interface Incident {
  readonly action: "repair" | "skip" | "failure";
  readonly stage: string;
  readonly failure?: { readonly code: string; readonly details: object };
}

/** For whoever asks why an edition has few cards. */
function recordIncident(
  { sql, now }: ControlPlane,
  { id, attempts }: StoredExecution,
  { action, stage, failure }: Incident,
): void {
  // Details that are too long are replaced by an empty object and not cut, as a cut text would no
  // longer be JSON.
  const details = JSON.stringify(failure?.details ?? {});
  sql.run`INSERT INTO today_brief_incidents (execution_id, attempt, action, stage, code, details, recorded_at)
    VALUES (${id}, ${attempts}, ${action}, ${stage}, ${failure?.code ?? null},
      ${details.length > MAX_DETAILS_LENGTH ? "{}" : details}, ${now()})`;
  // The offset skips the newest 200 rows. With 201 it finds the oldest one, which is deleted; with
  // 200 or fewer it finds none, the comparison is with NULL and nothing goes.
  sql.run`DELETE FROM today_brief_incidents WHERE execution_id = ${id} AND id <= (
    SELECT id FROM today_brief_incidents WHERE execution_id = ${id}
    ORDER BY id DESC LIMIT 1 OFFSET ${MAX_INCIDENTS})`;
}

export const updateExecution = (
  plane: ControlPlane,
  member: TodayMember,
  id: string,
  leaseToken: string,
  command: TodayBriefExecutionCommand,
): TodayBriefExecutionProgress =>
  plane.transaction(() => {
    const { sql } = plane;
    const execution = requireExecution(plane, member, id, leaseToken);
    // Only these two can change through a command. They are adjusted here and written once, after
    // the switch.
    let { status, attempts } = execution;
    // Work that was under way when it ended learns so from the status, and changes nothing.
    if (status !== "running") return progressOf(execution);
    switch (command.action) {
      case "checkpoint":
        saveCheckpoint(plane, id, command.stage, command.signature, command.value);
        break;
      case "repair":
      case "skip":
      case "failure":
        recordIncident(plane, execution, command);
        break;
      case "next-attempt":
        // At attempt 3 of 3 the command fails before the update, so it doesn't extend the lease
        // either.
        if (attempts >= execution.maximumAttempts) throw new ApiError(409, "BUDGET_EXHAUSTED");
        attempts += 1;
        break;
      case "finish":
        status = command.status;
        // Other ways of ending keep the checkpoints, so that a resumption can go on from them. As
        // an ended execution returns early above, the notice is added once in a round.
        if (status === "completed") {
          addNotice(plane, member, execution);
          // The edition is stored: nobody goes on from here, and they quote the member's sources.
          sql.run`DELETE FROM today_brief_checkpoints WHERE execution_id = ${id}`;
        }
        break;
      // Nothing of its own to do: the update below extends the lease for every command that gets
      // this far.
      case "renew":
    }
    const now = plane.now();
    sql.run`UPDATE today_brief_executions SET status = ${status}, attempts = ${attempts},
      lease_until = ${now + LEASE_MS}, updated_at = ${now} WHERE id = ${id}`;
    // Built from the values just written and not read again, so a column added to the update must
    // be added here too.
    return progressOf({ ...execution, status, attempts, leaseUntil: now + LEASE_MS });
  });

/**
 * For sources that the member has withdrawn: an edition whose checkpoints hold one of these texts is written from the
 * beginning. Without texts, every edition is. Returns the workspaces of these editions.
 */
export function forgetCheckpoints(
  { sql }: ControlPlane,
  { tenantId, workspaceId, actorId }: BriefSourceWithdrawal["member"],
  mentions: readonly string[] = [""],
): readonly string[] {
  // One row for each execution, however many of its checkpoints hold a text. Without a
  // workspaceId, all of the actor's workspaces in the tenant are searched.
  const found = sql.all`SELECT DISTINCT execution_id AS id, workspace_id AS workspaceId
    FROM today_brief_checkpoints JOIN today_brief_executions ON id = execution_id
    WHERE actor_id = ${actorId} AND workspace_id IN (SELECT id FROM workspaces WHERE tenant_id = ${tenantId})
      AND ifnull(${workspaceId ?? null}, workspace_id) = workspace_id
      AND EXISTS (SELECT 1 FROM json_each(${JSON.stringify(mentions)}) AS text
        WHERE instr(today_brief_checkpoints.value, text.value) > 0)`;
  // All stages go, not only the one with the text, as others may rest on it. The execution keeps
  // its status, attempts and lease.
  for (const { id } of found)
    sql.run`DELETE FROM today_brief_checkpoints WHERE execution_id = ${id as string}`;
  // A workspace appears twice if two of its editions were affected, so a caller that wants each
  // once has to collect them in a set.
  return found.map((row) => row["workspaceId"] as string);
}
