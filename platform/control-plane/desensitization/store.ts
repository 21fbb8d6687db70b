/*
 * Defines the tables for redaction settings, rules, versions and contexts, and what the code
 * around them shares: who owns a row, how settings are read and written, and how a change is told
 * to desktops. A layer with a null actor is the workspace's, any other a member's; the queries
 * fold that null into text in the same way as the indexes by owner. An announcement turns into one
 * event per user who is affected.
 */
import { appendEvent } from "../events/eventLog.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";

export type Member = Pick<WorkspaceCaller, "tenantId" | "workspaceId" | "actorId" | "role">;

/** Whose settings or rules: a member's own, or the workspace's, which have no actor. */
export interface Layer {
  readonly workspaceId: string;
  readonly actorId: string | null;
}

export const workspaceLayer = ({ workspaceId }: Pick<Member, "workspaceId">): Layer => ({
  workspaceId,
  actorId: null,
});

export const memberLayer = ({ workspaceId, actorId }: Member): Layer => ({ workspaceId, actorId });

/** SQLite doesn't check a foreign key that has a null in it, so the workspace needs its own. */
const OWNER = `
  workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
  actor_id TEXT,`;
/**
 * Takes a member's rows away when the membership goes. On the workspace's rows, which have a null
 * actor, it has no effect.
 */
const OWNED = `FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE`;

/**
 * SQLite's unique indexes treat nulls as different from each other, so without `ifnull` a
 * workspace could get several settings rows or the same version twice.
 */
export const desensitizationMigrations = {
  "create-settings": `
    CREATE TABLE desensitization_settings (${OWNER}
      data TEXT NOT NULL,
      version INTEGER NOT NULL,
      ${OWNED}
    ) STRICT;
    CREATE UNIQUE INDEX desensitization_settings_by_owner
      ON desensitization_settings (workspace_id, ifnull(actor_id, ''))`,
  // A rule is kept for as long as a desktop may still ask for a version that had it.
  "create-rules": `
    CREATE TABLE desensitization_rules (
      row INTEGER PRIMARY KEY,${OWNER}
      id TEXT NOT NULL,
      place INTEGER NOT NULL,
      data TEXT NOT NULL,
      search TEXT NOT NULL,
      first_version INTEGER NOT NULL,
      end_version INTEGER,
      ended_at INTEGER,
      ${OWNED}
    ) STRICT;
    CREATE INDEX desensitization_rules_by_owner
      ON desensitization_rules (workspace_id, ifnull(actor_id, ''), end_version, place);
    CREATE TABLE desensitization_versions (${OWNER}
      version INTEGER NOT NULL,
      published_at INTEGER NOT NULL,
      ${OWNED}
    ) STRICT;
    CREATE UNIQUE INDEX desensitization_versions_by_owner
      ON desensitization_versions (workspace_id, ifnull(actor_id, ''), version)`,
  "create-contexts": `
    CREATE TABLE desensitization_contexts (
      workspace_id TEXT NOT NULL,
      actor_id TEXT NOT NULL,
      id TEXT NOT NULL,
      personal_rules INTEGER NOT NULL,
      PRIMARY KEY (workspace_id, actor_id, id),
      FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
    ) STRICT`,
};

/** Version 0 until something is stored. */
export function readSettings(plane: ControlPlane, { workspaceId, actorId }: Layer) {
  const row = plane.sql.get`SELECT data, version FROM desensitization_settings
    WHERE workspace_id = ${workspaceId} AND ifnull(actor_id, '') = ${actorId ?? ""}`;
  return {
    stored: row && (parseJson(row["data"] as string) as unknown),
    version: Number(row?.["version"] ?? 0),
  };
}

/**
 * Inserts or overwrites the layer's single row; the conflict arises from the unique index on the
 * owner. The version is stored as given: comparing it with the current one is up to the caller.
 */
export function writeSettings(
  plane: ControlPlane,
  { workspaceId, actorId }: Layer,
  settings: object,
  version: number,
): void {
  const data = JSON.stringify(settings);
  plane.sql.run`INSERT INTO desensitization_settings (workspace_id, actor_id, data, version)
    VALUES (${workspaceId}, ${actorId}, ${data}, ${version})
    ON CONFLICT DO UPDATE SET data = excluded.data, version = excluded.version`;
}

/**
 * Only builds the error; the caller has to throw it.
 */
export const versionConflict = () => new ApiError(409, "DESENSITIZATION_VERSION_CONFLICT");

/** Desktops listen only for events of their own user. Call it inside the transaction of the write. */
export function announceChange(
  plane: ControlPlane,
  member: Member,
  layer: Layer,
  aggregate: "settings" | "rules" | "context",
  aggregateVersion: number,
): void {
  const { workspaceId, tenantId } = member;
  const readers =
    layer.actorId === null
      ? plane.sql.all`SELECT actor_id FROM memberships WHERE workspace_id = ${workspaceId}`.map(
          (row) => row["actor_id"] as string,
        )
      : [layer.actorId];
  // A change to the workspace's layer with 3 memberships appends 3 events, one to a member's own
  // layer appends 1. The aggregate's id tells them apart: it is the workspace's or that member's.
  for (const targetUserId of readers) {
    appendEvent(
      plane,
      { tenantId, workspaceId, targetUserId },
      {
        aggregateType: `desensitization_${aggregate}`,
        aggregateId: layer.actorId ?? workspaceId,
        aggregateVersion,
        eventType: "DesensitizationChanged",
      },
    );
  }
}
