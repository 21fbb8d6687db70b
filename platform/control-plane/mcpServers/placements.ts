import type { Member } from "../agents/services.ts";
import type { ControlPlane } from "../module.ts";
import { findActiveServer, type Server } from "./store.ts";

/**
 * The agents and orchestrations into which a private server's owner has put it. Only there does anybody else get it,
 * with its key: a copy, a release or an earlier version that names it doesn't count.
 */

/** What nobody can use any more goes with its keys. */
export const placementsMigration = `
  CREATE TABLE mcp_placements (
    server_id TEXT NOT NULL,
    place_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    PRIMARY KEY (server_id, place_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX mcp_placements_by_place ON mcp_placements (place_id);
  CREATE INDEX mcp_placements_of_workspace ON mcp_placements (workspace_id);
  CREATE TRIGGER mcp_placements_in_deleted_worker AFTER DELETE ON workers BEGIN
    DELETE FROM mcp_placements WHERE place_id = OLD.id;
  END;
  CREATE TRIGGER mcp_placements_in_deleted_orchestration AFTER DELETE ON orchestrations BEGIN
    DELETE FROM mcp_placements WHERE place_id = OLD.id;
  END;
  CREATE TRIGGER mcp_server_of_former_member AFTER DELETE ON memberships BEGIN
    DELETE FROM mcp_servers WHERE workspace_id = OLD.workspace_id
      AND data ->> '$.ownerActorId' = OLD.actor_id AND data ->> '$.isPrivate'
      AND id NOT IN (SELECT server_id FROM mcp_placements WHERE workspace_id = OLD.workspace_id);
  END;
  CREATE TRIGGER mcp_server_placed_nowhere AFTER DELETE ON mcp_placements BEGIN
    DELETE FROM mcp_servers WHERE workspace_id = OLD.workspace_id AND id = OLD.server_id
      AND id NOT IN (SELECT server_id FROM mcp_placements WHERE workspace_id = OLD.workspace_id)
      AND data ->> '$.ownerActorId' NOT IN (SELECT actor_id FROM memberships WHERE workspace_id = OLD.workspace_id);
  END;
  CREATE TRIGGER mcp_secrets_of_deleted_server AFTER DELETE ON mcp_servers BEGIN
    DELETE FROM mcp_member_keys WHERE server_id = OLD.id;
    DELETE FROM mcp_tool_snapshots WHERE server_id = OLD.id;
  END`;

export const isPlaced = ({ sql }: ControlPlane, { id }: Server, placeId: string): boolean =>
  sql.get`SELECT 1 FROM mcp_placements WHERE server_id = ${id} AND place_id = ${placeId}` !== undefined;

/** Without a place it is the member's own conversation or computer. */
export const isUsableIn = (
  plane: ControlPlane,
  server: Server,
  actorId: string,
  placeId: string | undefined,
): boolean =>
  !server.isPrivate ||
  server.ownerActorId === actorId ||
  (placeId !== undefined && isPlaced(plane, server, placeId));

/** Whether a member may leave or put the server in a worker. */
export function mayHaveServer(plane: ControlPlane, member: Member, workerId: string, id: string): boolean {
  const server = findActiveServer(plane, member, id);
  return server !== undefined && isUsableIn(plane, server, member.actorId, workerId);
}

const place = ({ sql }: ControlPlane, { id, workspaceId }: Server, placeId: string) =>
  sql.run`INSERT OR IGNORE INTO mcp_placements VALUES (${id}, ${placeId}, ${workspaceId})`;

/** Call it with what a member has put into a place. Only their own private servers are theirs to put anywhere. */
export function placeServers(
  plane: ControlPlane,
  member: Pick<Member, "tenantId" | "workspaceId" | "actorId">,
  placeId: string,
  serverIds: readonly string[],
): void {
  for (const id of new Set(serverIds)) {
    const server = findActiveServer(plane, member, id);
    if (server?.isPrivate && server.ownerActorId === member.actorId) place(plane, server, placeId);
  }
}

/** Those that their owners share at all. */
export const placedAnywhere = ({ sql }: ControlPlane, serverIds: readonly string[]): string[] =>
  serverIds.filter((id) => sql.get`SELECT 1 FROM mcp_placements WHERE server_id = ${id}` !== undefined);

/** Call it with all that a place still has. */
export function keepPlaced({ sql }: ControlPlane, placeId: string, serverIds: readonly string[]): void {
  const kept = JSON.stringify(serverIds.map((id) => id.toLowerCase()));
  sql.run`DELETE FROM mcp_placements
    WHERE place_id = ${placeId} AND server_id NOT IN (SELECT value FROM json_each(${kept}))`;
}

/** The same for what belongs to the member, who has taken the rest of it out. */
export function keepOwnPlaced(
  { sql }: ControlPlane,
  { workspaceId, actorId }: Pick<Member, "workspaceId" | "actorId">,
  placeId: string,
  serverIds: readonly string[],
): void {
  sql.run`DELETE FROM mcp_placements
    WHERE place_id = ${placeId} AND server_id NOT IN (SELECT value FROM json_each(${JSON.stringify(serverIds)}))
      AND server_id IN (SELECT id FROM mcp_servers
        WHERE workspace_id = ${workspaceId} AND data ->> '$.ownerActorId' = ${actorId})`;
}
