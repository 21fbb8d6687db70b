/*
 * Maps error codes to the translation keys of their messages, with one table each for members,
 * organizations and accounts. The values are keys and not texts, so a new code needs an existing
 * key or a new one in the translations.
 */
import type { ErrorTable } from "../data/errorMessage.ts";

/**
 * Several codes may share a key: a disabled position and one that isn't found both read as
 * members.position.unavailable, and both last-owner codes give the same text.
 */
export const memberErrors: ErrorTable = {
  MEMBERSHIP_SELF_MANAGE_DENIED: "organizationActions.memberSelfManageDenied",
  MEMBERSHIP_OWNER_MANAGE_DENIED: "organizationActions.memberOwnerManageDenied",
  MEMBERSHIP_DIRECT_SUPERVISOR_CYCLE: "organizationActions.memberDirectSupervisorCycle",
  MEMBERSHIP_DIRECT_SUPERVISOR_NOT_FOUND: "organizationActions.memberDirectSupervisorNotFound",
  MEMBERSHIP_DIRECT_SUPERVISOR_SELF: "organizationActions.memberDirectSupervisorSelf",
  MEMBERSHIP_DIRECT_SUPERVISOR_INVALID: "organizationActions.memberDirectSupervisorInvalid",
  MEMBERSHIP_HAS_DIRECT_REPORTS: "organizationActions.memberHasDirectReports",
  MEMBERSHIP_EMPLOYEE_NUMBER_TAKEN: "organizationActions.memberEmployeeNumberTaken",
  MEMBERSHIP_PROJECT_IMPACT_CHANGED: "members.removal.impactChanged",
  MEMBERSHIP_PROJECT_DISPOSITION_REQUIRED: "members.removal.required",
  MEMBERSHIP_PROJECT_RECIPIENT_INVALID: "members.removal.recipientInvalid",
  MEMBERSHIP_PROJECT_PLAN_INVALID: "members.removal.planInvalid",
  DESKTOP_MEMBERSHIP_LAST_OWNER_REQUIRED: "members.bulk.removeBlockedLastOwner",
  LAST_OWNER_REQUIRED: "members.bulk.removeBlockedLastOwner",
  POSITION_DISABLED: "members.position.unavailable",
  POSITION_NOT_FOUND: "members.position.unavailable",
  INVITATION_MEMBER_EXISTS: "organizationActions.alreadyMember",
  DESKTOP_INVITATION_NOT_PENDING: "organizationActions.invitationNotPending",
  fallback: "organizationActions.memberFailed",
};

/**
 * This table has no fallback entry, unlike the other two. The limit message is borrowed from the
 * import texts, so rewording that key also changes what an import row with that code says.
 */
export const organizationErrors: ErrorTable = {
  ORGANIZATION_PARENT_INVALID: "organizationActions.parentInvalid",
  ORGANIZATION_NAME_TAKEN: "organizationActions.nameTaken",
  ORGANIZATION_HAS_CHILDREN: "organizationActions.hasChildren",
  ORGANIZATION_IN_USE: "organizationActions.inUse",
  ORGANIZATION_LIMIT_REACHED: "organizations.import.error.ORGANIZATION_IMPORT_LIMIT_REACHED",
};

/**
 * The taken username has the same key that the import review uses for MEMBER_IMPORT_ACCOUNT_TAKEN,
 * and INVITATION_MEMBER_EXISTS the same as in memberErrors, so a change of wording shows in both
 * places.
 */
export const accountErrors: ErrorTable = {
  IDENTITY_PASSWORD_TOO_SHORT: "login.error.passwordTooShort",
  IDENTITY_PASSWORD_TOO_LONG: "login.error.passwordTooLong",
  IDENTITY_PASSWORD_POLICY_INVALID: "login.error.passwordPolicy",
  IDENTITY_USERNAME_TAKEN: "members.account.error.IDENTITY_USERNAME_TAKEN",
  IDENTITY_EMAIL_TAKEN: "members.account.error.IDENTITY_EMAIL_TAKEN",
  IDENTITY_ACCOUNT_NOT_MANAGED: "members.account.notManaged",
  INVITATION_MEMBER_EXISTS: "organizationActions.alreadyMember",
  fallback: "members.account.accountError",
};
