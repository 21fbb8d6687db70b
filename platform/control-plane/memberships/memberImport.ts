import type {
  MemberImportInput,
  MemberImportPreview,
  MemberImportRowResult,
} from "@corvane/client-sdk/memberships/imports.ts";
import type { InvitationRole } from "@corvane/client-sdk/memberships/records.ts";
import { WORKSPACE_MEMBER_ROLE_CHANGED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import { mergeEvents } from "../events/eventLog.ts";
import { changeInvitation, issueInvitation } from "../invitations/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { countActions, toImportPreview, type ImportStep } from "./importPreview.ts";
import { supervisorChange } from "./invitedProfile.ts";
import { reviewMemberRows, type ReviewedRow } from "./memberImportReview.ts";
import { writeMember } from "./memberStore.ts";

const INVITATION_LIFETIME_MS = 30 * 86_400_000;

function toResult({
  row,
  email,
  position,
  profile,
  member,
  invitation,
  action,
  skipReason,
  errors,
}: ReviewedRow): MemberImportRowResult {
  const { rowNumber, employeeNumber = "", phoneNumber = "", displayName = "", role = "" } = row;
  return {
    rowNumber,
    email: email.slice(0, 320),
    employeeNumber,
    phoneNumber,
    displayName,
    role,
    organizationName: row.organizationName ?? "",
    directSupervisorEmail: row.directSupervisorEmail ?? "",
    action,
    position,
    status: errors.length > 0 ? "ERROR" : "VALID",
    errors,
    skipReason,
    // The local control plane sends no mail: the administrator passes the links on.
    invitationDeliveryStatus: "NONE",
    actorId: member?.actorId,
    invitationId: invitation?.id,
    organizationId: profile.organizationId,
  };
}

function commitRow(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  reviewed: ReviewedRow,
): Partial<MemberImportRowResult> {
  const { action, email, role, profile, member, invitation } = reviewed;
  // The review lets "OWNER" through only for somebody who is one.
  const invitedRole = (role ?? invitation?.role ?? "MEMBER") as InvitationRole;
  if (action === "INVITE") {
    const request = {
      workspaceId: caller.workspaceId,
      email,
      role: invitedRole,
      profile,
      expiresAt: plane.now() + INVITATION_LIFETIME_MS,
    };
    const { id, secret } = issueInvitation(plane, caller.actorId, request);
    return { invitationId: id, invitationToken: secret };
  }
  if (action === "UPDATE_INVITATION" && invitation) {
    changeInvitation(plane, invitation, "InvitationChanged", {
      role: invitedRole,
      profile: { ...invitation.profile, ...profile },
    });
  } else if (action === "UPDATE_MEMBER" && member) {
    const { actorId } = member;
    const { supervisorEmail, loginAccount: _loginAccount, ...fields } = profile;
    const eventType =
      role && role !== member.role
        ? WORKSPACE_MEMBER_ROLE_CHANGED_EVENT
        : "WorkspaceMemberDisplayNameChanged";
    writeMember(
      plane,
      caller,
      { actorId, eventType },
      {
        ...fields,
        ...(fields.phoneNumber && { selfEnteredPhone: null }),
        role,
        ...supervisorChange(plane, caller, actorId, supervisorEmail),
      },
    );
  }
  return {};
}

export function importMembers(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  input: MemberImportInput,
  step: ImportStep,
): MemberImportPreview {
  const reviewed = reviewMemberRows(plane, caller, input);
  const accepted = new Set(step === "commit" ? reviewed.filter(({ errors }) => errors.length === 0) : []);
  // The old links go first, or swapping two people would look like a cycle halfway through.
  for (const { action, member, profile } of accepted) {
    if (action !== "UPDATE_MEMBER" || !member || !profile.supervisorEmail) continue;
    plane.sql
      .run`UPDATE memberships SET supervisor_id = NULL WHERE workspace_id = ${caller.workspaceId} AND actor_id = ${member.actorId}`;
  }
  // A changed role is news for the member's own window.
  const rows = mergeEvents(plane, WORKSPACE_MEMBER_ROLE_CHANGED_EVENT, () =>
    reviewed.map((row): MemberImportRowResult =>
      accepted.has(row)
        ? { ...toResult(row), ...commitRow(plane, caller, row), status: "COMMITTED" }
        : toResult(row),
    ),
  );
  return { ...toImportPreview(input, rows), inviteRows: countActions(rows, "INVITE") };
}
