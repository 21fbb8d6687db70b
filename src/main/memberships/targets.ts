/*
 * Finds the member that a call is about and decides whether the caller may act on them. The two
 * require functions for members share listedTarget and differ in how they treat the caller's own
 * record. The guards work on records that were already read, and requireChangedMember checks what
 * a write returned.
 */
import type { WorkspaceMember } from "@corvane/client-sdk/memberships/records.ts";
import { requireWorkspaceAdmin } from "../identity/workspaceScope.ts";
import type { MembershipContext } from "./context.ts";
import { requireUuid, requireValid } from "./fields.ts";
import { listMembers, parseMember } from "./members.ts";

/** Whom a caller may change. Every change starts from a member list that the same call has read. */

export const requireManager = (context: MembershipContext): void =>
  requireWorkspaceAdmin(context, "DESKTOP_MEMBERSHIP_MANAGE_DENIED");

async function listedTarget(context: MembershipContext, actorId: string) {
  const members = await listMembers(context);
  // The search uses the id that requireUuid returns, not the raw argument.
  const id = requireUuid(actorId);
  const target = members.find((member) => member.actorId === id);
  if (!target) throw new Error("DESKTOP_MEMBERSHIP_NOT_FOUND");
  return { members, target, isSelf: id === context.actorId };
}

function requirePerson({ role }: WorkspaceMember): void {
  if (role === "SERVICE") throw new Error("DESKTOP_MEMBERSHIP_SERVICE_MANAGE_DENIED");
}

export async function requireManageableMember(context: MembershipContext, actorId: string) {
  const found = await listedTarget(context, actorId);
  // Callers can't manage themselves here; their own record goes through
  // requireProfileEditableMember.
  if (found.isSelf) throw new Error("DESKTOP_MEMBERSHIP_SELF_MANAGE_DENIED");
  requirePerson(found.target);
  return found;
}

export async function requireProfileEditableMember(context: MembershipContext, actorId: string) {
  const found = await listedTarget(context, actorId);
  requirePerson(found.target);
  // Editing one's own profile needs no admin role, but a service account is refused before that
  // question comes up.
  if (!found.isSelf) requireManager(context);
  return found;
}

/** Only an owner acts on an owner, or makes one. */
export function guardOwner(context: MembershipContext, role: string): void {
  if (role === "OWNER" && context.role !== "OWNER") throw new Error("DESKTOP_MEMBERSHIP_OWNER_MANAGE_DENIED");
}

export function guardLastOwner(members: readonly WorkspaceMember[], target: WorkspaceMember): void {
  // The count includes the target: with two owners one may go, with one the call fails.
  if (target.role === "OWNER" && members.filter(({ role }) => role === "OWNER").length <= 1) {
    throw new Error("DESKTOP_MEMBERSHIP_LAST_OWNER_REQUIRED");
  }
}

/** A write's response must be the same member in a later version, with the requested fields. */
export function requireChangedMember(
  current: WorkspaceMember,
  response: unknown,
  expected: Partial<Omit<WorkspaceMember, "position">>,
): WorkspaceMember {
  const changed = parseMember(response);
  // An equal version fails as well, so a write that changed nothing isn't taken for a success.
  requireValid(changed.actorId === current.actorId && changed.version > current.version);
  // Values are compared by identity, which suits plain values such as ids. An expected undefined
  // matches a field that is absent.
  requireValid(
    Object.entries(expected).every(([key, value]) => changed[key as keyof WorkspaceMember] === value),
  );
  return changed;
}
