import type { MemberRecord } from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { isLoginName } from "@corvane/client-sdk/memberships/accountCommands.ts";
import {
  importedGender,
  importedRole,
  type MemberImportInput,
  type MemberImportRow,
  type MemberImportRowResult,
} from "@corvane/client-sdk/memberships/imports.ts";
import { hasCycleFrom } from "@corvane/client-sdk/memberships/organizationTree.ts";
import type { EditableRole, MemberPosition } from "@corvane/client-sdk/memberships/records.ts";
import { isEmailAddress, present } from "@corvane/client-sdk/validation/values.ts";
import { listOpenInvitations, type Invitation } from "../invitations/services.ts";
import { findAccountByName } from "../login/accounts.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { listOrganizations, nameKey } from "../organizations/services.ts";
import { personnelTables } from "../productSettings/personnel.ts";
import { fragment } from "../storage/fragments.ts";
import { repeatedAmong } from "./importPreview.ts";
import type { ImportedProfile } from "./invitedProfile.ts";
import { selectMembers, toMemberPosition } from "./memberStore.ts";

/** What importing a row would do. An empty cell keeps what is stored. */
export interface ReviewedRow {
  readonly row: MemberImportRow;
  readonly email: string;
  readonly role: EditableRole | undefined;
  readonly profile: ImportedProfile;
  readonly position: MemberPosition | undefined;
  readonly member: MemberRecord | undefined;
  readonly invitation: Invitation | undefined;
  readonly action: MemberImportRowResult["action"];
  readonly skipReason: MemberImportRowResult["skipReason"];
  readonly errors: string[];
}

const MAX_ERRORS = 10;

function readWorkspace(plane: ControlPlane, caller: WorkspaceCaller) {
  const members = selectMembers(plane, caller, fragment``);
  const emails = new Map(members.map(({ actorId, email }) => [actorId, email]));
  const positions = personnelTables.positions.list(plane, caller);
  return {
    members: new Map(members.map((member) => [member.email, member])),
    supervisorEmailOf: (member: MemberRecord | undefined) =>
      emails.get(member?.directSupervisorActorId ?? ""),
    employeeNumbers: new Map(members.map(({ employeeNumber, email }) => [employeeNumber, email])),
    invitations: new Map(
      listOpenInvitations(plane, caller).map((invitation) => [invitation.email, invitation]),
    ),
    organizations: new Map(listOrganizations(plane, caller).map(({ id, name }) => [nameKey(name), id])),
    positionsByCode: Map.groupBy(positions, ({ code }) => nameKey(code)),
    positionsByName: Map.groupBy(positions, ({ name }) => nameKey(name)),
  };
}

type Workspace = ReturnType<typeof readWorkspace>;

const differs = (wanted: object, stored: object) =>
  Object.entries(wanted).some(
    ([key, value]) => value !== undefined && value !== (stored as Record<string, unknown>)[key],
  );

function chooseAction(
  workspace: Workspace,
  upserts: boolean,
  { member, invitation, role, profile }: Pick<ReviewedRow, "member" | "invitation" | "role" | "profile">,
): Pick<ReviewedRow, "action" | "skipReason"> {
  const stored = member
    ? { ...member, positionId: member.position?.id, supervisorEmail: workspace.supervisorEmailOf(member) }
    : invitation && { ...invitation.profile, role: invitation.role };
  if (!stored) return { action: "INVITE", skipReason: "NONE" };
  if (!upserts) return { action: "SKIP", skipReason: member ? "MEMBER_EXISTS" : "INVITATION_PENDING" };
  if (!differs({ ...profile, role }, stored)) return { action: "SKIP", skipReason: "NO_CHANGES" };
  return { action: member ? "UPDATE_MEMBER" : "UPDATE_INVITATION", skipReason: "NONE" };
}

/** A supervisor may be a member, somebody who is invited, or another row that is itself valid. */
function checkSupervisors(workspace: Workspace, reviewed: readonly ReviewedRow[]): void {
  // Rejecting a row changes what the others can rely on.
  for (let rejected = true; rejected;) {
    const valid = new Map(
      reviewed
        .filter((row) => row.errors.length === 0 && row.action !== "SKIP")
        .map((row) => [row.email, row]),
    );
    const above = (email: string) =>
      valid.get(email)?.profile.supervisorEmail ??
      workspace.supervisorEmailOf(workspace.members.get(email)) ??
      workspace.invitations.get(email)?.profile.supervisorEmail;
    rejected = false;
    for (const { email, profile, errors } of valid.values()) {
      const supervisor = profile.supervisorEmail;
      if (!supervisor) continue;
      const isKnown =
        valid.has(supervisor) || workspace.members.has(supervisor) || workspace.invitations.has(supervisor);
      if (!isKnown) errors.push("MEMBER_IMPORT_SUPERVISOR_NOT_FOUND");
      else if (hasCycleFrom(email, above)) errors.push("MEMBER_IMPORT_SUPERVISOR_CYCLE");
      rejected ||= errors.length > 0;
    }
  }
}

