/*
 * Changes a member's phone number and passes account commands on to the control plane client. The
 * phone change reads the member list first, takes the target and its version from there, and
 * compares the reply with what was sent. Account commands are only routed by kind, and their
 * replies are returned unparsed.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { MemberAccountCommand } from "@corvane/client-sdk/memberships/accountCommands.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { emptyAsAbsent, line, normalizedUuid } from "@corvane/client-sdk/validation/schemas.ts";
import type { WorkspaceMember } from "../../../shared/client-sdk/memberships/records.ts";
import type { MembershipContext } from "./context.ts";
import { MEMBERSHIP_INVALID } from "./errors.ts";
import { parseMember, parseMembers } from "./members.ts";

export async function changePhoneNumber(
  client: ControlPlaneClient,
  { workspaceId, actorId: callerId, role, bearer }: MembershipContext,
  targetId: string,
  input: string | undefined,
): Promise<WorkspaceMember> {
  const members = parseMembers(await client.listWorkspaceMembersV1(workspaceId, bearer));
  const actorId = parse(normalizedUuid, targetId, MEMBERSHIP_INVALID);
  const member = members.find((each) => each.actorId === actorId);
  if (!member) throw new Error("DESKTOP_MEMBERSHIP_NOT_FOUND");
  // Comes before the role check, so a service member is refused for managers too.
  if (member.role === "SERVICE") throw new Error("DESKTOP_MEMBERSHIP_SERVICE_MANAGE_DENIED");
  // One's own number needs no managing role, anybody else's does.
  if (actorId !== callerId && !canManageWorkspace(role)) throw new Error("DESKTOP_MEMBERSHIP_MANAGE_DENIED");
  // Trimmed first, so that an input of spaces alone reaches the schema as an empty one.
  const phoneNumber = parse(emptyAsAbsent(line(32)), input?.trim(), MEMBERSHIP_INVALID);
  // An unchanged number sends no write, and the listed record is returned with its version as it
  // was.
  if (phoneNumber === member.phoneNumber) return member;

  // The request carries both identifiers, so the stored employee number is sent along and must
  // come back the same.
  const { employeeNumber } = member;
  const tag = strongVersion(member.version, MEMBERSHIP_INVALID);
  const changed = parseMember(
    await client.changeWorkspaceMemberExternalIdentifiersV1(
      workspaceId,
      actorId,
      tag,
      { employeeNumber, phoneNumber },
      bearer,
    ),
  );
  if (
    changed.actorId !== actorId ||
    changed.employeeNumber !== employeeNumber ||
    changed.phoneNumber !== phoneNumber
  ) {
    throw new Error(MEMBERSHIP_INVALID);
  }
  return changed;
}

/** The control plane checks the caller's role. Passwords are passed on and never kept. */
export function runAccountCommand(
  client: ControlPlaneClient,
  { workspaceId, bearer }: MembershipContext,
  command: MemberAccountCommand,
): Promise<unknown> {
  if (command.kind === "policy") return client.accountPasswordPolicyV1();
  if (command.kind === "query") return client.queryMemberAccountsV1(workspaceId, command.actorIds, bearer);
  // Only the two passwords are picked out, so the command's kind does not travel in the body.
  const { currentPassword, newPassword } = command;
  return client.changePasswordV1(workspaceId, { currentPassword, newPassword }, bearer);
}
