import { statSync } from "node:fs";
import path from "node:path";
import type { DatabaseSync } from "node:sqlite";
import type { Statements } from "@corvane/node/statements.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { unlessMissing } from "../../files/durable.ts";
import { INDEX_REPLACED } from "./indexFailures.ts";

/**
 * One owner's conversations, open in one thread: their logs, which hold everything, and the index over
 * them, which can be made again. Everything here waits for its files, so it only runs in threads.
 */
export interface SessionFolder extends FolderPlaces {
  readonly root: string;
  readonly database: DatabaseSync;
  /** Prepares each statement once. */
  readonly sql: Statements;
  readonly report: FailureReport;
  flushing: "FULL" | "NORMAL";
  /** The part of a log that was read last, for the entries that lie beside each other in it. */
  readWindow: ReadWindow | undefined;
  /** By conversation: the version of its log in which every line was last known to be readable. */
  readonly verifiedLogs: Map<string, string>;
  /** Which file the open index is: another process may put a new one in its place. */
  readonly indexIdentity: bigint | undefined;
  /** Without it nobody else can open the index meanwhile, so it is closed again at once. */
  readonly isShared: boolean;
}

export interface ReadWindow {
  readonly sessionId: string;
  readonly start: number;
  readonly bytes: Buffer;
  /** Of one window, which holds the bytes. */
  readonly memory: Buffer;
}

export type FailureReport = (code: string, failure: unknown) => void;

export interface FolderPlaces {
  readonly logs: string;
  readonly indexFile: string;
}

export const INDEX_NAME = "index.sqlite3";

export const placesOf = (root: string): FolderPlaces => ({
  logs: path.join(root, "logs-v1"),
  indexFile: path.join(root, INDEX_NAME),
});

export const INDEX_CORRUPT = "WORKBENCH_SESSION_INDEX_CORRUPT";

/** Identifies what failed by fingerprint only: neither a conversation's id nor its content is reported. */
export function reportFailure(report: FailureReport, code: string, identity: string, cause?: unknown): void {
  const reason = cause instanceof Error ? cause.message.replace(/[\r\n]/g, " ").slice(0, 160) : "UNKNOWN";
  report(code, new Error(`${sha256Bytes(identity).slice(0, 16)}:${reason}`));
}

export const fileIdentity = (file: string): bigint | undefined =>
  unlessMissing(() => statSync(file, { bigint: true }).ino);

export const isCurrentIndex = ({ indexFile, indexIdentity }: SessionFolder): boolean =>
  fileIdentity(indexFile) === indexIdentity;

/** Flushing the index costs as much as flushing a log, so it is done only where it records something new. */
function setFlushing(folder: SessionFolder, flushing: SessionFolder["flushing"]): void {
  if (folder.flushing === flushing) return;
  folder.database.exec(`PRAGMA synchronous = ${flushing}`);
  folder.flushing = flushing;
}

/**
 * Holds the index's write lock while it works, and so the right to write to the logs. What the work did to
 * files is undone before the lock is given back.
 *
 * What is only shown in the index, and stands in a flushed log, need not be flushed again ("NORMAL"): if
 * the power fails, the next start reads it from there.
 */
export function transaction<Result>(
  folder: SessionFolder,
  work: (onFailure: (undo: () => void) => void) => Result,
  flushing: SessionFolder["flushing"] = "FULL",
): Result {
  const { database } = folder;
  setFlushing(folder, flushing);
  const undoing: (() => void)[] = [];
  database.exec("BEGIN IMMEDIATE");
  try {
    if (!isCurrentIndex(folder)) throw new Error(INDEX_REPLACED);
    const result = work((undo) => undoing.unshift(undo));
    database.exec("COMMIT");
    return result;
  } catch (failure) {
    rollBack(database, undoing);
    throw failure;
  }
}

/** All that the work reads is of one moment. Thousands of reads also take far less time than with a lock for each. */
export function readTogether<Result>({ database }: SessionFolder, work: () => Result): Result {
  database.exec("BEGIN");
  try {
    return work();
  } finally {
    if (database.isTransaction) database.exec("ROLLBACK");
  }
}

/**
 * The write-ahead log keeps what deleted rows held until it is emptied. Where that cannot be done now, it
 * happens with the next deletion, or when the store closes.
 */
export function eraseEarlierPages({ database, report }: SessionFolder, schema: "main" | "search"): void {
  try {
    database.exec(`PRAGMA ${schema}.wal_checkpoint(TRUNCATE)`);
  } catch (failure) {
    report("WORKBENCH_SESSION_INDEX_CHECKPOINT_FAILED", failure);
  }
}

function rollBack(database: DatabaseSync, undoing: readonly (() => void)[]): void {
  const steps = [
    // A commit that fails may have given back the lock.
    () => {
      if (!database.isTransaction) database.exec("BEGIN IMMEDIATE");
    },
    ...undoing,
    () => database.exec("ROLLBACK"),
  ];
  for (const step of steps) {
    try {
      step();
    } catch {
      // The first failure is the one that counts; the next use of the conversation settles the rest.
    }
  }
}
