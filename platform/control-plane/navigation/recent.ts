/*
 * Remembers which records each person last opened in a workspace and lists them newest first.
 * Recording writes a row and trims the same person's surplus in one transaction. Listing reads the
 * rows and asks the search sources for each record's current title, so a renamed record shows its
 * new name. Both sides rely on the rowid as the order of access.
 */
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { findResource } from "./sources.ts";

const MAX_RECENT = 100;

export const recentMigration = `CREATE TABLE recent_resources (
  workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  actor_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
  type TEXT NOT NULL,
  id TEXT NOT NULL,
  accessed_at INTEGER NOT NULL,
  UNIQUE (workspace_id, actor_id, type, id)
) STRICT`;

/** A domain calls this when the user opens one of its records. */
export function recordResourceAccess(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  type: string,
  id: string,
): void {
  plane.transaction(() => {
    // Replacing gives the row a new rowid, which is the order of access.
    plane.sql.run`INSERT OR REPLACE INTO recent_resources
      VALUES (${workspaceId}, ${actorId}, ${type}, ${id}, ${plane.now()})`;
    // LIMIT -1 means no limit, so the subquery yields every row after the newest 100: with 101
    // rows, the oldest one goes.
    plane.sql.run`DELETE FROM recent_resources WHERE rowid IN (SELECT rowid FROM recent_resources
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}
      ORDER BY rowid DESC LIMIT -1 OFFSET ${MAX_RECENT})`;
  });
}

export function listRecentResources(plane: ControlPlane, caller: WorkspaceCaller, limit: number) {
  const rows = plane.sql.all`SELECT type, id, accessed_at AS at FROM recent_resources
    WHERE workspace_id = ${caller.workspaceId} AND actor_id = ${caller.actorId} ORDER BY rowid DESC`;
  // Iterators are lazy, so lookups stop once `limit` records are found, and records that no longer
  // resolve don't use it up.
  return (rows as { type: string; id: string; at: number }[])
    .values()
    .flatMap(({ type, id, at }) => {
      const resource = findResource(plane, caller, type, id);
      return resource ? [{ id, type, title: resource.title, accessedAt: new Date(at).toISOString() }] : [];
    })
    .take(limit)
    .toArray();
}
