/*
 * Stores who may see, use or manage a worker or a squad, and works out what a given member may do
 * with it. A policy row holds the version, and grant rows hold one rank per subject; reading turns
 * these rows back into permission grants. `accessRank` folds ownership, role and grants into one
 * number to compare with `rankOf`. `replacePolicy` reads the policy, checks the right to manage,
 * parses the new grants and then writes them under a new version. `writeGrants` replaces the rows
 * whole and keeps the `shared` column of `workers` in step with the workspace grant.
 */
import {
  areGrantsValid,
  GRANT_ACTIONS,
  grantRowsFromPermissions,
  MAX_GRANTS,
  permissionsFromGrantRows,
  type GrantTarget,
} from "@corvane/client-sdk/agents/grantRows.ts";
import {
  parseRuduzororPermissionGrants,
  WORKSPACE_GRANT,
  type PermissionGrant,
  type PermissionPolicy,
  type ResourceKind,
} from "@corvane/client-sdk/agents/permissions.ts";
import { isOneOf, isRecord } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { findOrganization } from "../organizations/services.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { writeVersioned } from "../storage/versioned.ts";
import { findAppearance, hasRole } from "../workspaces/membership.ts";
import { squadAccess, type Member } from "./services.ts";
import { findWorker, VERSION_CONFLICT } from "./store.ts";

/**
 * Who may see, use and manage a worker or a squad. A subject is "" for the whole workspace, an actor id,
 * "unit:ID" for an organization alone, or "tree:ID" for one with all below it.
 */
export const permissionMigration = `
  CREATE TABLE resource_policies (
    resource_id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    version INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE resource_grants (
    resource_id TEXT NOT NULL REFERENCES resource_policies ON DELETE CASCADE,
    subject_id TEXT NOT NULL,
    rank INTEGER NOT NULL,
    PRIMARY KEY (resource_id, subject_id)
  ) STRICT;
  CREATE INDEX resource_grants_of_subject ON resource_grants (subject_id);
  CREATE TRIGGER policy_of_deleted_worker AFTER DELETE ON workers BEGIN
    DELETE FROM resource_policies WHERE resource_id = OLD.id;
  END`;

/**
 * The least that `accessRank` needs to know, so workers and squads can both be passed to it.
 */
export interface Resource {
  readonly id: string;
  readonly ownerId: string;
}

const invalidGrants = () => new ApiError(400, "REQUEST_INVALID", { field: "grants" });

export const accessDenied = () => new ApiError(403, "RUDUZOROR_ACCESS_DENIED");

/** Each includes those before it. The action "READ" grants "USE". */
const LEVELS = ["VIEW", "USE", "MANAGE"] as const;

/**
 * Gives VIEW 1, USE 2 and MANAGE 3, which leaves 0 for no access. Ranks are stored in
 * `resource_grants`, so reordering `LEVELS` or inserting a level would change what existing rows
 * mean.
 */
export const rankOf = (level: (typeof LEVELS)[number]): number => LEVELS.indexOf(level) + 1;

/**
 * A viewer is refused even as the owner, in line with `accessRank`, which caps viewers at VIEW.
 */
export const ownsOrAdministers = ({ actorId, role }: Member, ownerId: string): boolean =>
  role !== "VIEWER" && (actorId === ownerId || hasRole(role, "ADMIN"));

/**
 * Lists the subjects through which an organization's grants reach the member. Someone in "b",
 * whose parent is "a", gets "unit:b", "tree:b" and "tree:a". There is no "unit:a", because a grant
 * to "a" alone doesn't reach down to "b".
 */
function organizationSubjects(plane: ControlPlane, member: Member): string[] {
  // Undefined without a membership row and null without an organization; both lead to an empty
  // list.
  const own = plane.sql.get`SELECT organization_id FROM memberships
    WHERE workspace_id = ${member.workspaceId} AND actor_id = ${member.actorId}`?.["organization_id"] as
    | string
    | null
    | undefined;
  const subjects = own ? [`unit:${own}`] : [];
  // Starts at the member's own organization, since a tree includes its root, and climbs until one
  // has no parent or can't be found.
  for (let id = own; id; id = findOrganization(plane, member, id)?.parentId) subjects.push(`tree:${id}`);
  return subjects;
}

