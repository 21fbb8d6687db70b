import { nameMatchesQuery } from "@corvane/localization/index.ts";
import { parseStructuredHistoryEntry } from "../../../../main/workbench/sessions/historyEntries.ts";
import { normalizeWorkbenchSearchText } from "@corvane/client-sdk/workbench/search.ts";
import { workbenchHistorySearchText } from "../../../../main/workbench/sessions/workbenchSearch.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { hasCode } from "../../../files/durable.ts";
import { reportFailure, type SessionFolder } from "../folder.ts";
import { LOG_CORRUPT } from "../log/format.ts";

/** An entry could not be read, though the index knows it. */
export class UnreadableEntry extends Error {
  readonly sessionId: string;
  readonly sequence: number;

  constructor(sessionId: string, sequence: number, cause: unknown) {
    super(LOG_CORRUPT, { cause });
    this.sessionId = sessionId;
    this.sequence = sequence;
  }
}

/** The conversations that searches leave out, for their logs are damaged, each with its generation. */
const unreadable = new WeakMap<SessionFolder, Map<string, unknown>>();

const isUnreadable = (folder: SessionFolder, sessionId: string): boolean =>
  unreadable.get(folder)?.has(sessionId) ?? false;

/** Whether the conversation is left out, unless it has been recreated since. */
export function isLeftOut(folder: SessionFolder, sessionId: string, generation: number | null): boolean {
  const left = unreadable.get(folder);
  if (left?.get(sessionId) !== generation) left?.delete(sessionId);
  return isUnreadable(folder, sessionId);
}

function readEntry<Result>(
  folder: SessionFolder,
  sessionId: string,
  sequence: number,
  use: (entry: StructuredHistoryEntry, text: string) => Result,
): Result | undefined {
  if (isUnreadable(folder, sessionId)) return undefined;
  try {
    const row = folder.sql.get`SELECT entry_json FROM workbench_effective_history
      WHERE session_id = ${sessionId} AND sequence = ${sequence}`;
    // The search index may still know what was taken back.
    if (!row) return undefined;
    const entry = JSON.parse(String(row.entry_json)) as StructuredHistoryEntry;
    return use(entry, normalizeWorkbenchSearchText(workbenchHistorySearchText(entry)));
  } catch (failure) {
    // Any other error is transient and not specific to the conversation.
    if (failure instanceof Error && "code" in failure && !hasCode(failure, "ENOENT")) throw failure;
    throw new UnreadableEntry(sessionId, sequence, failure);
  }
}

/** The text that the entry is found by. */
export const readSearchText = (folder: SessionFolder, sessionId: string, sequence: number): string =>
  readEntry(folder, sessionId, sequence, (_, text) => text) ?? "";

/** The entry, if the query really stands in its text. */
export const readMatch = (
  folder: SessionFolder,
  sessionId: string,
  sequence: number,
  query: string,
  standsIn: (text: string, query: string) => boolean = nameMatchesQuery,
): StructuredHistoryEntry | undefined =>
  readEntry(folder, sessionId, sequence, (entry, text) =>
    standsIn(text, query) ? parseStructuredHistoryEntry(entry) : undefined,
  );

/**
 * Decides about an entry that could not be read: mostly its conversation is just being deleted. One that is
 * damaged must not keep all others from being found. Call it outside of a transaction.
 */
export function lookAgain(folder: SessionFolder, { sessionId, sequence }: UnreadableEntry): void {
  const { database, sql, report } = folder;
  // Whoever writes is waited for.
  database.exec("BEGIN IMMEDIATE");
  try {
    readMatch(folder, sessionId, sequence, "");
  } catch (failure) {
    if (!(failure instanceof UnreadableEntry)) throw failure;
    reportFailure(report, LOG_CORRUPT, sessionId, failure.cause);
    const state = sql.get`SELECT generation FROM main.workbench_history_state WHERE session_id = ${sessionId}`;
    unreadable.set(folder, new Map(unreadable.get(folder)).set(sessionId, state?.generation ?? null));
  } finally {
    database.exec("ROLLBACK");
  }
}
