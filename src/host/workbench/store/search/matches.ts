import { nameMatchesQuery } from "@corvane/localization/index.ts";
import {
  normalizeWorkbenchSearchText,
  workbenchHistorySearchText,
} from "../../../../main/workbench/sessions/workbenchSearch.ts";
import type { StructuredHistoryEntry } from "../../../../shared/workbench/history.ts";
import type { SessionFolder } from "../folder.ts";

/** The entry as it is stored, if the query really stands in it. */
export function readMatch(
  { sql }: SessionFolder,
  sessionId: string,
  sequence: number,
  query: string,
): StructuredHistoryEntry | undefined {
  const row = sql.get`SELECT entry_json FROM workbench_effective_history
    WHERE session_id = ${sessionId} AND sequence = ${sequence}`;
  // The index may still know entries that were taken back.
  if (!row) return undefined;
  const entry = JSON.parse(String(row.entry_json)) as StructuredHistoryEntry;
  const text = normalizeWorkbenchSearchText(workbenchHistorySearchText(entry));
  return nameMatchesQuery(text, query) ? entry : undefined;
}
