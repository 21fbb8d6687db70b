/*
 * Defines the SQLite tables for rooms, participants, messages and files, and the functions that
 * read and write them. The select functions put a condition from the caller behind a fixed column
 * list, and turn JSON columns into objects. The find functions narrow that to one row or
 * undefined. Other conditions, such as `contains` and `isShownTo`, are fragments to be joined into
 * those queries. The SQL functions `composed` and `holds_words` aren't part of SQLite, so the
 * connection must have them registered before the statements that name them run.
 */
import type {
  InvocationPolicy,
  ListedRoom,
  MessageProgress,
  MessageSenderType,
  ParticipantType,
  RoomAnnouncement,
  RoomKind,
  RoomMention,
  RoomMessage,
  RoomRole,
  RoomVisibility,
} from "@corvane/client-sdk/groupChats/records.ts";
import { isShowable, type ImageSize } from "@corvane/client-sdk/files/imageSize.ts";
import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import { readPictureSize } from "../files/pictureSize.ts";
import type { ControlPlane, Migration, WorkspaceCaller } from "../module.ts";
import { allRows, fragment, joinFragments, type Fragment } from "../storage/fragments.ts";
import { searchTextOf } from "./searchText.ts";

/**
 * A function rather than SQL, because `searchTextOf` works out the text in TypeScript. Recalled
 * messages are passed over and keep the column's default.
 */
function addSearchTexts({ database, sql }: ControlPlane): void {
  // SQLite refuses to add a NOT NULL column without a default that isn't null.
  database.exec("ALTER TABLE chat_messages ADD COLUMN search_text TEXT NOT NULL DEFAULT ''");
  // Room by room, so that the rows of one room are read at a time instead of the whole table.
  for (const { id } of sql.all`SELECT id FROM chat_rooms`) {
    // Selects just the columns that `searchTextOf` reads. The cast below hides that the others are
    // absent, so a field that it reads in future has to be added here too.
    const messages = sql.all`SELECT sequence, sender_type AS senderType, sender_id AS senderId,
      sender_name AS senderName, content, details FROM chat_messages
      WHERE room_id = ${id as string} AND recalled_at IS NULL`;
    for (const row of messages) {
      // `searchTextOf` looks into `details.mentions`, which the column holds as JSON text.
      const message = { ...row, details: parsed(row["details"]) } as unknown as StoredMessage;
      // Room and sequence are the primary key, so this changes exactly one row.
      sql.run`UPDATE chat_messages SET search_text = ${searchTextOf(message)}
        WHERE room_id = ${id as string} AND sequence = ${message.sequence}`;
    }
  }
}

/**
 * The entries build on each other in this order: "search-composed-letters" needs the column that
 * "add-search-texts" adds. Null keys don't collide in SQLite's UNIQUE constraints, so any number
 * of rooms may lack a `direct_key`, and any number of messages a `client_message_id`. The triggers
 * chain: a deleted membership removes the group participants, and a removed owner hands the role
 * on. Admins come first, then whoever joined earliest: of a plain member who joined at 10 and an
 * admin who joined at 50, the admin becomes owner.
 */
