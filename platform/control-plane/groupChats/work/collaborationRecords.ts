import type { CollaborationStart } from "@corvane/client-sdk/controlPlane/operations/groupChatWork.ts";
import type { RoomCollaboration } from "@corvane/client-sdk/groupChats/records.ts";
import type { Omission } from "@corvane/client-sdk/results/omissions.ts";
import type { Requester } from "../../executions/services.ts";
import type { ControlPlane, Migration } from "../../module.ts";
import { allRows, fragment, type Fragment } from "../../storage/fragments.ts";

export const collaborationMigrations: Readonly<Record<string, Migration>> = {
  "create-collaborations": `
    CREATE TABLE chat_collaborations (
      id TEXT PRIMARY KEY,
      room_id TEXT NOT NULL REFERENCES chat_rooms (id) ON DELETE CASCADE,
      source_message_id TEXT NOT NULL,
      actor_id TEXT NOT NULL,
      locale TEXT NOT NULL,
      runtime_id TEXT,
      request TEXT NOT NULL,
      steps TEXT NOT NULL,
      tokens INTEGER NOT NULL,
      state TEXT NOT NULL,
      attempt_id TEXT,
      started_at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX chat_collaborations_by_room ON chat_collaborations (room_id, started_at);
    CREATE INDEX chat_collaborations_by_attempt ON chat_collaborations (attempt_id) WHERE attempt_id IS NOT NULL`,
  "forget-executions-of-deleted-rooms": `
    CREATE TRIGGER forget_executions_of_collaboration AFTER DELETE ON chat_collaborations BEGIN
      INSERT OR IGNORE INTO forgotten_executions SELECT id FROM executions WHERE source_id = OLD.id;
    END;
    INSERT OR IGNORE INTO forgotten_executions SELECT id FROM executions
      WHERE record ->> '$.source.type' = 'GROUP_CHAT_COLLABORATION'
        AND source_id NOT IN (SELECT id FROM chat_collaborations)`,
};

/** Something that one of the room's workers has done for the coordinator. */
interface Step {
  readonly workerId: string;
  readonly name: string;
  readonly task: string;
  /** Absent while it is at it. */
  readonly result?: string;
  /** What the coordinator and the worker could not do, or have left out. */
  readonly omissions?: readonly Omission[];
  /** Theirs, for whoever needs the files. Missing in older ones. */
  readonly attemptIds?: readonly string[];
}

export interface StoredCollaboration {
  readonly id: string;
  readonly roomId: string;
  readonly sourceMessageId: string;
  readonly actorId: string;
  readonly locale: Requester["locale"];
  readonly runtimeId: string | null;
  readonly request: Omit<CollaborationStart, "originAssertion">;
  readonly steps: readonly Step[];
  readonly tokens: number;
  readonly state: "RUNNING" | "COMPLETED" | "FAILED" | "CANCELLED";
  readonly attemptId: string | null;
  readonly startedAt: number;
}

export const selectCollaborations = (plane: ControlPlane, rest: Fragment): StoredCollaboration[] =>
  allRows(
    plane,
    fragment`SELECT id, room_id AS roomId, source_message_id AS sourceMessageId, actor_id AS actorId, locale,
      runtime_id AS runtimeId, request, steps, tokens, state, attempt_id AS attemptId, started_at AS startedAt
      FROM chat_collaborations WHERE ${rest}`,
  ).map(
    (row) =>
      ({
        ...row,
        request: JSON.parse(row["request"] as string),
        steps: JSON.parse(row["steps"] as string),
      }) as unknown as StoredCollaboration,
  );

const MAX_LISTED = 20;

export const listCollaborations = (plane: ControlPlane, roomId: string): RoomCollaboration[] =>
  selectCollaborations(
    plane,
    fragment`room_id = ${roomId} AND state = 'RUNNING' ORDER BY started_at DESC LIMIT ${MAX_LISTED}`,
  ).map(({ id, sourceMessageId, request, state, startedAt }) => ({
    id,
    roomId,
    sourceMessageId,
    prompt: request.prompt,
    state,
    startedAt: new Date(startedAt).toISOString(),
  }));
