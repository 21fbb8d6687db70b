/*
 * Keeps conversations, their messages and the messages' files in SQLite and turns the rows into
 * typed records. The select functions take whatever follows WHERE as a fragment, so callers bring
 * their own conditions, order and limit; requireConversation adds the condition that the caller
 * owns the row. New messages get their number from a counter on the conversation's row, which
 * makes appendMessage the place where order arises. Deleting a conversation cascades to messages
 * and files, and a trigger notes its executions as forgotten.
 */
import type { ConversationContext, ConversationMessage } from "@corvane/client-sdk/conversations/records.ts";
import { storedUserText } from "@corvane/client-sdk/text/namedAddresses.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { newId } from "../ids.ts";
import { allRows, fragment, type Fragment } from "../storage/fragments.ts";

/**
 * The order matters: the database records how many migrations of a module have run, not which. A
 * database at 3 runs just the fourth, so new ones belong at the end, and editing one that has run
 * changes nothing there.
 */
export const conversationMigrations = {
  "create-conversations": `
    CREATE TABLE conversations (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      actor_id TEXT NOT NULL,
      worker_id TEXT NOT NULL,
      title TEXT NOT NULL,
      version INTEGER NOT NULL DEFAULT 1,
      latest_sequence INTEGER NOT NULL DEFAULT 0,
      read_sequence INTEGER NOT NULL DEFAULT 0,
      answered_sequence INTEGER NOT NULL DEFAULT 0,
      hidden_version INTEGER NOT NULL DEFAULT 0,
      muted INTEGER NOT NULL DEFAULT 0,
      -- The execution that answers.
      attempt_id TEXT UNIQUE,
      runtime_id TEXT,
      updated_at INTEGER NOT NULL,
      FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
    ) STRICT;
    CREATE INDEX conversations_in_order ON conversations (workspace_id, actor_id, updated_at, id);
    CREATE TABLE conversation_messages (
      conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
      sequence INTEGER NOT NULL,
      id TEXT NOT NULL UNIQUE,
      client_message_id TEXT,
      role TEXT NOT NULL,
      text TEXT NOT NULL,
      state TEXT NOT NULL,
      context TEXT NOT NULL,
      failure_reason TEXT,
      created_at INTEGER NOT NULL,
      PRIMARY KEY (conversation_id, sequence),
      UNIQUE (conversation_id, client_message_id)
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE conversation_files (
      conversation_id TEXT NOT NULL,
      sequence INTEGER NOT NULL,
      position INTEGER NOT NULL,
      file_id TEXT NOT NULL,
      PRIMARY KEY (conversation_id, sequence, position),
      FOREIGN KEY (conversation_id, sequence) REFERENCES conversation_messages ON DELETE CASCADE
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX conversation_files_by_file ON conversation_files (file_id)`,
  "note-who-wrote": "ALTER TABLE conversation_messages ADD COLUMN user_text TEXT",
  // Many end with a membership.
  "forget-executions": `
    CREATE TRIGGER forget_executions_of_conversation AFTER DELETE ON conversations BEGIN
      INSERT OR IGNORE INTO forgotten_executions SELECT id FROM executions WHERE source_id = OLD.id;
      DELETE FROM events WHERE envelope ->> 'aggregateId' = OLD.id;
    END;
    INSERT OR IGNORE INTO forgotten_executions SELECT id FROM executions
      WHERE record ->> '$.source.type' = 'CONVERSATION' AND source_id NOT IN (SELECT id FROM conversations)`,
  // With which a single message is deleted.
  "note-executions": "ALTER TABLE conversation_messages ADD COLUMN attempt_id TEXT",
};

/**
 * The names come from the aliases in selectConversations, and the cast there checks nothing, so a
 * new field needs its column in that query too.
 */
export interface StoredConversation {
  readonly id: string;
  readonly workspaceId: string;
  readonly actorId: string;
  readonly workerId: string;
  readonly title: string;
  readonly version: number;
  /**
   * The last number given out. It stays when that message is deleted, so it can be higher than
   * that of any message left.
   */
  readonly latestSequence: number;
  readonly readSequence: number;
  /** Messages up to here have been answered, or are being answered. */
  readonly answeredSequence: number;
  /**
   * Goes up by one with each request that deletes messages, however many it names.
   */
  readonly hiddenVersion: number;
  readonly muted: number;
  /**
   * Unique among conversations, and null while none is linked.
   */
  readonly attemptId: string | null;
  /**
   * Replaced with every message the member sends, so it is that of the latest sending computer.
   */
  readonly runtimeId: string | null;
  /**
   * Set on creation and by appendMessage; lists are sorted by it.
   */
  readonly updatedAt: number;
}

