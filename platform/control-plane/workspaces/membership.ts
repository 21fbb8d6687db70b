import { WORKSPACE_ROLES, type WorkspaceRole } from "@corvane/client-sdk/controlPlane/operation.ts";
import { DELETED } from "@corvane/client-sdk/identity/deletion.ts";
import { toNameSearchKey, withoutAccents } from "@corvane/localization/nameSearch.ts";
import { ApiError, unlessRefused, type Principal, type ControlPlane } from "../module.ts";
import { appendEvent } from "../events/eventLog.ts";
import { serviceKey } from "../services.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import type { WorkspaceScope } from "../storage/records.ts";

export const membershipMigration = `
  CREATE TABLE memberships (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    role TEXT NOT NULL CHECK (role IN ('OWNER', 'ADMIN', 'MEMBER', 'VIEWER')),
    version INTEGER NOT NULL DEFAULT 1,
    display_name TEXT NOT NULL,
    sort_name TEXT NOT NULL,
    gender TEXT NOT NULL,
    avatar_preset TEXT,
    avatar_id TEXT,
    profile_version INTEGER NOT NULL DEFAULT 1,
    PRIMARY KEY (workspace_id, actor_id)
  ) STRICT;
  CREATE INDEX memberships_of_account ON memberships (actor_id)`;

/** Who can look after a workspace: an owner whose account is disabled can't. */
export const ownersMigration = `
  CREATE VIEW owners AS
  SELECT workspace_id, actor_id FROM memberships JOIN accounts ON id = actor_id
  WHERE role = 'OWNER' AND disabled = 0`;

/** Those who worked in one may remove what they have of it. */
export const deletedWorkspacesMigration = `
  CREATE TABLE deleted_workspaces (id TEXT PRIMARY KEY) STRICT, WITHOUT ROWID`;

export const hasRole = (role: WorkspaceRole, minimum: WorkspaceRole): boolean =>
  WORKSPACE_ROLES.indexOf(role) >= WORKSPACE_ROLES.indexOf(minimum);

export interface Membership {
  readonly role: WorkspaceRole;
  readonly version: number;
  /** The workspace's. */
  readonly tenantId: string;
}

/**
 * The server calls this for every workspace-scoped operation, and whatever works in a member's name before it
 * acts. To non-members a workspace doesn't exist, and a disabled account is nobody's member.
 */
export function requireMembership(
  { sql }: ControlPlane,
  { actorId }: Pick<Principal, "actorId">,
  workspaceId: string,
  minimumRole: WorkspaceRole = "VIEWER",
): Membership {
  const row = sql.get`SELECT role, memberships.version, workspaces.tenant_id AS tenantId, workspaces.disabled
    FROM memberships JOIN workspaces ON workspaces.id = workspace_id JOIN accounts ON accounts.id = actor_id
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND accounts.disabled = 0`;
  if (!row) {
    const isDeleted = sql.get`SELECT 1 FROM deleted_workspaces WHERE id = ${workspaceId}`;
    throw new ApiError(404, "WORKSPACE_NOT_FOUND", isDeleted && DELETED);
  }
  const { disabled, ...membership } = row;
  if (disabled === 1) throw new ApiError(403, "WORKSPACE_DISABLED");
  const { role } = membership as unknown as Membership;
  if (!hasRole(role, minimumRole)) throw new ApiError(403, "WORKSPACE_ROLE_DENIED", { role });
  return membership as unknown as Membership;
}

/** For work that goes on without a request: undefined once the member may no longer do it. */
export const findMembership = (...member: Parameters<typeof requireMembership>): Membership | undefined =>
  unlessRefused(() => requireMembership(...member));

/** In SQL, for columns that name a workspace and somebody who may have left it. */
export const isFormerMember = (workspaceId: Fragment, actorId: Fragment): Fragment =>
  fragment`NOT EXISTS (SELECT 1 FROM memberships JOIN accounts ON accounts.id = memberships.actor_id
    WHERE memberships.workspace_id = ${workspaceId} AND memberships.actor_id = ${actorId} AND disabled = 0)`;

/** In SQL, too: nothing works for viewers, and they can answer nothing. */
export const hasStoppedWorking = (workspaceId: Fragment, actorId: Fragment): Fragment =>
  fragment`(${isFormerMember(workspaceId, actorId)} OR EXISTS (SELECT 1 FROM memberships
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND role = 'VIEWER'))`;

export const administeredWorkspaceIds = (actorId: string | Fragment): Fragment =>
  fragment`SELECT workspace_id FROM memberships WHERE actor_id = ${actorId} AND role IN ('OWNER', 'ADMIN')`;

/** For code that has a workspace's id but no caller. */
export function workspaceScopeOf({ sql }: ControlPlane, workspaceId: string) {
  const row = sql.get`SELECT tenant_id FROM workspaces WHERE id = ${workspaceId}`;
  if (!row) throw new ApiError(404, "WORKSPACE_NOT_FOUND");
  return { tenantId: row["tenant_id"] as string, workspaceId };
}

