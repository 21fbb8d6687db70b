import {
  isSettledExecution,
  type MessageExecutionRecord,
  type MessageExecutionState,
} from "@corvane/client-sdk/groupChats/executions.ts";
import { areAllOff } from "../../executions/computers.ts";
import { ApiError, type ControlPlane, type Migration } from "../../module.ts";
import { allRows, fragment, type Fragment } from "../../storage/fragments.ts";
import { findMembership } from "../../workspaces/membership.ts";
import { isParticipant } from "../access.ts";
import type { Room, StoredMessage } from "../store.ts";
import type { Trigger } from "./triggers.ts";

export const messageExecutionMigrations: Readonly<Record<string, Migration>> = {
  "create-message-executions": `
    CREATE TABLE chat_executions (
      room_id TEXT NOT NULL REFERENCES chat_rooms (id) ON DELETE CASCADE,
      sequence INTEGER NOT NULL,
      source_message_id TEXT NOT NULL UNIQUE,
      actor_id TEXT NOT NULL,
      execution_key TEXT NOT NULL,
      triggers TEXT NOT NULL,
      unasked INTEGER NOT NULL,
      revision INTEGER NOT NULL,
      state TEXT NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (room_id, sequence)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX chat_executions_under_way ON chat_executions (room_id)
      WHERE state IN ('starting', 'running', 'waiting_input');
    -- Apart from the records, which are read several times a second.
    CREATE TABLE chat_execution_snapshots (
      source_message_id TEXT PRIMARY KEY REFERENCES chat_executions (source_message_id) ON DELETE CASCADE,
      snapshot TEXT NOT NULL
    ) STRICT`,
};

/** Of finished executions in a list. */
const MAX_LISTED = 500;

/** A desktop that says nothing for so long has gone for good; if it returns, its updates count again. */
const SILENCE_MS = 2 * 3_600_000;
/** One whose computer sleeps or is off may be back after the weekend. */
const ABSENCE_MS = 7 * 24 * 3_600_000;
/** Agents may think for longer, but then their computer is on. */
const PAUSE_MS = 60_000;

export interface StoredExecution {
  readonly roomId: string;
  readonly workspaceId: string;
  readonly sourceMessageId: string;
  readonly actorId: string;
  readonly executionKey: string;
  readonly triggers: readonly Trigger[];
  readonly unasked: number;
  readonly revision: number;
  readonly state: MessageExecutionState;
  readonly updatedAt: number;
}

const selectExecutions = (plane: ControlPlane, rest: Fragment): StoredExecution[] =>
  allRows(
    plane,
    fragment`SELECT room_id AS roomId, source_message_id AS sourceMessageId, actor_id AS actorId,
      execution_key AS executionKey, triggers, unasked, revision, state, updated_at AS updatedAt,
      (SELECT workspace_id FROM chat_rooms WHERE id = room_id) AS workspaceId
      FROM chat_executions WHERE ${rest}`,
  ).map((row) => ({ ...row, triggers: JSON.parse(row["triggers"] as string) }) as unknown as StoredExecution);

export const findExecution = (
  plane: ControlPlane,
  roomId: string,
  sourceMessageId: string,
): StoredExecution | undefined =>
  selectExecutions(
    plane,
    fragment`room_id = ${roomId} AND source_message_id = ${sourceMessageId.toLowerCase()}`,
  )[0];

export function requireExecution(plane: ControlPlane, roomId: string, sourceMessageId: string) {
  const execution = findExecution(plane, roomId, sourceMessageId);
  if (!execution) throw new ApiError(404, "GROUPCHAT_EXECUTION_NOT_FOUND");
  return execution;
}

export const listExecutions = (plane: ControlPlane, roomId: string): StoredExecution[] => [
  ...selectExecutions(
    plane,
    fragment`room_id = ${roomId} AND state IN ('starting', 'running', 'waiting_input') ORDER BY sequence`,
  ),
  ...selectExecutions(
    plane,
    fragment`room_id = ${roomId} AND state NOT IN ('starting', 'running', 'waiting_input')
      ORDER BY sequence DESC LIMIT ${MAX_LISTED}`,
  ),
];

export function insertExecution(
  plane: ControlPlane,
  room: Room,
  message: Pick<StoredMessage, "id" | "sequence" | "senderId">,
  execution: Pick<StoredExecution, "executionKey" | "triggers"> & { readonly unasked: boolean },
): void {
  const { executionKey, triggers, unasked } = execution;
  plane.sql.run`INSERT INTO chat_executions VALUES (${room.id}, ${message.sequence}, ${message.id},
    ${message.senderId}, ${executionKey}, ${JSON.stringify(triggers)}, ${Number(unasked)}, 0, 'starting',
    ${plane.now()})`;
}

export function saveExecution(
  plane: ControlPlane,
  { sourceMessageId }: StoredExecution,
  { revision, state, snapshot }: Pick<MessageExecutionRecord, "revision" | "state" | "snapshot">,
): void {
  const { sql } = plane;
  sql.run`UPDATE chat_executions SET revision = ${revision}, state = ${state}, updated_at = ${plane.now()}
    WHERE source_message_id = ${sourceMessageId}`;
  sql.run`INSERT INTO chat_execution_snapshots VALUES (${sourceMessageId}, ${snapshot})
    ON CONFLICT DO UPDATE SET snapshot = excluded.snapshot`;
}

export const snapshotOf = ({ sql }: ControlPlane, { sourceMessageId }: StoredExecution): string =>
  (sql.get`SELECT snapshot FROM chat_execution_snapshots WHERE source_message_id = ${sourceMessageId}`?.[
    "snapshot"
  ] as string | undefined) ?? "";

export function executionView(
  plane: ControlPlane,
  execution: StoredExecution,
  viewerId: string,
  snapshot = "",
): MessageExecutionRecord {
  const { sourceMessageId, roomId, workspaceId, actorId, executionKey, revision, updatedAt } = execution;
  const isOwn = actorId === viewerId;
  // A desktop can't report any more to a room that its user has left, or only reads.
  const mayReport = () =>
    isParticipant(plane, roomId, actorId) &&
    findMembership(plane, { actorId }, workspaceId, "MEMBER") !== undefined;
  const isLeft = !isSettledExecution(execution.state) && !mayReport();
  const state = isLeft ? "cancelled" : execution.state;
  const silentMs = state === "waiting_input" || isSettledExecution(state) ? 0 : plane.now() - updatedAt;
  const isAway = silentMs > PAUSE_MS && areAllOff(plane, workspaceId, actorId);
  const isLost = silentMs > (isAway ? ABSENCE_MS : SILENCE_MS);
  return {
    sourceMessageId,
    actorId,
    executionKey: isOwn ? executionKey : null,
    revision,
    state: isLost ? "failed" : state,
    ...(isAway && !isLost && { isAway }),
    unasked: execution.unasked === 1,
    snapshot,
    replies: [],
  };
}
