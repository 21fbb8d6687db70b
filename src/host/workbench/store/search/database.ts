import { rmSync, statfsSync } from "node:fs";
import path from "node:path";
import { sha256Bytes } from "../../../files/digests.ts";
import { hasCode } from "../../../files/durable.ts";
import type { SessionFolder } from "../folder.ts";
import { createPrivately } from "../index/database.ts";
import { sqliteKind } from "../indexFailures.ts";

/**
 * The search index has a file of its own beside the index. It holds nothing that cannot be read again from
 * the conversations: a damaged one, or one of another release, is discarded and rebuilt.
 */
const FILE = "search.sqlite3";

const EDITION = 3;
/** Not every language has the same small letters, and texts are compared in those. */
const VERSION = Number.parseInt(sha256Bytes(`${EDITION} ${"IÌ".toLocaleLowerCase()}`).slice(0, 7), 16);

/**
 * Parts of texts are numbered in blocks, each of which belongs to one conversation. Statements spell the
 * size out, or their index would not be used.
 */
export const BLOCK_SIZE = 32;

const tokens = "tokens, content = '', contentless_delete = 1, detail = none, tokenize = 'ascii'";

const TABLES = `
  CREATE TABLE IF NOT EXISTS search.sessions (
    number INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    -- How much of the conversation is here: its log up to this place.
    revision INTEGER NOT NULL,
    generation INTEGER,
    log_end INTEGER NOT NULL,
    -- Nothing for a conversation that searches don't show.
    workspace_id TEXT,
    updated_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS search.sessions_newest ON sessions (workspace_id, updated_at DESC);
  CREATE TABLE IF NOT EXISTS search.summaries (
    session INTEGER PRIMARY KEY,
    created_at INTEGER NOT NULL,
    title TEXT NOT NULL,
    prompt TEXT NOT NULL
  ) STRICT;
  CREATE VIRTUAL TABLE IF NOT EXISTS search.titles USING fts5 (${tokens});

  CREATE TABLE IF NOT EXISTS search.blocks (
    number INTEGER PRIMARY KEY,
    session INTEGER NOT NULL,
    parts INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS search.blocks_of_session ON blocks (session);
  CREATE INDEX IF NOT EXISTS search.blocks_with_room ON blocks (session) WHERE parts < 32;
  CREATE TABLE IF NOT EXISTS search.parts (
    number INTEGER PRIMARY KEY,
    session INTEGER NOT NULL,
    sequence INTEGER NOT NULL,
    is_message INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS search.parts_of_entry ON parts (session, sequence);
  CREATE VIRTUAL TABLE IF NOT EXISTS search.texts USING fts5 (${tokens});
  -- With the usual 4, years of conversations would be rewritten once more often while they are indexed.
  INSERT INTO search.texts (texts, rank) VALUES ('automerge', 8);

  PRAGMA search.user_version = ${VERSION};
`;

/** SQLite's codes by what they mean for the search index, whatever words come with them. */
const DAMAGED = [11, 26];
const UNUSABLE = { busy: 5, readOnly: 8, ioError: 10, full: 13, cannotOpen: 14 };
const NO_ROOM = "WORKBENCH_SEARCH_INDEX_NO_ROOM";
const OTHER_RELEASE = "WORKBENCH_SEARCH_INDEX_OTHER_RELEASE";

const isUseless = (failure: unknown): boolean =>
  DAMAGED.includes(sqliteKind(failure)) || (failure as Error).message === OTHER_RELEASE;

/** Whether there can be no search index for now. */
export const isUnusable = (failure: unknown): boolean =>
  Object.values(UNUSABLE).includes(sqliteKind(failure)) ||
  hasCode(failure, "ENOSPC", "EACCES", "EROFS") ||
  (failure as Error).message === NO_ROOM;

/** The last of the disk is for the conversations themselves. */
const SPARE_BYTES = 500 * 2 ** 20;

export function assertRoom({ root }: SessionFolder): void {
  const { bavail, bsize } = statfsSync(root);
  if (bavail * bsize < SPARE_BYTES) throw new Error(NO_ROOM);
}

const attached = new WeakSet<SessionFolder>();

function attach(folder: SessionFolder): void {
  const { database, root } = folder;
  const file = path.join(root, FILE);
  createPrivately(file);
  database.prepare("ATTACH ? AS search").run(file);
  try {
    database.exec("PRAGMA search.journal_mode = WAL; PRAGMA search.synchronous = NORMAL");
    const version = database.prepare("PRAGMA search.user_version").get()?.user_version;
    if (version === 0) inTransaction(folder, () => database.exec(TABLES));
    else if (version !== VERSION) throw new Error(OTHER_RELEASE);
    attached.add(folder);
  } catch (failure) {
    database.exec("DETACH search");
    throw failure;
  }
}

function replace(folder: SessionFolder): void {
  const { database, root } = folder;
  if (attached.delete(folder)) database.exec("DETACH search");
  for (const suffix of ["", "-wal", "-shm"]) rmSync(path.join(root, `${FILE}${suffix}`), { force: true });
  attach(folder);
}

/** Sees one state of the conversations, and writes to the search index only. */
export function inTransaction<Result>({ database }: SessionFolder, work: () => Result): Result {
  database.exec("BEGIN");
  try {
    const result = work();
    database.exec("COMMIT");
    return result;
  } finally {
    if (database.isTransaction) database.exec("ROLLBACK");
  }
}

/** Works with the search index, and once more with a new one if it turns out to be useless. */
export function withSearchIndex<Result>(folder: SessionFolder, work: () => Result): Result {
  const { database } = folder;
  // Readers come with a transaction, in which no file can be added.
  if (database.isTransaction) database.exec("COMMIT");
  try {
    if (!attached.has(folder)) attach(folder);
    return work();
  } catch (failure) {
    if (!isUseless(failure)) throw failure;
    replace(folder);
    return work();
  }
}
