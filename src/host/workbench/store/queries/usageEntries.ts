import { parseStructuredHistoryEntry } from "../../../../main/workbench/sessions/historyEntries.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { SessionFolder } from "../folder.ts";

/** Pages of other conversations are read between two of these. */
const PAGE_ENTRIES = 500;

export interface UsageEntriesPage {
  readonly entries: readonly StructuredHistoryEntry[];
  /** The sequence that the page ended with, when there may be more. */
  readonly next?: number;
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
  return { entries, ...(last && { next: Number(last["sequence"]) }) };
}
