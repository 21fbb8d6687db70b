import { randomInt } from "node:crypto";
import type { WorkspaceRole } from "@corvane/client-sdk/controlPlane/operation.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import {
  onboardingOperations,
  type InvitationRecord,
} from "@corvane/client-sdk/controlPlane/operations/onboarding.ts";
import { findAccount } from "../login/accounts.ts";
import { hashOf } from "../login/secrets.ts";
import { newId } from "../ids.ts";
import { controlPlaneModule, ApiError, type Caller, type ControlPlane } from "../module.ts";
import { appendEvent } from "../events/eventLog.ts";
import { joinWorkspace, requireMembership, workspaceScopeOf } from "../workspaces/membership.ts";

const { checkInvitationV1, acceptInvitationV1, rejectInvitationV1 } = onboardingOperations;
const { listPersonalInvitations, acceptPersonalInvitation, rejectPersonalInvitation } = directOperations;

/**
 * An invitation is for one e-mail address. Its secret tells what it is for, also without an account; joining
 * takes the account of that address, by the secret or from the list that the account sees.
 */
const migration = `
  CREATE TABLE invitations (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    invited_by TEXT REFERENCES accounts ON DELETE SET NULL,
    email TEXT NOT NULL,
    role TEXT NOT NULL CHECK (role IN ('ADMIN', 'MEMBER', 'VIEWER')),
    secret_hash TEXT NOT NULL UNIQUE,
    state TEXT NOT NULL DEFAULT 'PENDING' CHECK (state IN ('PENDING', 'ACCEPTED', 'REJECTED', 'REVOKED')),
    expires_at INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    version INTEGER NOT NULL DEFAULT 1
  ) STRICT;
  CREATE INDEX invitations_of_workspace ON invitations (workspace_id);
  CREATE INDEX invitations_to_address ON invitations (email)`;

/** None is easily taken for another. */
const SECRET_CHARACTERS = "23456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz";
const SECRET_LENGTH = 48;
const LISTED = 100;

interface Invitation {
  readonly id: string;
  readonly workspaceId: string;
  readonly tenantId: string;
  readonly email: string;
  readonly role: WorkspaceRole;
  readonly state: "PENDING" | "ACCEPTED" | "REJECTED" | "REVOKED";
  readonly expiresAt: number;
}

const findById = ({ sql }: ControlPlane, id: string) =>
  sql.get`SELECT invitations.id, workspace_id AS workspaceId, tenant_id AS tenantId, email, role, state,
      expires_at AS expiresAt
    FROM invitations JOIN workspaces ON workspaces.id = workspace_id
    WHERE invitations.id = ${id}` as unknown as Invitation | undefined;

function findBySecret(plane: ControlPlane, secret: string): Invitation | undefined {
  const row = plane.sql.get`SELECT id FROM invitations WHERE secret_hash = ${hashOf(secret)}`;
  return row && findById(plane, row["id"] as string);
}

function statusOf({ now }: ControlPlane, { state, expiresAt }: Invitation): string {
  if (state !== "PENDING") return state;
  return expiresAt > now() ? "OPEN" : "EXPIRED";
}

function announce(
  plane: ControlPlane,
  workspaceId: string,
  eventType: string,
  row: Readonly<Record<string, unknown>>,
): void {
  appendEvent(plane, workspaceScopeOf(plane, workspaceId), {
    aggregateType: "invitation",
    aggregateId: row["id"] as string,
    aggregateVersion: row["version"] as number,
    eventType,
  });
}

/** The answer may have been lost, so the same one may be given again. */
function answer(
  plane: ControlPlane,
  { actorId }: Caller,
  invitation: Invitation | undefined,
  state: "ACCEPTED" | "REJECTED",
): Invitation {
  const email = findAccount(plane, actorId)?.email;
  if (!invitation) throw new ApiError(404, "INVITATION_NOT_FOUND");
  if (invitation.email !== email) throw new ApiError(403, "INVITATION_ACCOUNT_MISMATCH");
  const status = statusOf(plane, invitation);
  if (status !== "OPEN" && status !== state) throw new ApiError(409, "INVITATION_NOT_OPEN", { status });
  if (status === "OPEN") {
    plane.transaction(() => {
      const row = plane.sql.get`UPDATE invitations SET state = ${state}, version = version + 1
        WHERE id = ${invitation.id} RETURNING id, version`;
      announce(
        plane,
        invitation.workspaceId,
        state === "ACCEPTED" ? "InvitationAccepted" : "InvitationRejected",
        row ?? {},
      );
    });
  }
  return invitation;
}

