import { randomUUID } from "node:crypto";
import type { KeltWebSessionContext } from "@corvane/client-sdk/controlPlane/operations/externalTodos.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { openSecret, sealSecret } from "../storage/sealedSecrets.ts";
import {
  addressesOf,
  applicationTable,
  requireKeltApplication,
  type TodoApplication,
} from "./applications.ts";
import type { TodoOwner } from "./todos.ts";

/** Members' logins at the office platform, as their desktops have shared them. Each is sealed for its member. */
export const keltSessionsMigration = `
  CREATE TABLE kelt_sessions (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    application_id TEXT NOT NULL,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    generation TEXT NOT NULL,
    sealed_session TEXT NOT NULL,
    PRIMARY KEY (workspace_id, application_id, actor_id)
  ) STRICT, WITHOUT ROWID`;

/** Logins and to-dos are the company's, which somebody who has left is no longer part of. */
export const formerMembersMigration = `
  CREATE TRIGGER todos_of_former_member AFTER DELETE ON memberships BEGIN
    DELETE FROM kelt_sessions WHERE workspace_id = OLD.workspace_id AND actor_id = OLD.actor_id;
    DELETE FROM external_todos WHERE workspace_id = OLD.workspace_id AND actor_id = OLD.actor_id;
  END`;

/** The generation of a copy that doesn't exist yet. */
const NONE = "none";

/** Stands with the time in place of a login that the member has ended, so that no desktop shares an older one. */
const REVOKED = "revoked:";

const contextOf = ({ workspaceId, actorId }: TodoOwner, applicationId: string) =>
  `kelt-session:${JSON.stringify([workspaceId, applicationId, actorId])}`;

function findSession({ sql }: ControlPlane, { workspaceId, actorId }: TodoOwner, applicationId: string) {
  return sql.get`SELECT generation, sealed_session AS sealed FROM kelt_sessions
    WHERE workspace_id = ${workspaceId} AND application_id = ${applicationId} AND actor_id = ${actorId}` as
    | { readonly generation: string; readonly sealed: string }
    | undefined;
}

export function readKeltSession(
  plane: ControlPlane,
  owner: TodoOwner,
  applicationId: string,
): string | undefined {
  const stored = findSession(plane, owner, applicationId);
  if (!stored || stored.sealed.startsWith(REVOKED)) return undefined;
  return openSecret(plane, contextOf(owner, applicationId), stored.sealed);
}

function contextFor(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  application: TodoApplication,
): KeltWebSessionContext {
  const { id, pcBaseUrl = "", oauthClientId = null } = application;
  const stored = findSession(plane, caller, id);
  return {
    actorId: caller.actorId,
    application: { id, pcBaseUrl, ...addressesOf(application), oauthClientId },
    generation: stored?.generation ?? NONE,
    ...(stored?.sealed.startsWith(REVOKED) && {
      signedOutForMs: plane.now() - Number(stored.sealed.slice(REVOKED.length)),
    }),
  };
}

/** Also for a disabled application, whose logins can still be revoked. */
export const keltContext = (plane: ControlPlane, caller: WorkspaceCaller, applicationId: string) =>
  contextFor(plane, caller, applicationTable.get(plane, caller, applicationId));

export function keltContextWithSession(plane: ControlPlane, caller: WorkspaceCaller, applicationId: string) {
  const context = keltContext(plane, caller, applicationId);
  const session = readKeltSession(plane, caller, applicationId);
  return session === undefined ? context : { ...context, session };
}

export interface KeltMember extends TodoOwner {
  readonly applicationId: string;
}

/** All members whose logins are here, but for disabled accounts. */
export const listKeltMembers = ({ sql }: ControlPlane): readonly KeltMember[] =>
  sql.all`SELECT workspaces.tenant_id AS tenantId, workspace_id AS workspaceId, actor_id AS actorId,
    application_id AS applicationId FROM kelt_sessions
    JOIN workspaces ON workspaces.id = workspace_id JOIN accounts ON accounts.id = actor_id
    WHERE accounts.disabled = 0 AND sealed_session NOT LIKE ${`${REVOKED}%`}` as never;

/** The platform refuses it. The member's desktop shares another one when it next finds none here. */
export function dropKeltSession(plane: ControlPlane, owner: KeltMember, refused: string): void {
  const { workspaceId, actorId, applicationId } = owner;
  if (readKeltSession(plane, owner, applicationId) !== refused) return;
  plane.sql.run`DELETE FROM kelt_sessions
    WHERE workspace_id = ${workspaceId} AND application_id = ${applicationId} AND actor_id = ${actorId}`;
}

/** Another desktop may have shared or revoked a login since the caller looked. */
function requireGeneration(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  generation: string,
): void {
  if ((findSession(plane, caller, id)?.generation ?? NONE) !== generation)
    throw new ApiError(409, "OSTREL_KELT_WEB_SESSION_CHANGED");
}

export function shareKeltSession(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  applicationId: string,
  { generation, session }: { readonly generation: string; readonly session: string },
): void {
  const { id } = requireKeltApplication(plane, caller, applicationId);
  const sealed = sealSecret(plane, contextOf(caller, id), session);
  plane.transaction(() => {
    requireGeneration(plane, caller, id, generation);
    plane.sql.run`INSERT OR REPLACE INTO kelt_sessions
      VALUES (${caller.workspaceId}, ${id}, ${caller.actorId}, ${randomUUID()}, ${sealed})`;
  });
}

export function revokeKeltSession(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  { generation }: { readonly generation: string },
): void {
  plane.transaction(() => {
    requireGeneration(plane, caller, id, generation);
    plane.sql.run`INSERT OR REPLACE INTO kelt_sessions
      VALUES (${caller.workspaceId}, ${id}, ${caller.actorId}, ${randomUUID()}, ${`${REVOKED}${plane.now()}`})`;
  });
}
