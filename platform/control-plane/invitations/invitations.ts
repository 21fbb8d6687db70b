/*
 * Stores invitations to a workspace and lets the invited preview, accept or reject them. An
 * invitation is found either by its secret or, for an account with a proved address, by its id;
 * both ways meet in answer, which checks the address and the state before it records anything.
 * Accepting wraps that in a transaction that also creates the membership, while rejecting needs
 * answer alone. Whether an invitation is open is worked out from its stored state and the plane's
 * clock at each request.
 */
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import {
  onboardingOperations,
  type InvitationRecord,
} from "@corvane/client-sdk/controlPlane/operations/onboarding.ts";
import { recordAudit } from "../governance/services.ts";
import { findAccount, findAccountByName, setLoginName } from "../login/accounts.ts";
import { newPasswordHash, setPassword } from "../login/passwords.ts";
import { settleIn } from "../memberships/invitedProfile.ts";
import { controlPlaneModule, ApiError, type Caller, type ControlPlane } from "../module.ts";
import { allRows, fragment } from "../storage/fragments.ts";
import { joinWorkspace, requireMembership } from "../workspaces/membership.ts";
import {
  changeInvitation,
  findInvitation,
  findInvitationBySecret,
  givenRole,
  issueInvitation,
  type Invitation,
  type InvitationRequest,
} from "./invitationStore.ts";

const { checkInvitationV1, acceptInvitationV1, rejectInvitationV1 } = onboardingOperations;
const { listPersonalInvitations, acceptPersonalInvitation, rejectPersonalInvitation } = directOperations;

/**
 * An invitation is for one e-mail address. Its secret allows a preview, also without an account; joining
 * requires the account of that address, by the secret or from the account's list of invitations.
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

/**
 * The default gives rows that exist already an empty object, as SQLite refuses to add a NOT NULL
 * column without a default other than null.
 */
const profileMigration = `ALTER TABLE invitations ADD COLUMN profile TEXT NOT NULL DEFAULT '{}'`;

const LISTED = 100;

/** Without its secret, an invitation is only for an account whose owner has proved the address. */
function findOwnInvitation(plane: ControlPlane, { actorId }: Caller, id: string): Invitation | undefined {
  // For a managed account this finds no row, so the caller gets undefined and answer reports the
  // invitation as not found. The address itself is compared there, not here.
  const isProved = plane.sql.get`SELECT 1 FROM accounts WHERE id = ${actorId} AND managed_by IS NULL`;
  return isProved && findInvitation(plane, id);
}

/**
 * EXPIRED is derived and has no place in the table's states. An invitation whose expiry equals the
 * present moment has already expired.
 */
function statusOf({ now }: ControlPlane, { state, expiresAt }: Invitation): string {
  if (state !== "PENDING") return state;
  return expiresAt > now() ? "OPEN" : "EXPIRED";
}

/** The response may have been lost, so the same answer may be repeated. */
function answer(
  plane: ControlPlane,
  { actorId }: Caller,
  invitation: Invitation | undefined,
  state: "ACCEPTED" | "REJECTED",
): Invitation {
  // The order of the checks matters: someone with another address learns of the mismatch but not
  // of the invitation's status.
  const email = findAccount(plane, actorId)?.email;
  if (!invitation) throw new ApiError(404, "INVITATION_NOT_FOUND");
  if (invitation.email !== email) throw new ApiError(403, "INVITATION_ACCOUNT_MISMATCH");
  const status = statusOf(plane, invitation);
  // Passes an open invitation and one that already has the wanted state. Accepting one that is
  // ACCEPTED succeeds again, whereas accepting one that is REJECTED, REVOKED or EXPIRED gives a
  // 409 that names the status.
  if (status !== "OPEN" && status !== state) throw new ApiError(409, "INVITATION_NOT_OPEN", { status });
  if (status === "OPEN") {
    changeInvitation(plane, invitation, state === "ACCEPTED" ? "InvitationAccepted" : "InvitationRejected", {
      state,
    });
  }
  // Handed back as it was read before the change: a state of PENDING tells accept that this call,
  // and not an earlier one, answered the invitation.
  return invitation;
}

/**
 * One transaction covers the answer, the membership, the profile, the login and the audit entry,
 * so that a failure in one of them doesn't leave an invitation used up without its member.
 */
function accept(plane: ControlPlane, caller: Caller, found: Invitation | undefined, passwordHash?: string) {
  const { actorId } = caller;
  return plane.transaction(() => {
    const { tenantId, workspaceId, role, state, profile } = answer(plane, caller, found, "ACCEPTED");
    // Who was invited once and has left since doesn't come back by the same invitation.
    if (state === "PENDING") {
      joinWorkspace(plane, workspaceId, actorId, role);
      settleIn(plane, { tenantId, workspaceId }, actorId, profile);
      // Needs both the name from the invitation and a hash, so accepting without a password leaves
      // the login as it is.
      if (profile.loginAccount && passwordHash !== undefined) {
        setLoginName(plane, actorId, profile.loginAccount);
        setPassword(plane, actorId, passwordHash);
      }
      recordAudit(
        plane,
        { tenantId, workspaceId, actorId },
        { action: "member.joined", targetType: "workspace", targetId: workspaceId, payload: { role } },
      );
    }
    // The role comes from the membership, not from the invitation, so a repeated request reports
    // the present one. For somebody who has left since, this throws.
    return { workspaceId, ...requireMembership(plane, caller, workspaceId) };
  });
}

