/*
 * Keeps a flag on each workspace that says whether agents may run on this computer, and offers it
 * as a list in SQL, as a question and as a demand. The migration starts the flag at 0 and records
 * the administrators of that moment once. From then on, two triggers on login sessions raise it
 * for the workspaces recorded; nothing here lowers it again.
 */
import { ApiError, type ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";

/**
 * What agents run here runs as the user of this control plane. So only workspaces from its own desktop have a
 * sandbox, and of the earlier ones those whose administrators sign in there.
 */
export const sandboxMigration = `
  ALTER TABLE workspaces ADD COLUMN has_sandbox INTEGER NOT NULL DEFAULT 0;
  CREATE TABLE earlier_administrators (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    PRIMARY KEY (actor_id, workspace_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX earlier_administrators_of_workspace ON earlier_administrators (workspace_id);
  INSERT INTO earlier_administrators
    SELECT workspace_id, actor_id FROM memberships WHERE role IN ('OWNER', 'ADMIN');
  CREATE TRIGGER sandbox_by_login AFTER INSERT ON login_sessions WHEN new.own_desktop = 1
  BEGIN
    UPDATE workspaces SET has_sandbox = 1
      WHERE id IN (SELECT workspace_id FROM earlier_administrators WHERE actor_id = new.actor_id);
  END;
  CREATE TRIGGER sandbox_by_start AFTER UPDATE OF own_desktop ON login_sessions
    WHEN new.own_desktop > old.own_desktop
  BEGIN
    UPDATE workspaces SET has_sandbox = 1
      WHERE id IN (SELECT workspace_id FROM earlier_administrators WHERE actor_id = new.actor_id);
  END`;

/**
 * In parentheses, so that it can stand right after IN in another statement.
 */
export const WORKSPACES_WITH_SANDBOX = fragment`(SELECT id FROM workspaces WHERE has_sandbox = 1)`;

export const hasSandbox = ({ sql }: ControlPlane, workspaceId: string): boolean =>
  sql.get`SELECT 1 FROM workspaces WHERE id = ${workspaceId} AND has_sandbox = 1` !== undefined;

/**
 * For callers about to run something: they get a 403 if the workspace lacks the flag, and also if
 * there is no such workspace.
 */
export function requireSandbox(plane: ControlPlane, workspaceId: string): void {
  if (!hasSandbox(plane, workspaceId)) throw new ApiError(403, "CLOUD_SANDBOX_WORKSPACE_DENIED");
}