/** For a record that people read. */
export const namesOf = (
  plane: ControlPlane,
  { workspaceId }: { readonly workspaceId: string },
  actorIds: readonly string[],
): string => actorIds.map((id) => findAppearance(plane, workspaceId, id)?.displayName ?? id).join(", ");

export const memberEvent = (eventType: string, actorId: string) => ({
  aggregateType: "workspace_member",
  aggregateId: actorId,
  eventType,
  payload: { actorId },
});

/** By pinyin initials, in which the names of a list are sorted. */
/** Özgür stands beside Oskar, not behind Zoe. */
export const sortName = (displayName: string) => withoutAccents(toNameSearchKey(displayName).toLowerCase());

interface Appearance {
  readonly displayName: string;
  readonly gender: string;
  readonly avatarPreset: string | null;
  readonly avatarId: string | null;
}

/** People keep the name and the picture that they have where they work now. */
function appearanceOf({ sql }: ControlPlane, actorId: string): Appearance {
  const row =
    sql.get`SELECT display_name AS displayName, gender, avatar_preset AS avatarPreset, avatar_id AS avatarId
      FROM memberships LEFT JOIN selections USING (actor_id, workspace_id)
      WHERE actor_id = ${actorId} ORDER BY selections.version IS NULL, memberships.rowid LIMIT 1` ??
    sql.get`SELECT display_name AS displayName, gender, avatar_preset AS avatarPreset, avatar_id AS avatarId
      FROM profiles WHERE actor_id = ${actorId}`;
  return row as unknown as Appearance;
}

/** An existing member keeps their role. */
export function joinWorkspace(
  plane: ControlPlane,
  workspaceId: string,
  actorId: string,
  role: WorkspaceRole,
): void {
  const { displayName, gender, avatarPreset, avatarId } = appearanceOf(plane, actorId);
  plane.transaction(() => {
    const { changes } = plane.sql.run`INSERT INTO memberships
        (workspace_id, actor_id, role, display_name, sort_name, gender, avatar_preset, avatar_id)
      VALUES (${workspaceId}, ${actorId}, ${role}, ${displayName}, ${sortName(displayName)},
        ${gender}, ${avatarPreset}, ${avatarId})
      ON CONFLICT DO NOTHING`;
    if (changes === 0) return;
    appendEvent(plane, workspaceScopeOf(plane, workspaceId), {
      ...memberEvent("WorkspaceMemberJoined", actorId),
      aggregateVersion: 1,
    });
  });
}

/** Provided by domains that list people who may see or use something. It takes a former member off their lists. */
export const memberRights = serviceKey<(scope: WorkspaceScope, actorId: string) => void>("rights of members");

/** Whoever comes back later, perhaps as a viewer, is let into private things anew. */
export function endMembership(
  plane: ControlPlane,
  scope: WorkspaceScope,
  actorId: string,
  version: number,
): void {
  for (const withdraw of plane.services(memberRights)) withdraw(scope, actorId);
  plane.sql.run`DELETE FROM memberships WHERE workspace_id = ${scope.workspaceId} AND actor_id = ${actorId}`;
  appendEvent(plane, scope, {
    ...memberEvent("WorkspaceMemberLeft", actorId),
    aggregateVersion: version + 1,
  });
}

export const hasOtherOwner = ({ sql }: ControlPlane, workspaceId: string, actorId: string): boolean =>
  sql.get`SELECT 1 FROM owners WHERE workspace_id = ${workspaceId} AND actor_id <> ${actorId}` !== undefined;

/** How a member appears in the workspace; undefined for a non-member. */
export const findAppearance = ({ sql }: ControlPlane, workspaceId: string, actorId: string) =>
  sql.get`SELECT display_name AS displayName, avatar_id AS avatarId FROM memberships
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}` as
    | Pick<Appearance, "displayName" | "avatarId">
    | undefined;

/** Also of somebody who has left; "" for an account that is closed. */
export function lastNameOf(plane: ControlPlane, workspaceId: string, actorId: string): string {
  const profile = plane.sql.get`SELECT display_name AS name FROM profiles WHERE actor_id = ${actorId}`;
  return findAppearance(plane, workspaceId, actorId)?.displayName || String(profile?.["name"] ?? "");
}

export const listMemberNames = ({ sql }: ControlPlane, workspaceId: string) =>
  sql.all`SELECT actor_id AS id, display_name AS name FROM memberships
    WHERE workspace_id = ${workspaceId} ORDER BY sort_name` as unknown as readonly {
    readonly id: string;
    readonly name: string;
  }[];

export const listAdministrators = ({ sql }: ControlPlane, workspaceId: string): string[] =>
  sql.all`SELECT actor_id FROM memberships WHERE workspace_id = ${workspaceId} AND role IN ('OWNER', 'ADMIN')`.map(
    ({ actor_id: id }) => id as string,
  );
