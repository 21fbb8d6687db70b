import type { ControlPlane } from "../module.ts";
import { toolServersOf } from "../orchestrations/services.ts";

interface Flow {
  readonly id: string;
  readonly workspaceId: string;
  readonly snapshotId: string | null;
  /** Whoever has created it, and whoever has published its active version. */
  readonly createdBy: string;
  readonly publishedBy: string | null;
}

/**
 * Nobody has noted yet where servers' owners have put them: agents keep what they have, and orchestrations what belongs
 * to those who answer for them.
 */
export function placeExistingServers(plane: ControlPlane): void {
  const { sql } = plane;
  sql.run`INSERT INTO mcp_placements
    SELECT DISTINCT server.id, worker.id, worker.workspace_id
    FROM workers AS worker, json_each(worker.data, '$.configuration.toolServerReferences') AS reference
    JOIN mcp_servers AS server ON server.workspace_id = worker.workspace_id AND server.id = lower(reference.value)
    WHERE server.data ->> '$.isPrivate' AND server.data ->> '$.lifecycle' = 'ACTIVE'`;
  const flows = sql.all`SELECT flow.id, flow.workspace_id AS workspaceId, version.id AS snapshotId,
      flow.data ->> '$.createdBy' AS createdBy, version.data ->> '$.publishedBy' AS publishedBy
    FROM orchestrations AS flow LEFT JOIN orchestration_versions AS version
      ON version.workspace_id = flow.workspace_id AND version.id = flow.data ->> '$.activeVersion.snapshotId'
    WHERE flow.workspace_id IN (SELECT workspace_id FROM mcp_servers WHERE data ->> '$.isPrivate')`;
  for (const { id, workspaceId, snapshotId, createdBy, publishedBy } of flows as unknown as Flow[]) {
    const graphIds = snapshotId === null ? [id] : [id, snapshotId];
    const servers = JSON.stringify(graphIds.flatMap((each) => toolServersOf(plane, each)));
    if (servers === "[]") continue;
    sql.run`INSERT OR IGNORE INTO mcp_placements
      SELECT id, ${id}, workspace_id FROM mcp_servers
      WHERE workspace_id = ${workspaceId} AND id IN (SELECT value FROM json_each(${servers}))
        AND data ->> '$.isPrivate' AND data ->> '$.lifecycle' = 'ACTIVE'
        AND data ->> '$.ownerActorId' IN (${createdBy}, ${publishedBy})`;
  }
  sql.run`DELETE FROM mcp_servers WHERE data ->> '$.isPrivate'
    AND NOT EXISTS (SELECT 1 FROM mcp_placements WHERE server_id = mcp_servers.id)
    AND NOT EXISTS (SELECT 1 FROM memberships WHERE workspace_id = mcp_servers.workspace_id
      AND actor_id = mcp_servers.data ->> '$.ownerActorId')`;
}