/** Selects the ids of the resources that are granted to the member or to their organization. */
export const grantedResourceIds = (plane: ControlPlane, member: Member): Fragment =>
  fragment`SELECT DISTINCT resource_id FROM resource_grants WHERE subject_id IN
    (SELECT value FROM json_each(${JSON.stringify([member.actorId, ...organizationSubjects(plane, member)])}))`;

/**
 * The highest rank among the grants that reach the member. With USE (2) for the workspace and
 * MANAGE (3) for the member's organization the result is 3: no grant lowers another.
 */
function grantedRank(plane: ControlPlane, member: Member, id: string): number {
  // Organization subjects are told by their colon, so an actor id must never contain one. This
  // returns the grants of every organization, which are narrowed to the member's own below.
  const grants = plane.sql.all`SELECT subject_id, rank FROM resource_grants
    WHERE resource_id = ${id} AND (subject_id IN ('', ${member.actorId}) OR instr(subject_id, ':'))`.map(
    (row) => ({ subject: row["subject_id"] as string, rank: Number(row["rank"]) }),
  );
  // Finding the member's organizations takes at least one more query, so it is skipped unless a
  // grant names an organization.
  const own = grants.some(({ subject }) => subject.includes(":")) ? organizationSubjects(plane, member) : [];
  const ranks = grants.filter(({ subject }) => !subject.includes(":") || own.includes(subject));
  // The leading 0 is the result without grants; `Math.max` of nothing would be -Infinity.
  return Math.max(0, ...ranks.map(({ rank }) => rank));
}

/** To compare with `rankOf`; 0 for a resource that the member may not see. */
export function accessRank(plane: ControlPlane, member: Member, { id, ownerId }: Resource): number {
  const { actorId, role } = member;
  const rank =
    actorId === ownerId || hasRole(role, "ADMIN") ? rankOf("MANAGE") : grantedRank(plane, member, id);
  // The cap comes last, so it also holds for a viewer who owns the resource: 3 becomes 1, while 0
  // stays 0.
  return role === "VIEWER" ? Math.min(rank, rankOf("VIEW")) : rank;
}

/**
 * Has to stay the inverse of `targetOf`, or stored grants would read back as something else.
 */
function subjectOf({ kind, id, includeDescendants }: GrantTarget): string {
  return kind === "ORGANIZATION" ? `${includeDescendants ? "tree" : "unit"}:${id}` : id;
}

function targetOf(subject: string): GrantTarget {
  // "tree:a" splits into "tree" and "a". Without a colon `id` is undefined, which leaves the
  // workspace or a member.
  const [reach, id] = subject.split(":");
  if (id !== undefined) return { kind: "ORGANIZATION", id, includeDescendants: reach === "tree" };
  return { kind: subject === "" ? "WORKSPACE" : "MEMBER", id: subject };
}

/** Whoever manages also reads. */
const actionsOf = (manages: boolean) => (manages ? GRANT_ACTIONS : (["READ"] as const));

/**
 * A resource without a policy row counts as version 0.
 */
const policyVersion = ({ sql }: ControlPlane, id: string) =>
  Number(sql.get`SELECT version FROM resource_policies WHERE resource_id = ${id}`?.["version"] ?? 0);

/**
 * The grants come back in the order of their insertion. A rank below MANAGE reads back as "READ".
 */
const grantsOf = ({ sql }: ControlPlane, id: string): PermissionGrant[] =>
  permissionsFromGrantRows(
    sql.all`SELECT subject_id, rank FROM resource_grants WHERE resource_id = ${id} ORDER BY rowid`.map(
      (row) => ({
        targets: [targetOf(row["subject_id"] as string)],
        actions: actionsOf(Number(row["rank"]) === rankOf("MANAGE")),
      }),
    ),
  );