export interface StoredMessage {
  readonly conversationId: string;
  readonly sequence: number;
  readonly id: string;
  /**
   * Unique within the conversation. SQLite doesn't count nulls as equal, so any number of messages
   * can go without one.
   */
  readonly clientMessageId: string | null;
  readonly role: ConversationMessage["role"];
  readonly text: string;
  /** What its member has typed of it, unless that is all and names no address. */
  readonly userText?: string | undefined;
  readonly state: ConversationMessage["state"];
  readonly context: readonly ConversationContext[];
  readonly failureReason: string | null;
  readonly createdAt: number;
  readonly attemptId: string | null;
}

export const selectConversations = (plane: ControlPlane, rest: Fragment): StoredConversation[] =>
  allRows(
    plane,
    fragment`SELECT id, workspace_id AS workspaceId, actor_id AS actorId, worker_id AS workerId, title, version,
      latest_sequence AS latestSequence, read_sequence AS readSequence, answered_sequence AS answeredSequence,
      hidden_version AS hiddenVersion, muted, attempt_id AS attemptId, runtime_id AS runtimeId,
      updated_at AS updatedAt FROM conversations WHERE ${rest}`,
  ) as unknown as StoredConversation[];

/**
 * The column names carry no table, so in a join no other table may have columns of these names.
 */
export const isOwn = ({ workspaceId, actorId }: Pick<WorkspaceCaller, "workspaceId" | "actorId">) =>
  fragment`workspace_id = ${workspaceId} AND actor_id = ${actorId}`;

/**
 * Also the answer for a conversation that belongs to somebody else, which thus looks the same as
 * one that doesn't exist.
 */
export const conversationNotFound = () => new ApiError(404, "CONVERSATION_NOT_FOUND");

/** A conversation is its member's alone. */
export function requireConversation(
  plane: ControlPlane,
  caller: Pick<WorkspaceCaller, "workspaceId" | "actorId">,
  id: string,
): StoredConversation {
  const [conversation] = selectConversations(plane, fragment`id = ${id.toLowerCase()} AND ${isOwn(caller)}`);
  if (!conversation) throw conversationNotFound();
  return conversation;
}

/**
 * The context is stored as JSON and parsed here. A null userText becomes undefined, as its
 * optional type wants, while the other empty columns stay null.
 */
export const selectMessages = (plane: ControlPlane, rest: Fragment): StoredMessage[] =>
  allRows(
    plane,
    fragment`SELECT conversation_id AS conversationId, sequence, id, client_message_id AS clientMessageId, role,
      text, state, context, failure_reason AS failureReason, created_at AS createdAt, user_text AS userText,
      attempt_id AS attemptId
      FROM conversation_messages WHERE ${rest}`,
  ).map(
    ({ userText, ...row }) =>
      ({
        ...row,
        context: JSON.parse(row["context"] as string) as unknown,
        userText: userText ?? undefined,
      }) as unknown as StoredMessage,
  );

export const fileIdsOf = ({ sql }: ControlPlane, conversationId: string, sequence: number): string[] =>
  sql.all`SELECT file_id FROM conversation_files WHERE conversation_id = ${conversationId}
    AND sequence = ${sequence} ORDER BY position`.map((row) => row["file_id"] as string);

/**
 * What may be omitted is filled in by appendMessage: an empty context, the present time, and null
 * for the rest.
 */
export type NewMessage = Pick<StoredMessage, "role" | "text" | "state"> &
  Partial<Pick<StoredMessage, "userText" | "clientMessageId" | "context" | "failureReason" | "createdAt">> & {
    /** The execution whose answer or question it is. */
    readonly attemptId?: string;
    readonly fileIds: readonly string[];
  };

/** Returns the message's place in the conversation. */
export function appendMessage(
  { sql, now }: ControlPlane,
  { id: conversationId }: Pick<StoredConversation, "id">,
  message: NewMessage,
): number {
  // Several writes follow without a transaction of their own, so the caller has to hold one, as
  // send does.
  const { role, text, state, clientMessageId = null, context = [], failureReason = null } = message;
  const { createdAt = now() } = message;
  // Raises the counter and reads it in one statement. The highest existing number plus one
  // wouldn't do: if 3 of 1 to 3 is deleted, the next message must be 4, because a second 3 would
  // already count as read for a member who had read that far.
  const counted = sql.get`UPDATE conversations SET latest_sequence = latest_sequence + 1, updated_at = ${now()}
    WHERE id = ${conversationId} RETURNING latest_sequence AS sequence`;
  const sequence = Number(counted?.["sequence"]);
  // Names no columns, so the values must keep the table's order, with the two columns added by
  // later migrations last.
  sql.run`INSERT INTO conversation_messages VALUES (${conversationId}, ${sequence}, ${newId()}, ${clientMessageId},
    ${role}, ${text}, ${state}, ${JSON.stringify(context)}, ${failureReason}, ${createdAt},
    ${storedUserText(message) ?? null}, ${message.attemptId ?? null})`;
  // Comes after the message because the file rows refer to it. The index becomes the position by
  // which fileIdsOf sorts.
  message.fileIds.forEach((fileId, position) => {
    sql.run`INSERT INTO conversation_files VALUES (${conversationId}, ${sequence}, ${position}, ${fileId})`;
  });
  return sequence;
}