export function reviewMemberRows(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { mode, rows }: MemberImportInput,
): ReviewedRow[] {
  const workspace = readWorkspace(plane, caller);
  const withAccounts = mode === "INVITE_WITH_ACCOUNT";
  const isRepeatedEmail = repeatedAmong(rows.map(({ email }) => email.toLowerCase()));
  const isRepeatedNumber = repeatedAmong(rows.map(({ employeeNumber }) => employeeNumber));
  const isRepeatedAccount = repeatedAmong(rows.map(({ loginAccount }) => loginAccount?.toLowerCase()));

  const reviewed = rows.map((row): ReviewedRow => {
    const { displayName, employeeNumber, phoneNumber, organizationName, positionCode, positionName } = row;
    const email = row.email.toLowerCase();
    const [member, invitation] = [workspace.members.get(email), workspace.invitations.get(email)];
    const role = row.role ? importedRole(row.role) : undefined;
    const positions = positionCode
      ? workspace.positionsByCode.get(nameKey(positionCode))
      : workspace.positionsByName.get(nameKey(positionName ?? ""));
    const position = positions?.length === 1 && positions[0] ? toMemberPosition(positions[0]) : undefined;
    const loginAccount = withAccounts ? row.loginAccount?.toLowerCase() : undefined;
    const profile: ImportedProfile = present({
      displayName,
      employeeNumber,
      phoneNumber,
      loginAccount,
      gender: row.gender && importedGender(row.gender),
      organizationId: organizationName && workspace.organizations.get(nameKey(organizationName)),
      positionId: position?.id,
      supervisorEmail: row.directSupervisorEmail?.toLowerCase(),
    });
    const outcome = chooseAction(workspace, mode === "UPSERT_BY_EMAIL", {
      member,
      invitation,
      role,
      profile,
    });
    const changesMember = outcome.action === "UPDATE_MEMBER";
    const numberHolder = employeeNumber ? (workspace.employeeNumbers.get(employeeNumber) ?? email) : email;
    const accountHolder = loginAccount ? (findAccountByName(plane, loginAccount)?.email ?? email) : email;
    const isPassedOver = outcome.action === "SKIP" && outcome.skipReason !== "NO_CHANGES";

    const checks = {
      EMAIL_INVALID: !isEmailAddress(email) || email.length > 254,
      EMAIL_DUPLICATE: isRepeatedEmail(email),
      ...(!isPassedOver && {
        NAME_TOO_LONG: (displayName?.length ?? 0) > 100,
        ROLE_INVALID: row.role && (!role || (role === "OWNER" && member?.role !== "OWNER")),
        GENDER_INVALID: row.gender && !profile.gender,
        ORGANIZATION_NOT_FOUND: organizationName && !profile.organizationId,
        POSITION_NOT_FOUND: (positionCode ?? positionName) && !position,
        POSITION_DISABLED: position?.enabled === false && position.id !== member?.position?.id,
        EMPLOYEE_NUMBER_TAKEN: isRepeatedNumber(employeeNumber) || numberHolder !== email,
        ACCOUNT_INVALID: withAccounts && !isLoginName(loginAccount),
        ACCOUNT_TAKEN: isRepeatedAccount(loginAccount) || accountHolder !== email,
        SELF_DENIED: changesMember && member?.actorId === caller.actorId,
        OWNER_DENIED:
          changesMember &&
          member?.role === "OWNER" &&
          member.actorId !== caller.actorId &&
          caller.role !== "OWNER",
      }),
    };
    const errors = Object.entries(checks).flatMap(([name, isInvalid]) =>
      isInvalid ? `MEMBER_IMPORT_${name}` : [],
    );
    return {
      row,
      email,
      role,
      profile,
      position,
      member,
      invitation,
      ...outcome,
      errors: errors.slice(0, MAX_ERRORS),
    };
  });
  checkSupervisors(workspace, reviewed);
  return reviewed;
}