/** A new resource gets its first grants at version 0. */
export function writeGrants(
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceScope,
  id: string,
  version: number,
  grants: readonly PermissionGrant[],
): void {
  // The policy row comes first, because the grant rows refer to it. Where one exists, its version
  // alone changes.
  sql.run`INSERT INTO resource_policies VALUES (${id}, ${workspaceId}, ${version})
    ON CONFLICT DO UPDATE SET version = excluded.version`;
  // Whatever is not in `grants` is lost here, so callers have to pass the full set.
  sql.run`DELETE FROM resource_grants WHERE resource_id = ${id}`;
  // Stays 0 without a workspace grant, and otherwise ends as 2 for USE or 3 for MANAGE.
  let shared = 0;
  for (const { targets, actions } of grantRowsFromPermissions(grants)) {
    const rank = rankOf(actions.includes("MANAGE") ? "MANAGE" : "USE");
    for (const target of targets) {
      // The primary key allows one row per resource and subject, so a target that came twice would
      // make this insert fail.
      sql.run`INSERT INTO resource_grants VALUES (${id}, ${subjectOf(target)}, ${rank})`;
      if (target.kind === "WORKSPACE") shared = rank;
    }
  }
  // Copies the workspace's rank to the worker's own row. An id that belongs to no worker changes
  // nothing.
  sql.run`UPDATE workers SET shared = ${shared} WHERE id = ${id}`;
}

export const isShared = ({ sql }: ControlPlane, id: string): boolean =>
  sql.get`SELECT 1 FROM resource_grants WHERE resource_id = ${id} AND subject_id = ''` !== undefined;

/** Adds or removes the grant for the whole workspace, and leaves the others alone. */
export function setShared(plane: ControlPlane, scope: WorkspaceScope, id: string, shared: boolean): void {
  // An earlier workspace grant is taken out first, so sharing again replaces it instead of adding
  // a second one.
  const others = grantsOf(plane, id).filter(({ subjectKind }) => subjectKind !== "WORKSPACE");
  // The workspace grant needs a place of its own, so the others may number at most `MAX_GRANTS` -
  // 1.
  if (shared && others.length >= MAX_GRANTS) throw invalidGrants();
  // No tag is asked for here, but the version still rises, so a policy that was read earlier is
  // recognisably out of date.
  writeGrants(plane, scope, id, policyVersion(plane, id) + 1, shared ? [WORKSPACE_GRANT, ...others] : others);
}

/**
 * Takes back what was granted to this actor by id. What reaches them through the workspace or an
 * organization stays.
 */
export function withdrawGrants(
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceScope,
  actorId: string,
): void {
  // Read before the loop, since the deletions remove the very rows that this query selects by. The
  // join is needed because the workspace is stored with the policy, not with the grant.
  const resources = sql.all`SELECT resource_id FROM resource_grants JOIN resource_policies USING (resource_id)
    WHERE subject_id = ${actorId} AND workspace_id = ${workspaceId}`;
  for (const { resource_id: id = "" } of resources) {
    sql.run`DELETE FROM resource_grants WHERE resource_id = ${id} AND subject_id = ${actorId}`;
    sql.run`UPDATE resource_policies SET version = version + 1 WHERE resource_id = ${id}`;
  }
}

/** Who may do what, by their names. */
export const describeGrants = (plane: ControlPlane, scope: WorkspaceScope, id: string): object =>
  Object.fromEntries(
    grantRowsFromPermissions(grantsOf(plane, id.toLowerCase())).flatMap(({ targets, actions }) =>
      targets.map((target) => {
        // Undefined for an organization or member that can't be found, who is then listed by id.
        const name =
          target.kind === "ORGANIZATION"
            ? findOrganization(plane, scope, target.id)?.name
            : findAppearance(plane, scope.workspaceId, target.id)?.displayName;
        const level = actions.includes("MANAGE") ? "MANAGE" : "READ";
        return [target.kind === "WORKSPACE" ? "everyone" : (name ?? target.id), level];
      }),
    ),
  );

