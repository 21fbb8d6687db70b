import { parseStructuredHistoryEntry } from "../../../../main/workbench/sessions/historyEntries.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { SessionFolder } from "../folder.ts";
import { isIndexLost } from "../indexFailures.ts";
import { list } from "./listing.ts";

/** Pages of other conversations are read between two of these. */
const PAGE_ENTRIES = 500;

export interface UsageEntriesPage {
  readonly entries: readonly StructuredHistoryEntry[];
  /** The sequence that the page ended with, when there may be more. */
  readonly next?: number;
  /** With those that do not count. */
  readonly rowCount: number;
}

/** What usage reports count: when the user has written, and what other agents have done. */
export function usageEntriesPage({ sql }: SessionFolder, sessionId: string, after = -1): UsageEntriesPage {
  const rows = sql.all`SELECT sequence, occurred_at, kind,
      CASE WHEN kind <> 'user-message' THEN entry_json END AS entry_json
    FROM workbench_effective_history WHERE session_id = ${sessionId} AND sequence > ${after}
    ORDER BY sequence LIMIT ${PAGE_ENTRIES}`;
  const entries = rows.flatMap(({ sequence, occurred_at, kind, entry_json }): StructuredHistoryEntry[] => {
    if (kind === "user-message")
      return [{ sequence: Number(sequence), at: Number(occurred_at), kind, text: "" }];
    const text = String(entry_json);
    return /"(?:actor|executionAttemptId)":/.test(text)
      ? [parseStructuredHistoryEntry(JSON.parse(text))]
      : [];
  });
  const last = rows.length === PAGE_ENTRIES ? rows.at(-1) : undefined;
  return { entries, rowCount: rows.length, ...(last && { next: Number(last["sequence"]) }) };
}

export interface UsageSessionsPage {
  /** With the entries that usage reports count; without long and damaged ones, which are read one by one. */
  readonly sessions: readonly StoredWorkbenchSession[];
  /** How many of the ids it covers. */
  readonly count: number;
}

/** Conversations together, until they hold as many entries as one page. */
export function usageSessionsPage(
  folder: SessionFolder,
  workspaceId: string,
  ids: readonly string[],
): UsageSessionsPage {
  const summaries = new Map(list(folder, workspaceId, undefined, { ids }).map((each) => [each.id, each]));
  const sessions: StoredWorkbenchSession[] = [];
  let [count, entryCount] = [0, 0];
  for (const id of ids) {
    count += 1;
    const summary = summaries.get(id);
    if (!summary) continue;
    try {
      const { entries, next, rowCount } = usageEntriesPage(folder, id);
      if (next === undefined) sessions.push({ ...summary, history: entries });
      entryCount += rowCount;
    } catch (failure) {
      if (isIndexLost(failure)) throw failure;
    }
    if (entryCount >= PAGE_ENTRIES) break;
  }
  return { sessions, count };
}
