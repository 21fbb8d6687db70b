/*
 * Looks up, accepts or declines an invitation by the credential of its link. A lookup sends only
 * the credential and needs no login, while the two answers also send the access token from
 * `core.requireSession`. Accepting goes on to `enterJoinedWorkspace`, so the joined workspace
 * becomes the current one; declining just refreshes the state. What a lookup or an acceptance
 * returns is checked before it is used.
 */
import type { InvitationRecord } from "@corvane/client-sdk/controlPlane/operations/onboarding.ts";
import { isDateString, isOneOf, textOf } from "@corvane/client-sdk/validation/values.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { identifier, line } from "@corvane/client-sdk/validation/schemas.ts";
import type { DesktopAuthState } from "../../../../shared/identity/authState.ts";
import { invitationStatuses, type DesktopInvitation } from "../../../../shared/identity/types.ts";
import type { DesktopAuthCore } from "../core.ts";
import { emailAddress } from "../login/emailCodes.ts";
import { requireMembership } from "../records.ts";
import { enterJoinedWorkspace } from "./landing.ts";

const RESPONSE_INVALID = "DESKTOP_INVITATION_RESPONSE_INVALID";

/** No character that is easily taken for another. */
const isCredential = textOf(/^[2-9A-HJ-NP-Za-km-z]{48}$/);

/**
 * Runs before the credential is sent, so a link cut to 47 characters, or one with a 0 or an l in
 * it, fails here.
 */
function requireCredential(credential: string): void {
  if (!isCredential(credential)) throw new Error("DESKTOP_INVITATION_CREDENTIAL_INVALID");
}

/**
 * Builds a new object from checked fields, so nothing else of the record reaches the caller. The
 * role is upper-cased after its check: "member" becomes "MEMBER". A missing address turns into the
 * text "undefined" and fails as an invalid e-mail address.
 */
function invitationSummary(invitation: InvitationRecord): DesktopInvitation {
  const { tenantId, workspaceId, status, expiresAt, loginAccount } = invitation;
  parse(identifier, tenantId, RESPONSE_INVALID);
  parse(identifier, workspaceId, RESPONSE_INVALID);
  const email = emailAddress(String(invitation.email));
  const role = parse(line(32), invitation.role, RESPONSE_INVALID).toUpperCase();
  if (!isOneOf(status, invitationStatuses) || !isDateString(expiresAt)) throw new Error(RESPONSE_INVALID);
  return {
    tenantId,
    workspaceId,
    email,
    role,
    ...(typeof loginAccount === "string" && { loginAccount }),
    status,
    expiresAt,
  };
}

/** Invitations by link: anyone with the credential may use it. */
export const invitationCredentials = (core: DesktopAuthCore) => ({
  async checkInvitation(credential: string): Promise<DesktopInvitation> {
    requireCredential(credential);
    return invitationSummary(await core.client.checkInvitationV1(credential));
  },

  async acceptInvitation(credential: string, password?: string): Promise<DesktopAuthState> {
    requireCredential(credential);
    const session = await core.requireSession();
    const membership = await core.client.acceptInvitationV1(
      { secret: credential, ...(password !== undefined && { password }) },
      session.accessToken,
    );
    // Must come before the next line, which relies on `workspaceId`.
    requireMembership(membership);
    return enterJoinedWorkspace(core, session, membership.workspaceId);
  },

  async rejectInvitation(credential: string): Promise<DesktopAuthState> {
    const { accessToken } = await core.requireSession();
    requireCredential(credential);
    await core.client.rejectInvitationV1({ secret: credential }, accessToken);
    return core.refreshStatus();
  },
});
