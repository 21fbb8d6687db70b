/*
 * Keeps invitations in the database from issue to their end, and appends an event for each one
 * created or changed. Reads go through selectInvitations, which works out the role an invitation
 * still gives; changes of state go through changeInvitation, which raises the version. An address
 * has at most one pending invitation per workspace, because issuing one first revokes those before
 * it. Addresses are stored in lower case, so lookups by address must lower theirs first.
 */
import { randomInt } from "node:crypto";
import type { InvitationRole } from "@corvane/client-sdk/memberships/records.ts";
import { appendEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import { hashOf } from "../login/secrets.ts";
import type { ImportedProfile } from "../memberships/invitedProfile.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { allRows, fragment, type Fragment } from "../storage/fragments.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { workspaceScopeOf } from "../workspaces/membership.ts";

/** None is easily taken for another. */
const SECRET_CHARACTERS = "23456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz";
/**
 * With 57 possible characters this gives about 280 bits of randomness.
 */
const SECRET_LENGTH = 48;

/**
 * An invitation as selectInvitations reads it: `role` is the role it gives now, which can be lower
 * than the stored one, and the tenant comes from the workspace's row.
 */
export interface Invitation extends WorkspaceScope {
  readonly id: string;
  readonly email: string;
  readonly role: InvitationRole;
  readonly state: "PENDING" | "ACCEPTED" | "REJECTED" | "REVOKED";
  /**
   * In milliseconds, like `createdAt`, and compared with `plane.now()`. Passing it doesn't alter
   * `state`.
   */
  readonly expiresAt: number;
  readonly createdAt: number;
  readonly version: number;
  readonly profile: ImportedProfile;
}

/** Administrators are made only by who still is one; otherwise the invited join as members. */
export const givenRole = fragment`iif(role = 'ADMIN' AND state = 'PENDING' AND NOT EXISTS (
    SELECT 1 FROM memberships AS inviter WHERE inviter.workspace_id = invitations.workspace_id
      AND inviter.actor_id = invited_by AND inviter.role IN ('OWNER', 'ADMIN')), 'MEMBER', role)`;

/** `clauses` begins with the condition. */
export const selectInvitations = (plane: ControlPlane, clauses: Fragment): Invitation[] =>
  allRows(
    plane,
    fragment`SELECT id, workspace_id AS workspaceId, email, ${givenRole} AS role, state, expires_at AS expiresAt,
        created_at AS createdAt, version, profile,
        (SELECT tenant_id FROM workspaces WHERE workspaces.id = workspace_id) AS tenantId
      FROM invitations WHERE ${clauses}`,
  ).map((row) => ({ ...row, profile: JSON.parse(row["profile"] as string) as unknown }) as Invitation);

export const findInvitation = (plane: ControlPlane, id: string): Invitation | undefined =>
  selectInvitations(plane, fragment`id = ${id}`)[0];

/**
 * The secret itself isn't stored, so the given one is hashed and the hashes are compared.
 */
export const findInvitationBySecret = (plane: ControlPlane, secret: string): Invitation | undefined =>
  selectInvitations(plane, fragment`secret_hash = ${hashOf(secret)}`)[0];

export const listOpenInvitations = (plane: ControlPlane, { workspaceId }: WorkspaceScope): Invitation[] =>
  selectInvitations(
    plane,
    fragment`workspace_id = ${workspaceId} AND state = 'PENDING' AND expires_at > ${plane.now()}`,
  );

function announce(
  plane: ControlPlane,
  scope: WorkspaceScope,
  eventType: string,
  id: string,
  version: number,
): void {
  const { tenantId, workspaceId } = scope;
  appendEvent(
    plane,
    { tenantId, workspaceId },
    { aggregateType: "invitation", aggregateId: id, aggregateVersion: version, eventType },
  );
}

/**
 * Writes the change, raises the version by one and appends the event in one transaction. The row
 * is overwritten with the values of `invitation`, so it should be freshly read.
 */
export function changeInvitation(
  plane: ControlPlane,
  invitation: Invitation,
  eventType: string,
  change: Partial<Pick<Invitation, "state" | "role" | "profile">>,
): Invitation {
  const changed = { ...invitation, ...change, version: invitation.version + 1 };
  const { id, state, role, profile, version } = changed;
  plane.transaction(() => {
    // This stores the role as it was read. If an inviter has lost the right to make
    // administrators, a pending ADMIN invitation reads as MEMBER, and MEMBER has to be written
    // here because `givenRole` no longer lowers it once the state has changed.
    plane.sql.run`UPDATE invitations
      SET state = ${state}, role = ${role}, profile = ${JSON.stringify(profile)}, version = ${version} WHERE id = ${id}`;
    announce(plane, changed, eventType, id, version);
  });
  return changed;
}

// "+" keeps SQLite on the address index.
const sentTo = (workspaceId: string, email: string) =>
  fragment`email = ${email} AND +workspace_id = ${workspaceId}`;

/**
 * What an import has said of somebody who has yet to join. Whoever has joined and left begins anew: an organization
 * also gives rights.
 */
function awaitedProfile(plane: ControlPlane, workspaceId: string, email: string): ImportedProfile {
  const [latest] = selectInvitations(
    plane,
    fragment`${sentTo(workspaceId, email)} ORDER BY rowid DESC LIMIT 1`,
  );
  // Only the newest invitation counts. A revoked or rejected one still hands on its profile, while
  // an accepted one gives an empty profile even if older ones had more.
  return latest && latest.state !== "ACCEPTED" ? latest.profile : {};
}

function revokeInvitationsTo(plane: ControlPlane, workspaceId: string, email: string): void {
  const pending = selectInvitations(plane, fragment`${sentTo(workspaceId, email)} AND state = 'PENDING'`);
  for (const invitation of pending)
    changeInvitation(plane, invitation, "InvitationRevoked", { state: "REVOKED" });
}

/** Ends the invitations of somebody who joins without one, and gives what an import has said of them. */
export function takeInvitationsTo(
  plane: ControlPlane,
  workspaceId: string,
  address: string,
): ImportedProfile {
  const email = address.toLowerCase();
  // Has to be read before the update below empties the profiles.
  const profile = awaitedProfile(plane, workspaceId, email);
  revokeInvitationsTo(plane, workspaceId, email);
  // Empties the profile in every invitation to this address, closed ones too, so that a later
  // invitation can't take up the old details again.
  plane.sql
    .run`UPDATE invitations SET profile = '{}' WHERE email = ${email} AND +workspace_id = ${workspaceId}`;
  return profile;
}

export interface InvitationRequest {
  readonly workspaceId: string;
  readonly email: string;
  readonly role: InvitationRole;
  readonly expiresAt: number;
  readonly profile?: ImportedProfile;
}

/**
 * The secret can't be read again. The invitation replaces any that the address was sent before, and keeps what that
 * said of the invited.
 */
export function issueInvitation(plane: ControlPlane, invitedBy: string, request: InvitationRequest) {
  // `now` and `transaction` are called without `plane` in front, so they must not rely on `this`.
  const { sql, now, transaction } = plane;
  const { workspaceId, role, expiresAt } = request;
  const id = newId();
  const email = request.email.toLowerCase();
  const secret = Array.from(
    { length: SECRET_LENGTH },
    () => SECRET_CHARACTERS[randomInt(SECRET_CHARACTERS.length)],
  ).join("");
  transaction(() => {
    // The check shares the transaction with the insert and comes before any write, so a refused
    // request leaves earlier invitations open.
    const isMember = sql.get`SELECT 1 FROM memberships JOIN accounts ON id = actor_id
      WHERE workspace_id = ${workspaceId} AND email = ${email}`;
    if (isMember) throw new ApiError(409, "INVITATION_MEMBER_EXISTS");
    // Fields given in the request win and the others are kept: an earlier organization A stays if
    // the request names none, and gives way if it names B.
    const profile = { ...awaitedProfile(plane, workspaceId, email), ...request.profile };
    // Must come after the profile is read and before the insert; afterwards it would revoke the
    // new invitation as well.
    revokeInvitationsTo(plane, workspaceId, email);
    sql.run`INSERT INTO invitations
        (id, workspace_id, invited_by, email, role, secret_hash, expires_at, created_at, profile)
      VALUES (${id}, ${workspaceId}, ${invitedBy}, ${email}, ${role},
        ${hashOf(secret)}, ${expiresAt}, ${now()}, ${JSON.stringify(profile)})`;
    // The insert names neither state nor version and leaves both to the table's defaults; the
    // event reports version 1, from which changeInvitation counts on.
    announce(plane, workspaceScopeOf(plane, workspaceId), "InvitationCreated", id, 1);
  });
  // Only the hash was stored, so the caller has to pass the secret on now.
  return { id, secret };
}