function accept(plane: ControlPlane, caller: Caller, found: Invitation | undefined) {
  return plane.transaction(() => {
    const wasOpen = found?.state === "PENDING";
    const { workspaceId, role } = answer(plane, caller, found, "ACCEPTED");
    // Who was invited once and has left since doesn't come back by the same invitation.
    if (wasOpen) joinWorkspace(plane, workspaceId, caller.actorId, role);
    return { workspaceId, ...requireMembership(plane, caller, workspaceId) };
  });
}

const readOpenInvitations = ({ sql, now }: ControlPlane, actorId: string) =>
  sql.all`SELECT invitations.id, workspace_id AS workspaceId, workspaces.name AS workspaceName, role,
      (SELECT display_name FROM memberships
        WHERE memberships.workspace_id = workspaces.id AND actor_id = invited_by) AS inviterName,
      expires_at AS expiresAt
    FROM accounts JOIN invitations USING (email) JOIN workspaces ON workspaces.id = workspace_id
    WHERE accounts.id = ${actorId} AND state = 'PENDING' AND expires_at > ${now()} AND workspaces.disabled = 0
    ORDER BY invitations.rowid DESC LIMIT ${LISTED}`;

export const hasOpenInvitation = (plane: ControlPlane, actorId: string): boolean =>
  readOpenInvitations(plane, actorId).length > 0;

export interface InvitationRequest {
  readonly workspaceId: string;
  readonly email: string;
  readonly role: "ADMIN" | "MEMBER" | "VIEWER";
  readonly expiresAt: number;
}

/** Gives the secret, which nobody can read again. It takes the place of what the address was sent before. */
export function createInvitation(
  plane: ControlPlane,
  invitedBy: string,
  { workspaceId, role, expiresAt, ...request }: InvitationRequest,
): string {
  const { sql, now, transaction } = plane;
  const id = newId();
  const email = request.email.toLowerCase();
  const secret = Array.from(
    { length: SECRET_LENGTH },
    () => SECRET_CHARACTERS[randomInt(SECRET_CHARACTERS.length)],
  ).join("");
  transaction(() => {
    const isMember = sql.get`SELECT 1 FROM memberships JOIN accounts ON id = actor_id
      WHERE workspace_id = ${workspaceId} AND email = ${email}`;
    if (isMember) throw new ApiError(409, "INVITATION_MEMBER_EXISTS");
    const replaced = sql.all`UPDATE invitations SET state = 'REVOKED', version = version + 1
      WHERE workspace_id = ${workspaceId} AND email = ${email} AND state = 'PENDING' RETURNING id, version`;
    for (const row of replaced) announce(plane, workspaceId, "InvitationRevoked", row);
    sql.run`INSERT INTO invitations
        (id, workspace_id, invited_by, email, role, secret_hash, expires_at, created_at)
      VALUES (${id}, ${workspaceId}, ${invitedBy}, ${email}, ${role},
        ${hashOf(secret)}, ${expiresAt}, ${now()})`;
    announce(plane, workspaceId, "InvitationCreated", { id, version: 1 });
  });
  return secret;
}

export const invitations = controlPlaneModule({
  name: "invitations",
  operations: {
    checkInvitationV1,
    acceptInvitationV1,
    rejectInvitationV1,
    listPersonalInvitations,
    acceptPersonalInvitation,
    rejectPersonalInvitation,
  },
  migrations: { "create-invitations": migration },
  handlers: (plane) => ({
    checkInvitationV1: (_caller, secret): InvitationRecord => {
      const found = typeof secret === "string" ? findBySecret(plane, secret) : undefined;
      if (!found) throw new ApiError(404, "INVITATION_NOT_FOUND");
      const { tenantId, workspaceId, email, role, expiresAt } = found;
      const status = statusOf(plane, found);
      return { tenantId, workspaceId, email, role, status, expiresAt: new Date(expiresAt).toISOString() };
    },

    acceptInvitationV1: (caller, { secret, password }) => {
      // It would belong to a login account that comes with the invitation, and none does.
      if (password !== undefined) throw new ApiError(409, "INVITATION_LOGIN_POLICY_CHANGED");
      const { workspaceId, role, version } = accept(plane, caller, findBySecret(plane, secret));
      return { workspaceId, role, version };
    },

    rejectInvitationV1: (caller, { secret }) => {
      answer(plane, caller, findBySecret(plane, secret), "REJECTED");
    },

    listPersonalInvitations: ({ actorId }) =>
      readOpenInvitations(plane, actorId).map((row) => ({
        ...row,
        expiresAt: new Date(row["expiresAt"] as number).toISOString(),
      })),

    acceptPersonalInvitation: (caller, invitationId) => {
      const { workspaceId, role } = accept(plane, caller, findById(plane, invitationId));
      return { workspaceId, role };
    },

    rejectPersonalInvitation: (caller, invitationId) => {
      const { id } = answer(plane, caller, findById(plane, invitationId), "REJECTED");
      return { id, state: "REJECTED" };
    },
  }),
});
