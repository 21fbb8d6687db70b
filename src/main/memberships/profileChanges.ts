/*
 * Changes single properties of a workspace member: role, assistant, position, name, identifiers
 * and gender. Each change first resolves the target from a check of what the caller may do with
 * it, then sends the new value under a tag made from the target's version. Where the caller passes
 * an expected version, it must equal the one just read. Most replies are then held against the
 * target and the values sent. Own name and own gender take separate calls of the client.
 */
import type { ProfileGender } from "@corvane/client-sdk/identity/profile.ts";
import type { EditableRole, WorkspaceMember } from "@corvane/client-sdk/memberships/records.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { emptyAsAbsent, line } from "@corvane/client-sdk/validation/schemas.ts";
import { isCount, present } from "@corvane/client-sdk/validation/values.ts";
import type { MembershipContext } from "./context.ts";
import { MEMBERSHIP_INVALID, optionalUuid, requireValid, tagOf } from "./fields.ts";
import { parseMember } from "./members.ts";
import {
  guardLastOwner,
  guardOwner,
  requireManageableMember,
  requireProfileEditableMember,
  requireChangedMember,
  requireManager,
} from "./targets.ts";

const MAX_DISPLAY_NAME_LENGTH = 100;

/**
 * Trims before parsing, so that the limit applies to the text without its outer spaces.
 */
const optionalText = (value: string | undefined, max: number) =>
  parse(emptyAsAbsent(line(max)), value?.trim(), MEMBERSHIP_INVALID);

/**
 * Compares the version the caller saw with the one just read: seen 4 and stored 5 is a conflict,
 * and no request goes out.
 */
function expectedTag(target: WorkspaceMember, expectedVersion: number): string {
  requireValid(isCount(expectedVersion));
  if (expectedVersion !== target.version) throw new Error("VERSION_CONFLICT");
  return tagOf(target);
}

export async function changeRole(context: MembershipContext, actorId: string, role: EditableRole) {
  const { client, workspaceId, bearer } = context;
  const { members, target } = await requireManageableMember(context, actorId);
  // Both the role the member has and the role they are to get are guarded, so neither taking
  // ownership away nor giving it slips past.
  guardOwner(context, target.role);
  guardOwner(context, role);
  // Before the last-owner guard, so that setting an only owner to OWNER again is no error. The
  // version stays as it was.
  if (target.role === role) return target;
  guardLastOwner(members, target);
  const response = await client.changeWorkspaceMemberRoleV1(
    workspaceId,
    target.actorId,
    tagOf(target),
    { role },
    bearer,
  );
  return requireChangedMember(target, response, { role });
}

export async function changePersonalAssistantEnabled(
  context: MembershipContext,
  actorId: string,
  enabled: boolean,
  expectedVersion: number,
) {
  const { client, workspaceId, bearer } = context;
  const { target } = await requireProfileEditableMember(context, actorId);
  guardOwner(context, target.role);
  // Checked even if the setting would not change, so an outdated version fails in that case too.
  const tag = expectedTag(target, expectedVersion);
  const response = await client.changeWorkspaceMemberPersonalAssistantEnabledV1(
    workspaceId,
    target.actorId,
    tag,
    { enabled },
    bearer,
  );
  return requireChangedMember(target, response, { personalAssistantEnabled: enabled });
}

export async function changePosition(
  context: MembershipContext,
  actorId: string,
  expectedVersion: number,
  positionId?: string,
) {
  const { client, workspaceId, bearer } = context;
  const { target } = await requireManageableMember(context, actorId);
  const tag = expectedTag(target, expectedVersion);
  // Parsed before the request, so a malformed id sends nothing.
  const body = { positionId: optionalUuid(positionId) };
  return parseMember(
    await client.changeWorkspaceMemberPositionV1(workspaceId, target.actorId, tag, body, bearer),
  );
}