/**
 * Undefined stands for a resource that can't be found, for a worker of another kind and, with
 * squads, for a plane that has no squad service.
 */
function ownerOf(plane: ControlPlane, member: Member, kind: string, id: string): string | undefined {
  if (kind === "SQUAD") return plane.services(squadAccess)[0]?.find(member, id)?.ownerId;
  const worker = findWorker(plane, member, id);
  return worker?.workerKind === kind ? worker.ownerId : undefined;
}

export function readPolicy(
  plane: ControlPlane,
  member: Member,
  kind: string,
  resourceId: string,
): PermissionPolicy {
  const id = resourceId.toLowerCase();
  const ownerId = ownerOf(plane, member, kind, id);
  const rank = ownerId === undefined ? 0 : accessRank(plane, member, { id, ownerId });
  // Missing and invisible resources give the same 404, so the error doesn't reveal that a hidden
  // one exists.
  if (ownerId === undefined || rank === 0) {
    throw new ApiError(404, kind === "SQUAD" ? "SQUAD_NOT_FOUND" : "WORKER_NOT_FOUND");
  }
  return {
    kind: kind as ResourceKind,
    resourceId: id,
    ownerId,
    version: policyVersion(plane, id),
    grants: grantsOf(plane, id),
    canManage: rank === rankOf("MANAGE"),
  };
}

/** A denial or an unknown action is refused, because nothing here would enforce it. */
const isSupported = ({ effect, action }: PermissionGrant) =>
  effect === "ALLOW" && (action === "USE" || isOneOf(action, GRANT_ACTIONS));

/** The grants as they will be read back. */
function parseGrants(body: unknown): readonly PermissionGrant[] {
  let given: readonly PermissionGrant[];
  try {
    // A body that is no record reaches the parser as undefined, and whatever the parser throws
    // becomes the same 400.
    given = parseRuduzororPermissionGrants(isRecord(body) ? body["grants"] : undefined);
  } catch {
    throw invalidGrants();
  }
  const grants = permissionsFromGrantRows(
    grantRowsFromPermissions(given).map(({ targets, actions }) => ({
      targets,
      actions: actionsOf(actions.includes("MANAGE")),
    })),
  );
  // Effects and actions are checked on the grants as given, since the rebuilt ones come from
  // targets and actions alone. `areGrantsValid` looks at the rebuilt ones, because those are
  // stored.
  if (!given.every(isSupported) || !areGrantsValid(grants)) throw invalidGrants();
  return grants;
}

export function replacePolicy(
  plane: ControlPlane,
  member: Member,
  kind: string,
  resourceId: string,
  tag: string,
  body: unknown,
): PermissionPolicy {
  // Throws the 404 for those who can't see the resource, which leaves the 403 to those who see it
  // but don't manage it.
  const policy = readPolicy(plane, member, kind, resourceId);
  if (!policy.canManage) throw accessDenied();
  const grants = parseGrants(body);
  const write = {
    tag,
    currentVersion: () => policy.version,
    conflictCode: VERSION_CONFLICT,
    aggregateType: kind === "SQUAD" ? "squad" : "agent",
    aggregateId: policy.resourceId,
    eventType: "PermissionsChanged",
    payload: kind === "SQUAD" ? {} : { workerId: policy.resourceId },
  };
  return writeVersioned(plane, member, write, (version) => {
    writeGrants(plane, member, policy.resourceId, version, grants);
    // Worked out again after the write, because members can take away their own right. Someone who
    // managed through a grant that is now gone gets false, while the owner keeps true.
    const canManage = accessRank(plane, member, { ...policy, id: policy.resourceId }) === rankOf("MANAGE");
    return { ...policy, version, grants, canManage };
  });
}
