import { attachWorkbenchClarificationContexts } from "@corvane/client-sdk/workbench/clarifications.ts";
import { parseStoredWorkbenchSession } from "../../../../main/workbench/sessions/workbenchSession.ts";
import type { StoredWorkbenchSession } from "../../../../shared/workbench/sessions.ts";
import type { SessionFolder } from "../folder.ts";
import { loadSummary } from "../index/summaries.ts";
import { previousClarificationBoundary } from "../writing/clarifications.ts";

const USUAL_LIMIT = 30;

/** A conversation to go on with: its newest entries and its outputs, however long it is. */
export function loadWorkingSession(
  folder: SessionFolder,
  sessionId: string,
  limit = USUAL_LIMIT,
): StoredWorkbenchSession | null {
  const { sql } = folder;
  const summary = loadSummary(folder, sessionId);
  if (!summary) return null;
  const rows = sql.all`SELECT entry_json FROM workbench_effective_history WHERE session_id = ${sessionId}
    ORDER BY history_index DESC LIMIT ${limit}`;
  const outputs = sql.get`SELECT output_json FROM workbench_outputs WHERE session_id = ${sessionId}`;
  const session = parseStoredWorkbenchSession({
    ...summary,
    history: rows.toReversed().map(({ entry_json }) => JSON.parse(String(entry_json))),
    ...(typeof outputs?.output_json === "string" ? { outputs: JSON.parse(outputs.output_json) } : {}),
  });
  const history = attachWorkbenchClarificationContexts(session.history, (sequence) =>
    previousClarificationBoundary(folder, sessionId, sequence),
  );
  return { ...session, history };
}