export const groupChatMigrations: Readonly<Record<string, Migration>> = {
  "create-group-chats": `
    CREATE TABLE chat_rooms (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      kind TEXT NOT NULL,
      -- The two sides of a direct room, which they have only once.
      direct_key TEXT,
      title TEXT NOT NULL,
      description TEXT NOT NULL,
      visibility TEXT NOT NULL,
      invocation_policy TEXT NOT NULL,
      coordinator TEXT,
      version INTEGER NOT NULL DEFAULT 1,
      latest_sequence INTEGER NOT NULL DEFAULT 0,
      pinned_sequence INTEGER,
      announcement TEXT,
      updated_at INTEGER NOT NULL,
      UNIQUE (workspace_id, direct_key)
    ) STRICT;
    CREATE TABLE chat_participants (
      id TEXT PRIMARY KEY,
      room_id TEXT NOT NULL REFERENCES chat_rooms ON DELETE CASCADE,
      workspace_id TEXT NOT NULL,
      type TEXT NOT NULL,
      target_id TEXT NOT NULL,
      name TEXT NOT NULL,
      role TEXT NOT NULL,
      nickname TEXT NOT NULL DEFAULT '',
      muted INTEGER NOT NULL DEFAULT 0,
      pinned INTEGER NOT NULL DEFAULT 0,
      read_sequence INTEGER NOT NULL DEFAULT 0,
      mention_sequence INTEGER NOT NULL DEFAULT 0,
      hidden_version INTEGER NOT NULL DEFAULT 0,
      joined_at INTEGER NOT NULL,
      UNIQUE (room_id, type, target_id)
    ) STRICT;
    CREATE INDEX chat_participants_of_target ON chat_participants (workspace_id, target_id);
    -- Whoever was taken out of a workspace room can't read it like the others.
    CREATE TABLE chat_removals (
      room_id TEXT NOT NULL REFERENCES chat_rooms ON DELETE CASCADE,
      actor_id TEXT NOT NULL,
      PRIMARY KEY (room_id, actor_id)
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE chat_messages (
      room_id TEXT NOT NULL REFERENCES chat_rooms ON DELETE CASCADE,
      sequence INTEGER NOT NULL,
      id TEXT NOT NULL UNIQUE,
      sender_type TEXT NOT NULL,
      sender_id TEXT NOT NULL,
      sender_name TEXT NOT NULL,
      client_message_id TEXT,
      content TEXT NOT NULL,
      reply_to TEXT,
      details TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      recalled_at INTEGER,
      PRIMARY KEY (room_id, sequence),
      UNIQUE (room_id, sender_id, client_message_id)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX chat_messages_to_count ON chat_messages (room_id, sequence, sender_id)
      WHERE recalled_at IS NULL AND sender_type <> 'SYSTEM';
    -- Sequence 0 holds the files of the announcement.
    CREATE TABLE chat_files (
      room_id TEXT NOT NULL REFERENCES chat_rooms ON DELETE CASCADE,
      sequence INTEGER NOT NULL,
      position INTEGER NOT NULL,
      file_id TEXT NOT NULL,
      PRIMARY KEY (room_id, sequence, position)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX chat_files_by_file ON chat_files (file_id);
    CREATE TABLE chat_hidden_messages (
      room_id TEXT NOT NULL REFERENCES chat_rooms ON DELETE CASCADE,
      actor_id TEXT NOT NULL,
      sequence INTEGER NOT NULL,
      PRIMARY KEY (room_id, actor_id, sequence)
    ) STRICT, WITHOUT ROWID;
    -- People keep their direct rooms, should they come back to the workspace.
    CREATE TRIGGER chat_member_left AFTER DELETE ON memberships BEGIN
      DELETE FROM chat_participants WHERE workspace_id = OLD.workspace_id AND target_id = OLD.actor_id
        AND type = 'MEMBER' AND room_id IN (SELECT id FROM chat_rooms WHERE kind = 'GROUP');
    END;
    CREATE TRIGGER chat_owner_left AFTER DELETE ON chat_participants WHEN OLD.role = 'OWNER' BEGIN
      UPDATE chat_participants SET role = 'OWNER' WHERE id = (
        SELECT id FROM chat_participants WHERE room_id = OLD.room_id AND type = 'MEMBER'
        ORDER BY role = 'ADMIN' DESC, joined_at, rowid LIMIT 1);
    END`,
  "add-picture-sizes": "ALTER TABLE chat_files ADD COLUMN picture TEXT",
  // Gives the first participants of a room without sorting all of them.
  "order-participants": "CREATE INDEX chat_participants_in_order ON chat_participants (room_id)",
  "add-search-texts": addSearchTexts,
  "search-composed-letters":
    "UPDATE chat_messages SET search_text = composed(search_text) WHERE search_text <> composed(search_text)",
  "note-addressed-members": `ALTER TABLE chat_participants ADD COLUMN addressed_sequence INTEGER NOT NULL DEFAULT 0;
    UPDATE chat_participants SET addressed_sequence = mention_sequence`,
};

/**
 * A row of `chat_rooms`. `selectRooms` casts to this without checking, so its column aliases must
 * match these names.
 */
export interface Room {
  readonly id: string;
  readonly workspaceId: string;
  readonly kind: RoomKind;
  readonly title: string;
  readonly description: string;
  readonly visibility: RoomVisibility;
  readonly invocationPolicy: InvocationPolicy;
  /**
   * Stored as JSON; undefined when the column is null.
   */
  readonly coordinator?: ListedRoom["coordinator"];
  readonly version: number;
  /**
   * Also stands in as the read position of a reader who has no participant row, so that nothing
   * looks unread to them.
   */
  readonly latestSequence: number;
  readonly pinnedSequence: number | null;
  /**
   * The attachments are left out because they lie in `chat_files` under sequence 0.
   */
  readonly announcement?: Omit<RoomAnnouncement, "attachments"> | undefined;
  /**
   * In milliseconds, as the views pass it to `Date`.
   */
  readonly updatedAt: number;
}

/**
 * One target's place in one room. Room, type and target are unique together, so the same target
 * can't be in a room twice.
 */
