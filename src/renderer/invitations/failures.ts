/*
 * Words the failures of both invitation overlays for the user. Each overlay has a table from
 * failure codes to translation keys, and each call adds a fallback that suits the action that
 * failed. The wording itself is left to errorMessage, which gets the completed table.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { Translate } from "@corvane/localization";
import { errorMessage, type ErrorTable } from "@corvane/product-ui/data/errorMessage.ts";
import type { InvitationAction } from "@corvane/product-ui/invitations/ProductInvitationPage.tsx";
import type { PersonalInvitationsAction } from "@corvane/product-ui/invitations/ProductPersonalInvitationsPage.tsx";

/**
 * Several codes may share a text: both password codes lead to the policy, and an invitation that
 * isn't open reads the same as one that isn't found.
 */
const invitationErrors: ErrorTable = {
  DESKTOP_INVITATION_CREDENTIAL_INVALID: "invitationLanding.error.invalidLink",
  DESKTOP_INVITATION_MEMBERSHIP_MISSING: "desktop.invitation.error.membershipMissing",
  IDENTITY_PASSWORD_TOO_SHORT: "login.account.passwordPolicy",
  IDENTITY_PASSWORD_POLICY_INVALID: "login.account.passwordPolicy",
  IDENTITY_USERNAME_TAKEN: "members.import.error.MEMBER_IMPORT_ACCOUNT_TAKEN",
  INVITATION_LOGIN_POLICY_CHANGED: "invitationLanding.error.loginPolicyChanged",
  DESKTOP_AUTH_REQUIRED: "invitationLanding.error.sessionExpired",
  // Trying again would not help with these.
  INVITATION_ACCOUNT_MISMATCH: "invitationLanding.error.otherAccount",
  INVITATION_NOT_OPEN: "invitationLanding.error.closed",
  INVITATION_NOT_FOUND: "invitationLanding.error.closed",
};

/** An invitation that the asked platform doesn't know is often one to another platform. */
export function invitationError(
  failure: unknown,
  action: InvitationAction,
  translate: Translate,
  platformAddress?: string,
): string {
  // Has to come before the table, which would call the invitation closed. Without an address to
  // name, that text is used after all.
  if (platformAddress && failureCode(failure) === "INVITATION_NOT_FOUND")
    return translate("invitationLanding.error.unknown", { address: platformAddress });
  const fallback =
    action === "reject" ? "desktop.invitation.error.rejectFailed" : "desktop.invitation.error.acceptFailed";
  // The fallback goes into a copy, so the shared table stays the same for the next action.
  return errorMessage(failure, { ...invitationErrors, fallback }, translate);
}

/**
 * The same code can read differently here than for a link: DESKTOP_AUTH_REQUIRED has a text of its
 * own in each table.
 */
const personalInvitationErrors: ErrorTable = {
  DESKTOP_PERSONAL_INVITATION_SELECTION_INVALID: "invitations.error.selectOne",
  DESKTOP_PERSONAL_INVITATION_ID_INVALID: "invitations.error.invalidId",
  DESKTOP_PERSONAL_INVITATION_CHANGED: "invitations.error.changed",
  DESKTOP_PERSONAL_INVITATION_ACCEPT_FAILED: "invitations.error.acceptFailed",
  DESKTOP_PERSONAL_INVITATION_REJECT_FAILED: "invitations.error.rejectFailed",
  DESKTOP_PERSONAL_INVITATIONS_LOAD_FAILED: "invitations.error.listUnavailable",
  DESKTOP_PERSONAL_INVITATION_RESPONSE_INVALID: "invitations.error.listUnavailable",
  DESKTOP_AUTH_REQUIRED: "onboarding.error.sessionExpired",
};

/**
 * Has to have an entry for every action that the function below accepts, or the lookup there no
 * longer compiles. "list" is not one of the page's own actions; the overlay passes it when loading
 * the invitations fails.
 */
const personalInvitationFallbacks = {
  accept: "invitations.error.acceptFailed",
  reject: "invitations.error.rejectFailed",
  list: "invitations.error.listUnavailable",
  refresh: "invitations.error.operationFailed",
  logout: "invitations.error.operationFailed",
} as const;

export function personalInvitationError(
  failure: unknown,
  action: PersonalInvitationsAction | "list",
  translate: Translate,
): string {
  // For a failed decline, for example, this is "invitations.error.rejectFailed", which goes along
  // with the codes of the table.
  const fallback = personalInvitationFallbacks[action];
  return errorMessage(failure, { ...personalInvitationErrors, fallback }, translate);
}
