/*
 * Puts together what is needed to continue a conversation from three separate reads: the summary,
 * a page of history and the outputs. The summary decides whether the conversation exists; the
 * others only add to it.
 */
import { parseOutputSnapshot } from "../../../../main/workbench/sessions/outputSnapshot.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { SessionFolder } from "../folder.ts";
import { loadSummary } from "../index/summaries.ts";
import { historyPage } from "./historyPage.ts";

/**
 * Undefined if there is no row or its JSON is null.
 */
export function loadOutputs({ sql }: SessionFolder, sessionId: string): WorkbenchOutputSnapshot | undefined {
  const row = sql.get`SELECT output_json FROM workbench_outputs WHERE session_id = ${sessionId}`;
  return typeof row?.output_json === "string" ? parseOutputSnapshot(JSON.parse(row.output_json)) : undefined;
}

/** A conversation to go on with: its newest entries and its outputs, however long it is. */
export function loadWorkingSession(
  folder: SessionFolder,
  sessionId: string,
  limit?: number,
): StoredWorkbenchSession | null {
  const summary = loadSummary(folder, sessionId);
  if (!summary) return null;
  // Without a limit the key is left out, so that `historyPage` applies its own default.
  const { entries: history } = historyPage(folder, sessionId, limit === undefined ? {} : { limit });
  const outputs = loadOutputs(folder, sessionId);
  // `outputs` is set only if there are any.
  return { ...summary, history, ...(outputs && { outputs }) };
}