export async function changeDisplayName(context: MembershipContext, actorId: string, name: string) {
  const { client, workspaceId, bearer } = context;
  const { target, isSelf } = await requireProfileEditableMember(context, actorId);
  guardOwner(context, target.role);
  const body = { displayName: name.trim() };
  // Measured after trimming, in UTF-16 units: 100 Latin letters pass and 101 fail, while an emoji
  // takes at least two in most cases.
  if (body.displayName === "" || body.displayName.length > MAX_DISPLAY_NAME_LENGTH) {
    throw new Error("DESKTOP_MEMBERSHIP_DISPLAY_NAME_INVALID");
  }
  if (body.displayName === target.displayName) return target;
  // The call for oneself takes no actor id; the other one names the target.
  const response = isSelf
    ? await client.changeOwnWorkspaceMemberDisplayNameV1(workspaceId, tagOf(target), body, bearer)
    : await client.changeWorkspaceMemberDisplayNameV1(
        workspaceId,
        target.actorId,
        tagOf(target),
        body,
        bearer,
      );
  return requireChangedMember(target, response, body);
}

/** Writes nothing when nothing differs. */
async function writeIdentifiers(
  { client, workspaceId, bearer }: MembershipContext,
  target: WorkspaceMember,
  { employeeNumber, phoneNumber, gender }: Pick<WorkspaceMember, "employeeNumber" | "phoneNumber" | "gender">,
): Promise<WorkspaceMember> {
  // Expects a gender only when it differs, so it is enough to ask whether one was given.
  if (employeeNumber === target.employeeNumber && phoneNumber === target.phoneNumber && !gender)
    return target;
  const body = { employeeNumber, phoneNumber, ...present({ gender }) };
  const response = await client.changeWorkspaceMemberExternalIdentifiersV1(
    workspaceId,
    target.actorId,
    tagOf(target),
    body,
    bearer,
  );
  return requireChangedMember(target, response, body);
}

/** An absent identifier is cleared, unless the gender is all that is given. */
export async function changeExternalIdentifiers(
  context: MembershipContext,
  actorId: string,
  givenEmployeeNumber?: string,
  givenPhoneNumber?: string,
  givenGender?: ProfileGender,
): Promise<WorkspaceMember> {
  const { client, workspaceId, bearer } = context;
  const { target, isSelf } = await requireProfileEditableMember(context, actorId);
  // With "FEMALE" alone, a stored employee number 7 and phone 139 are both kept. With an employee
  // number given and no phone, the phone is cleared.
  const isGenderOnly =
    givenGender !== undefined && givenEmployeeNumber === undefined && givenPhoneNumber === undefined;
  const { employeeNumber, phoneNumber } = isGenderOnly
    ? target
    : {
        employeeNumber: optionalText(givenEmployeeNumber, 64),
        phoneNumber: optionalText(givenPhoneNumber, 32),
      };
  // Compared with the stored value, so that members may send their own number back unchanged.
  // Turning 7 into 8 takes a manager.
  if (employeeNumber !== target.employeeNumber) requireManager(context);
  // A member without a gender counts as UNSPECIFIED, so choosing that for them is no change.
  const gender = givenGender === (target.gender ?? "UNSPECIFIED") ? undefined : givenGender;
  // The identifiers are written before the profile, so if this fails, one's own gender is not
  // touched.
  const changed = await writeIdentifiers(context, target, {
    employeeNumber,
    phoneNumber,
    gender: isSelf ? undefined : gender,
  });
  if (!isSelf || !gender) return changed;
  // One's own gender belongs to the profile, which has a version of its own.
  const { workspaceVersion = 0 } = await client.getWorkspaceProfileV1(workspaceId, bearer);
  // Tagged with the profile's version, or 0 where it has none, and not with the member's.
  await client.updateWorkspaceProfileV1(
    workspaceId,
    tagOf({ version: workspaceVersion }),
    { gender },
    bearer,
  );
  // The record comes from before the profile was written, so the new gender is laid over it.
  return { ...changed, gender };
}

export async function changePhoneNumber(context: MembershipContext, actorId: string, phoneNumber?: string) {
  const { target } = await requireProfileEditableMember(context, actorId);
  // Sends the stored employee number back, so no manager is needed, and an unchanged phone number
  // writes nothing.
  return writeIdentifiers(context, target, {
    employeeNumber: target.employeeNumber,
    phoneNumber: optionalText(phoneNumber, 32),
  });
}
