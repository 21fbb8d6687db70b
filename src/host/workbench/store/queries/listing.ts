import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/sessionScope.ts";
import type { StoredWorkbenchSession } from "../../../../shared/workbench/sessions.ts";
import { INDEX_CORRUPT, reportFailure, type SessionFolder } from "../folder.ts";
import { parseIndexedSummary, type IndexRow } from "../index/summaries.ts";

/** All conversations of a workspace, newest first. */
export function list(
  { sql, report }: SessionFolder,
  workspaceId: string,
  owner?: WorkbenchOwnerScope,
): StoredWorkbenchSession[] {
  const rows = sql.all`SELECT id, workspace_id, updated_at, revision, summary_json FROM workbench_sessions
    WHERE workspace_id = ${workspaceId} ORDER BY updated_at DESC, id` as unknown as IndexRow[];
  const sessions = rows.map((row) => {
    try {
      return parseIndexedSummary(row);
    } catch (failure) {
      reportFailure(report, INDEX_CORRUPT, String(row.id), failure);
      throw new Error(INDEX_CORRUPT, { cause: failure });
    }
  });
  return owner ? sessions.filter(({ ownerScope }) => sameWorkbenchOwner(ownerScope, owner)) : sessions;
}
