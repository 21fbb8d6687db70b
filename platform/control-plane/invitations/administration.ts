/*
 * Lets administrators create, list, page through and revoke the invitations of a workspace. Rows
 * are read and changed through the invitation store, and toRecord turns them into what clients
 * see. Expiry is never written to a row here: a pending invitation past its time is shown as
 * EXPIRED, worked out once in toRecord and once in SQL for sorting and filtering. These two have
 * to agree, or a filtered page would hold records of another state.
 */
import { invitationAdministrationOperations } from "@corvane/client-sdk/controlPlane/operations/members.ts";
import type { WorkspaceInvitation } from "@corvane/client-sdk/memberships/records.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, byName, controlPlaneModule, requireVersion, type ControlPlane } from "../module.ts";
import { allRows, fragment } from "../storage/fragments.ts";
import { parseCount, parsePageSize } from "../storage/paging.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import {
  changeInvitation,
  findInvitation,
  issueInvitation,
  selectInvitations,
  type Invitation,
} from "./invitationStore.ts";

/** As many as clients accept in a list. */
const MAX_LISTED = 2000;

function toRecord(
  { now }: ControlPlane,
  { profile, state, expiresAt, createdAt, ...rest }: Invitation,
): WorkspaceInvitation {
  // Of the profile only the organization's id is passed on. An invitation expires at the very
  // instant `expiresAt`, not after it.
  return {
    ...rest,
    state: state === "PENDING" && expiresAt <= now() ? "EXPIRED" : state,
    expiresAt: new Date(expiresAt).toISOString(),
    createdAt: new Date(createdAt).toISOString(),
    organizationId: profile.organizationId,
  };
}

function getInvitation(plane: ControlPlane, { workspaceId }: WorkspaceScope, id: string): Invitation {
  const invitation = findInvitation(plane, id);
  // An unknown id and an invitation of another workspace give the same 404, so a caller can't tell
  // that the latter exists.
  if (invitation?.workspaceId !== workspaceId) throw new ApiError(404, "INVITATION_NOT_FOUND");
  return invitation;
}

/**
 * A bound left blank takes the fallback, which the callers choose so wide that it excludes
 * nothing. Text that is no date is refused with the name of its field.
 */
function parseInstant(text: string, field: string, fallback: number): number {
  const instant = text === "" ? fallback : Date.parse(text);
  if (Number.isNaN(instant)) throw new ApiError(400, "REQUEST_INVALID", { field });
  return instant;
}

export const invitationAdministration = controlPlaneModule({
  name: "invitation administration",
  operations: invitationAdministrationOperations,
  audits: {
    revokeInvitationV1: {
      action: "invitation.revoked",
      targetType: "invitation",
      target: "invitationId",
      name: (plane, caller, id) => getInvitation(plane, caller, id).email,
    },
  },
  handlers: (plane) => {
    // A function, not a constant, so that each query compares with the time at which it runs.
    const shownState = () =>
      fragment`iif(state = 'PENDING' AND expires_at <= ${plane.now()}, 'EXPIRED', state)`;
    return {
      createInvitationV1(caller, { email, role, ...request }) {
        const expiresAt = Date.parse(request.expiresAt);
        if (expiresAt <= plane.now()) throw new ApiError(400, "REQUEST_INVALID", { field: "expiresAt" });
        const { workspaceId, actorId } = caller;
        // The audit entry is written in the same transaction, so a failure to record it also
        // undoes the invitation.
        const { id, secret } = plane.transaction(() => {
          const issued = issueInvitation(plane, actorId, { workspaceId, email, role, expiresAt });
          recordAudit(plane, caller, {
            action: "invitation.created",
            targetType: "invitation",
            targetId: issued.id,
            targetDisplayName: email,
            riskLevel: "MEDIUM",
            payload: { role },
          });
          return issued;
        });
        // The invitation is read again to get the values the database filled in. The token is
        // given out here alone, as only its hash is stored.
        return { invitation: toRecord(plane, getInvitation(plane, caller, id)), token: secret };
      },

      // The comparison yields 0 for open invitations and 1 for the others, so open ones come
      // first, then the newest. Expired ones sort with the closed, and the limit cuts these off
      // before any open one.
      listInvitationsV1: (_caller, workspaceId) =>
        selectInvitations(
          plane,
          fragment`workspace_id = ${workspaceId} ORDER BY ${shownState()} <> 'PENDING', rowid DESC LIMIT ${MAX_LISTED}`,
        ).map((invitation) => toRecord(plane, invitation)),

      listInvitationPageV1: byName(
        invitationAdministrationOperations.listInvitationPageV1,
        (_caller, request) => {
          const { workspaceId, cursor, limit, email, role, state, invitedFrom, invitedBefore, page } =
            request;
          const size = parsePageSize(limit);
          // The cursor is a row offset and wins over the page number. With a size of 20, page 3
          // starts at 40; page 0 counts as page 1.
          const start = cursor ? parseCount(cursor, "cursor") : ((parseCount(page, "page") || 1) - 1) * size;
          // The state filter compares the shown state, so PENDING leaves out expired rows. The
          // period includes `invitedFrom` but not `invitedBefore`, so adjoining periods share no
          // row.
          const where = fragment`workspace_id = ${workspaceId} AND instr(email, ${email.trim().toLowerCase()})
          AND ${role} IN ('', role) AND ${state} IN ('', ${shownState()})
          AND created_at >= ${parseInstant(invitedFrom, "invitedFrom", 0)}
          AND created_at < ${parseInstant(invitedBefore, "invitedBefore", Number.MAX_SAFE_INTEGER)}`;
          const total = Number(
            allRows(plane, fragment`SELECT count(*) AS total FROM invitations WHERE ${where}`)[0]?.["total"],
          );
          const found = selectInvitations(
            plane,
            fragment`${where} ORDER BY rowid DESC LIMIT ${size} OFFSET ${start}`,
          );
          const items = found.map((invitation) => toRecord(plane, invitation));
          // With 65 matches, a size of 20 and a start of 40, the next cursor is "60"; from there
          // 80 exceeds 65 and no cursor is given.
          return { items, total, ...(start + size < total && { nextCursor: String(start + size) }) };
        },
      ),

      revokeInvitationV1(caller, tag, id) {
        const invitation = getInvitation(plane, caller, id);
        requireVersion(tag, invitation.version);
        // This looks at the stored state, so an invitation shown as EXPIRED can still be revoked.
        if (invitation.state !== "PENDING") throw new ApiError(409, "INVITATION_NOT_OPEN");
        return toRecord(
          plane,
          changeInvitation(plane, invitation, "InvitationRevoked", { state: "REVOKED" }),
        );
      },
    };
  },
});