export interface Participant {
  readonly id: string;
  readonly roomId: string;
  readonly type: ParticipantType;
  readonly targetId: string;
  /** As they were called when they joined. */
  readonly name: string;
  readonly role: RoomRole;
  readonly nickname: string;
  /**
   * 0 or 1, since SQLite has no booleans. The views compare with 1.
   */
  readonly muted: number;
  readonly pinned: number;
  /**
   * Messages with a higher sequence count as unread, except the reader's own, recalled ones and
   * those of the system.
   */
  readonly readSequence: number;
  /**
   * The room is listed as mentioning the member while this is above `readSequence`: 12 against 10
   * does, and reading up to 12 ends it.
   */
  readonly mentionSequence: number;
  /**
   * For participants from before this column existed, it began as a copy of `mentionSequence`.
   */
  readonly addressedSequence: number;
  readonly hiddenVersion: number;
  /**
   * Decides the order of participants, and who follows an owner among members of equal standing.
   */
  readonly joinedAt: number;
}

/** What a message holds besides its text. */
export interface MessageDetails {
  /** What its sender has typed of it, unless that is all and names no address. */
  readonly userText?: string | undefined;
  /**
   * May be absent, which readers take as an empty list.
   */
  readonly mentions?: readonly RoomMention[] | undefined;
  readonly invitation?: RoomMessage["invitation"];
  readonly progress?: MessageProgress | undefined;
  /**
   * In milliseconds, like `createdAt`.
   */
  readonly writtenAt?: number | undefined;
  /**
   * Not passed on to readers once the message is recalled.
   */
  readonly forwardedFrom?: string | undefined;
  readonly textKind?: TextKind | undefined;
}

/**
 * A row of `chat_messages` with its details parsed. The room and the sequence identify it, and so
 * does `id` alone.
 */
export interface StoredMessage {
  readonly roomId: string;
  /**
   * Must not be 0 for a message, since `chat_files` uses that number for the announcement's files.
   */
  readonly sequence: number;
  readonly id: string;
  readonly senderType: MessageSenderType;
  readonly senderId: string;
  readonly senderName: string;
  /**
   * Unique for a sender within a room, so storing the same one twice fails on the constraint.
   */
  readonly clientMessageId: string | null;
  readonly content: string;
  /**
   * The `id` of another message, not its sequence. No foreign key guards it, so a lookup may find
   * nothing.
   */
  readonly replyTo: string | null;
  readonly details: MessageDetails;
  readonly createdAt: number;
  /**
   * A recalled message keeps its row and its sequence. Whoever counts or shows messages has to
   * test this for null.
   */
  readonly recalledAt: number | null;
}

/**
 * Only null becomes undefined. A column missing from the SELECT arrives as undefined, and
 * JSON.parse throws on that.
 */
const parsed = (json: unknown): unknown => (json === null ? undefined : JSON.parse(json as string));

/**
 * `rest` follows directly after WHERE, so it must begin with a condition; ORDER BY or LIMIT may
 * come after it.
 */
export const selectRooms = (plane: ControlPlane, rest: Fragment): Room[] =>
  allRows(
    plane,
    fragment`SELECT id, workspace_id AS workspaceId, kind, title, description, visibility,
      invocation_policy AS invocationPolicy, coordinator, version, latest_sequence AS latestSequence,
      pinned_sequence AS pinnedSequence, announcement, updated_at AS updatedAt FROM chat_rooms WHERE ${rest}`,
  ).map(
    (row) =>
      ({
        ...row,
        coordinator: parsed(row["coordinator"]),
        announcement: parsed(row["announcement"]),
      }) as unknown as Room,
  );

/**
 * The `id` alone would be unique. The second condition makes a room of another workspace look as
 * if it didn't exist.
 */
export const findRoom = (plane: ControlPlane, workspaceId: string, id: string): Room | undefined =>
  selectRooms(plane, fragment`id = ${id} AND workspace_id = ${workspaceId}`)[0];

/**
 * No column here holds JSON, so the rows need no conversion beyond their aliases.
 */
export const selectParticipants = (plane: ControlPlane, rest: Fragment): Participant[] =>
  allRows(
    plane,
    fragment`SELECT id, room_id AS roomId, type, target_id AS targetId, name, role, nickname, muted, pinned,
      read_sequence AS readSequence, mention_sequence AS mentionSequence,
      addressed_sequence AS addressedSequence, hidden_version AS hiddenVersion, joined_at AS joinedAt FROM chat_participants WHERE ${rest}`,
  ) as unknown as Participant[];

/**
 * `rowid` settles the order of those who joined in the same millisecond, so it stays the same
 * between calls.
 */
