import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { SessionFolder } from "../folder.ts";
import { parseListedSummary, type IndexRow } from "../index/summaries.ts";

/** All conversations of a workspace, newest first. */
export function list(
  folder: SessionFolder,
  workspaceId: string,
  owner?: WorkbenchOwnerScope,
): StoredWorkbenchSession[] {
  const rows = folder.sql.all`SELECT id, workspace_id, updated_at, revision, summary_json
    FROM workbench_sessions WHERE workspace_id = ${workspaceId} ORDER BY updated_at DESC, id`;
  const sessions = rows.flatMap((row) => parseListedSummary(folder, row as unknown as IndexRow) ?? []);
  return owner ? sessions.filter(({ ownerScope }) => sameWorkbenchOwner(ownerScope, owner)) : sessions;
}
