/*
 * Opens the SQLite file that caches a folder's listing and links, and lays out its tables if the
 * file is new. What it holds can be read from the folder again, so a file of another layout is
 * deleted and a damaged one is renamed, after which a second attempt starts from nothing. Other
 * failures, such as a missing permission, reach the caller and leave the file where it is.
 */
import { mkdirSync, renameSync, rmSync } from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { nameMatchesQuery } from "@corvane/localization/index.ts";
import { hasCode } from "../../files/durable.ts";

/** A cache of the folder: a file of another layout, or of links that were read in another way, is made anew. */
const LAYOUT = 3;

/**
 * The version is set in the same transaction as the tables, so an interrupted creation leaves
 * version 0 and is repeated. In entries_parent, kind <> 'DIRECTORY' is 0 for folders and 1 for
 * files, which sorts folders first. A note stays in entries_unread until linksOf equals its
 * fingerprint, so editing a note puts it back there.
 */
const SCHEMA = `
  CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID, STRICT;
  CREATE TABLE entries (
    path TEXT PRIMARY KEY,
    parentPath TEXT NOT NULL,
    name TEXT NOT NULL,
    kind TEXT NOT NULL,
    size INTEGER NOT NULL,
    modifiedAt TEXT NOT NULL,
    fingerprint TEXT NOT NULL,
    linksOf TEXT NOT NULL DEFAULT '', -- the fingerprint of the text whose links are stored
    pathKey TEXT NOT NULL,
    nameKey TEXT NOT NULL,
    stem TEXT NOT NULL
  ) WITHOUT ROWID, STRICT;
  CREATE INDEX entries_parent ON entries (parentPath, kind <> 'DIRECTORY', nameKey, path);
  CREATE INDEX entries_key ON entries (pathKey, path) WHERE kind <> 'DIRECTORY';
  CREATE INDEX entries_name ON entries (nameKey) WHERE kind <> 'DIRECTORY';
  CREATE INDEX entries_stem ON entries (stem) WHERE kind <> 'DIRECTORY';
  CREATE INDEX entries_kind ON entries (kind);
  CREATE INDEX entries_directories ON entries (nameKey, path) WHERE kind = 'DIRECTORY';
  CREATE INDEX entries_unread ON entries (path) WHERE kind = 'MARKDOWN' AND linksOf <> fingerprint;
  CREATE TABLE directories (path TEXT PRIMARY KEY, complete INTEGER NOT NULL) WITHOUT ROWID, STRICT;
  CREATE TABLE warnings (path TEXT PRIMARY KEY, code TEXT NOT NULL) WITHOUT ROWID, STRICT;
  CREATE TABLE links (
    source TEXT NOT NULL,
    raw TEXT NOT NULL,
    name TEXT NOT NULL, -- what the name of a file that it can mean begins with
    target TEXT,
    PRIMARY KEY (source, raw)
  ) WITHOUT ROWID, STRICT;
  CREATE INDEX links_target ON links (target) WHERE target IS NOT NULL;
  CREATE INDEX links_name ON links (name);
  CREATE TABLE changedNames (name TEXT PRIMARY KEY) WITHOUT ROWID, STRICT;
  PRAGMA user_version = ${LAYOUT}`;

/**
 * Runs outside a transaction, since the journal mode can't change within one. A negative cache
 * size counts KiB, here 8 MiB; the busy timeout is 3 seconds.
 */
const SETTINGS = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  PRAGMA busy_timeout = 3000;
  PRAGMA cache_size = -8192;
  PRAGMA temp_store = FILE`;

/**
 * SQLite reports 0 for a file that has just been created.
 */
const layoutOf = (database: DatabaseSync) => database.prepare("PRAGMA user_version").get()?.["user_version"];

/**
 * Gives undefined for a file of another layout. The connection is closed on that path and on
 * failure, so that the caller can delete or rename the file.
 */
function connect(file: string): DatabaseSync | undefined {
  const database = new DatabaseSync(file, { allowExtension: false });
  try {
    database.exec(SETTINGS);
    if (layoutOf(database) === 0) database.exec(`BEGIN; ${SCHEMA}; COMMIT`);
    if (layoutOf(database) === LAYOUT) {
      // SQLite doesn't store such functions in the file, so each connection must register it
      // before a query uses it.
      const pure = { deterministic: true };
      database.function("wiki_matches", pure, (text, query) =>
        Number(nameMatchesQuery(String(text), String(query))),
      );
      return database;
    }
  } catch (failure) {
    database.close();
    throw failure;
  }
  database.close();
  return undefined;
}

const isDamaged = (failure: unknown) =>
  failure instanceof Error && /not a database|malformed|corrupt/i.test(failure.message);

/**
 * The log and shared memory files belong to the database beside them; an old log must not meet a
 * new database.
 */
const partsOf = (file: string) => [file, `${file}-wal`, `${file}-shm`];

function setAside(file: string): void {
  const ending = `.corrupt-${Date.now()}`;
  for (const part of partsOf(file)) {
    try {
      renameSync(part, part + ending);
    } catch (failure) {
      // The log files are often absent, which is no reason to stop.
      if (!hasCode(failure, "ENOENT")) throw failure;
    }
  }
}

export function openIndexDatabase(file: string): DatabaseSync {
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  try {
    const database = connect(file);
    if (database) return database;
    // Of another layout, and of no use to anybody.
    for (const part of partsOf(file)) rmSync(part, { force: true });
  } catch (failure) {
    if (!isDamaged(failure)) throw failure;
    setAside(file);
  }
  // The old file is out of the way by now, so this creates the tables afresh.
  const database = connect(file);
  if (!database) throw new Error("DESKTOP_PERSONAL_WIKI_INDEX_UNAVAILABLE");
  return database;
}