export const participantsOf = (plane: ControlPlane, { id }: Pick<Room, "id">): Participant[] =>
  selectParticipants(plane, fragment`room_id = ${id} ORDER BY joined_at, rowid`);

/**
 * The unique constraint allows one match at most. Undefined means that the target isn't in the
 * room.
 */
export const findParticipant = (
  plane: ControlPlane,
  roomId: string,
  type: string,
  targetId: string,
): Participant | undefined =>
  selectParticipants(plane, fragment`room_id = ${roomId} AND type = ${type} AND target_id = ${targetId}`)[0];

/**
 * The alias `message` is part of the contract: `isShownTo` refers to it. Recalled messages come
 * too, unless `rest` excludes them.
 */
export const selectMessages = (plane: ControlPlane, rest: Fragment): StoredMessage[] =>
  allRows(
    plane,
    fragment`SELECT room_id AS roomId, sequence, id, sender_type AS senderType, sender_id AS senderId,
      sender_name AS senderName, client_message_id AS clientMessageId, content, reply_to AS replyTo, details,
      created_at AS createdAt, recalled_at AS recalledAt FROM chat_messages AS message WHERE ${rest}`,
  ).map((row) => ({ ...row, details: parsed(row["details"]) }) as unknown as StoredMessage);

/**
 * The room is checked as well, so that access to one room doesn't open a message of another by its
 * `id`.
 */
export const findMessage = (
  plane: ControlPlane,
  roomId: string,
  messageId: string,
): StoredMessage | undefined => selectMessages(plane, fragment`id = ${messageId} AND room_id = ${roomId}`)[0];

/** SQLite takes only so many conditions, and somebody may look for a whole page. */
const MAX_LIKE_WORDS = 20;

/** All words, in any order. `LIKE` is much faster, and leaves few. "%" and "_" stand for themselves. */
export const contains = (column: Fragment, text: string): Fragment =>
  joinFragments(
    [
      ...text
        .split(/\s+/, MAX_LIKE_WORDS)
        .map((word) => fragment`${column} LIKE ${`%${word.replace(/[\\%_]/g, "\\$&")}%`} ESCAPE '\\'`),
      fragment`holds_words(${column}, ${text})`,
    ],
    " AND ",
  );

/**
 * A subquery to put behind IN. The type is needed because uniqueness counts it too: the same
 * target id could stand under another type.
 */
export const ownRoomIds = ({ workspaceId, actorId }: Pick<WorkspaceCaller, "workspaceId" | "actorId">) =>
  fragment`SELECT room_id FROM chat_participants
    WHERE workspace_id = ${workspaceId} AND target_id = ${actorId} AND type = 'MEMBER'`;

/** Leaves out what the member has deleted for themselves. */
export const isShownTo = (
  actorId: string,
) => fragment`NOT EXISTS (SELECT 1 FROM chat_hidden_messages AS hidden
  WHERE hidden.room_id = message.room_id AND hidden.actor_id = ${actorId} AND hidden.sequence = message.sequence)`;

/** With the size of each picture that can be shown. */
export const filesOf = ({ sql }: ControlPlane, roomId: string, sequence: number) =>
  sql.all`SELECT file_id, picture FROM chat_files WHERE room_id = ${roomId} AND sequence = ${sequence}
    ORDER BY position`.map((row) => ({
    fileId: row["file_id"] as string,
    picture: parsed(row["picture"]) as ImageSize | undefined,
  }));

/**
 * Keeps the order in which the files were attached.
 */
export const fileIdsOf = (plane: ControlPlane, roomId: string, sequence: number): string[] =>
  filesOf(plane, roomId, sequence).map(({ fileId }) => fileId);

/**
 * Replaces the whole list of files of a message, or of the announcement with sequence 0. An empty
 * list just removes what was there. These are separate statements, so they hold together only
 * within a transaction of the caller.
 */
export function saveFiles(
  plane: ControlPlane,
  roomId: string,
  sequence: number,
  fileIds: readonly string[],
): void {
  const { sql } = plane;
  // Has to come first: with three files stored, saving two would clash at position 0, and the old
  // third one would otherwise remain.
  sql.run`DELETE FROM chat_files WHERE room_id = ${roomId} AND sequence = ${sequence}`;
  fileIds.forEach((fileId, position) => {
    const size = readPictureSize(plane, fileId);
    // Null for a file without a readable size or with one that can't be shown. `filesOf` gives
    // that back as undefined.
    const picture = size && isShowable(size) ? JSON.stringify(size) : null;
    sql.run`INSERT INTO chat_files (room_id, sequence, position, file_id, picture)
      VALUES (${roomId}, ${sequence}, ${position}, ${fileId}, ${picture})`;
  });
}
