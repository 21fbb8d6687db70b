import { hasCode } from "../../files/durable.ts";

/** What failures say of the index. SQLite's codes stay the same, whatever words come with them. */

/** Never leaves the store, which opens the new index and starts over. */
export const INDEX_REPLACED = "WORKBENCH_SESSION_INDEX_REPLACED";

const CONSTRAINT = 19;
/** The disk is full; or so full that the file cannot be made that the index's connections share. */
const NO_ROOM = [13, 4618, 4874];

const sqliteCode = (failure: unknown): number => (failure as { errcode?: number } | undefined)?.errcode ?? 0;

/** The code without its details. */
export const sqliteKind = (failure: unknown): number => sqliteCode(failure) % 0x100;

/** Whether the index failed, and not what was to be written to it. */
export const isIndexFailure = (failure: unknown): boolean =>
  hasCode(failure, "ERR_SQLITE_ERROR") && sqliteKind(failure) !== CONSTRAINT;

/** Whoever only reads goes on with what is there. */
export const isDiskFull = (failure: unknown): boolean =>
  hasCode(failure, "ENOSPC", "EDQUOT") || NO_ROOM.includes(sqliteCode(failure));

const DAMAGED_INDEX = /disk I\/O error|database disk image is malformed|file is not a database/i;

/** Whether the index itself is broken, so that a new one helps. */
export const isRecoverableIndexOpenFailure = (failure: unknown): boolean =>
  failure instanceof Error && DAMAGED_INDEX.test(failure.message) && !isDiskFull(failure);

/** Whether the open index is of no use any more, though the logs may be as they should. */
export const isIndexLost = (failure: unknown): boolean =>
  isRecoverableIndexOpenFailure(failure) || (failure instanceof Error && failure.message === INDEX_REPLACED);
