import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { LocalProjectSelection } from "../../../../main/workbench/sessionStore.ts";
import type { SessionFolder } from "../folder.ts";
import { readRootLegacyClaim } from "../legacy/claims.ts";

const PICKED = /^selection:[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
/** The system's own grants, which only macOS gives. */
const SYSTEM_BOOKMARK = /^[A-Za-z0-9+/]+={0,2}$/;

/**
 * The grant that the owner once gave to a project directory, from the newest conversation that worked in it
 * on this machine. What others may have claimed from before there were owners proves nothing.
 */
export function findLocalProjectSelection(
  { sql, report }: SessionFolder,
  isMac: boolean,
  owner: WorkbenchOwnerScope,
  directory: string,
  legacyRoot?: string,
): LocalProjectSelection | null {
  const { tenantId, workspaceId, actorId } = owner;
  const rows = sql.iterate`SELECT id, CASE WHEN summary_json ->> '$.projectLink.directory' = ${directory}
      THEN summary_json ->> '$.projectLink.directoryBookmark'
      ELSE summary_json ->> '$.directoryBookmark' END AS bookmark
    FROM workbench_listed_sessions
    WHERE workspace_id = ${workspaceId} AND experience = 'workbench' AND owner_tenant = ${tenantId}
      AND owner_workspace = ${workspaceId} AND owner_actor = ${actorId}
      AND coalesce(summary_json ->> '$.executionLocation', 'local') = 'local'
      AND summary_json ->> '$.protocolSource' IN ('acp', 'legacy-stdio')
      AND NOT coalesce(summary_json ->> '$.remoteRecord', FALSE)
      AND (summary_json ->> '$.projectLink.directory' = ${directory}
        OR coalesce(summary_json ->> '$.directoryBinding', 'project') = 'project'
          AND summary_json ->> '$.directory' = ${directory})
    ORDER BY updated_at DESC, id`;
  for (const { id, bookmark } of rows) {
    if (typeof bookmark !== "string") continue;
    if (!PICKED.test(bookmark) && !(isMac && SYSTEM_BOOKMARK.test(bookmark))) continue;
    if (legacyRoot !== undefined && readRootLegacyClaim(legacyRoot, String(id), report)) continue;
    return { path: directory, bookmark };
  }
  return null;
}