/** The login name that comes with the invitation, unless its addressee already signs in with a password or somebody else has it by now. */
function offeredLoginName(plane: ControlPlane, { email, profile }: Invitation): string | undefined {
  const { loginAccount } = profile;
  // A name that nobody has falls back to the invited address and so passes, as does one that this
  // address's own account has. If it belongs to an account with another address, it isn't offered.
  if (!loginAccount || (findAccountByName(plane, loginAccount)?.email ?? email) !== email) return undefined;
  const hasPassword = plane.sql
    .get`SELECT 1 FROM passwords JOIN accounts ON id = actor_id WHERE email = ${email}`;
  return hasPassword ? undefined : loginAccount;
}

/**
 * Joins by address, so an invitation sent before the account existed appears too. The expiry test
 * is the same strict one as in statusOf. The inviter's name is null once they are no longer a
 * member, and the newest invitations come first, in case the limit cuts the list.
 */
const readOpenInvitations = (plane: ControlPlane, actorId: string) =>
  allRows(
    plane,
    fragment`SELECT invitations.id, workspace_id AS workspaceId, workspaces.name AS workspaceName,
      ${givenRole} AS role,
      (SELECT display_name FROM memberships
        WHERE memberships.workspace_id = workspaces.id AND actor_id = invited_by) AS inviterName,
      expires_at AS expiresAt
    FROM accounts JOIN invitations USING (email) JOIN workspaces ON workspaces.id = workspace_id
    WHERE accounts.id = ${actorId} AND managed_by IS NULL
      AND state = 'PENDING' AND expires_at > ${plane.now()} AND workspaces.disabled = 0
    ORDER BY invitations.rowid DESC LIMIT ${LISTED}`,
  );

export const hasOpenInvitation = (plane: ControlPlane, actorId: string): boolean =>
  readOpenInvitations(plane, actorId).length > 0;

/** Returns the secret of the invitation's link. */
export const createInvitation = (
  plane: ControlPlane,
  invitedBy: string,
  request: InvitationRequest,
): string => issueInvitation(plane, invitedBy, request).secret;

/**
 * The table has to be created before the second migration can add a column to it.
 */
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
  migrations: { "create-invitations": migration, "add-profile": profileMigration },
  handlers: (plane) => ({
    checkInvitationV1: (_caller, secret): InvitationRecord => {
      const found = typeof secret === "string" ? findInvitationBySecret(plane, secret) : undefined;
      if (!found) throw new ApiError(404, "INVITATION_NOT_FOUND");
      const { tenantId, workspaceId, email, role, expiresAt } = found;
      const status = statusOf(plane, found);
      const loginAccount = offeredLoginName(plane, found);
      return {
        tenantId,
        workspaceId,
        email,
        role,
        loginAccount,
        status,
        expiresAt: new Date(expiresAt).toISOString(),
      };
    },

    async acceptInvitationV1(caller, { secret, password }) {
      // This first reading serves the password check and the hash; accept gets a fresh one.
      const found = findInvitationBySecret(plane, secret);
      // Only an invitation that comes with a login name takes a password.
      if (
        password !== undefined &&
        found?.state !== "ACCEPTED" &&
        !(found && offeredLoginName(plane, found))
      ) {
        // An unknown secret with a password ends here as well, not in a 404. An accepted
        // invitation gets past the check, so that repeating a lost request gives the same answer;
        // its new hash is then ignored.
        throw new ApiError(409, "INVITATION_LOGIN_POLICY_CHANGED");
      }
      const hash =
        password === undefined ? undefined : await newPasswordHash(plane, password, found?.email ?? "");
      // Read again: it may have been revoked while the hash was computed.
      const { workspaceId, role, version } = accept(
        plane,
        caller,
        findInvitationBySecret(plane, secret),
        hash,
      );
      return { workspaceId, role, version };
    },

    rejectInvitationV1: (caller, { secret }) => {
      answer(plane, caller, findInvitationBySecret(plane, secret), "REJECTED");
    },

    listPersonalInvitations: ({ actorId }) =>
      readOpenInvitations(plane, actorId).map((row) => ({
        ...row,
        expiresAt: new Date(row["expiresAt"] as number).toISOString(),
      })),

    // Passes no password hash, so a login name that comes with the invitation isn't set on this
    // way.
    acceptPersonalInvitation: (caller, invitationId) => {
      const { workspaceId, role } = accept(plane, caller, findOwnInvitation(plane, caller, invitationId));
      return { workspaceId, role };
    },

    rejectPersonalInvitation: (caller, invitationId) => {
      const { id } = answer(plane, caller, findOwnInvitation(plane, caller, invitationId), "REJECTED");
      // The state is written out because the record from answer still holds the one from before
      // the change.
      return { id, state: "REJECTED" };
    },
  }),
});
