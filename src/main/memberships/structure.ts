/*
 * Moves a member to another organization or supervisor, and removes members. Each exported
 * function first gets its target from requireManageableMember, which reads the member list for
 * that very call, and the local checks run against that list before anything is written. Writes
 * carry the tag of the record just read. The two assignments pass the response through
 * requireChangedMember, while a removal has nothing to return.
 */
import { hasCycleFrom } from "@corvane/client-sdk/memberships/organizationTree.ts";
import type { WorkspaceMember } from "@corvane/client-sdk/memberships/records.ts";
import type { MemberRemovalPlan } from "@corvane/client-sdk/memberships/removal.ts";
import type { MembershipContext } from "./context.ts";
import { optionalUuid, tagOf } from "./fields.ts";
import { listOrganizations, requireOrganization } from "./organizations.ts";
import { guardLastOwner, guardOwner, requireManageableMember, requireChangedMember } from "./targets.ts";

/** A member's place in the workspace: their organization, their supervisor, and their removal. */

export async function assignOrganization(context: MembershipContext, actorId: string, givenId?: string) {
  const { client, workspaceId, bearer } = context;
  const { target } = await requireManageableMember(context, actorId);
  guardOwner(context, target.role);
  // The same object is sent as the request and later compared with the response, so both always
  // speak of the same value.
  const body = { organizationId: optionalUuid(givenId) };
  // Without an organization id there is nothing to look up, and the list isn't fetched.
  if (body.organizationId) requireOrganization(await listOrganizations(context), body.organizationId);
  if (body.organizationId === target.organizationId) return target;
  const response = await client.changeWorkspaceMemberOrganizationV1(
    workspaceId,
    target.actorId,
    tagOf(target),
    body,
    bearer,
  );
  return requireChangedMember(target, response, body);
}

function guardDirectSupervisorCycle(
  actorId: string,
  supervisorId: string,
  members: readonly WorkspaceMember[],
): void {
  // If B reports to A and A is now to report to B, the map holds B to A and A to B, a loop that
  // starts at A.
  const supervisors = new Map(members.map((member) => [member.actorId, member.directSupervisorActorId]));
  // Replaces the supervisor the member has now, so the check sees the tree as it would be after
  // the write.
  supervisors.set(actorId, supervisorId);
  if (hasCycleFrom(actorId, (id) => supervisors.get(id)))
    throw new Error("DESKTOP_MEMBERSHIP_DIRECT_SUPERVISOR_CYCLE");
}

function requireSupervisor(actorId: string, supervisorId: string, members: readonly WorkspaceMember[]): void {
  if (supervisorId === actorId) throw new Error("DESKTOP_MEMBERSHIP_DIRECT_SUPERVISOR_SELF");
  // A service account is treated as if it weren't there at all.
  if (!members.some((member) => member.actorId === supervisorId && member.role !== "SERVICE")) {
    throw new Error("DESKTOP_MEMBERSHIP_DIRECT_SUPERVISOR_NOT_FOUND");
  }
  guardDirectSupervisorCycle(actorId, supervisorId, members);
}

export async function assignDirectSupervisor(context: MembershipContext, actorId: string, givenId?: string) {
  const { client, workspaceId, bearer } = context;
  const { members, target } = await requireManageableMember(context, actorId);
  guardOwner(context, target.role);
  const supervisorId = optionalUuid(givenId);
  if (supervisorId) requireSupervisor(target.actorId, supervisorId, members);
  // An unchanged supervisor ends here without a request, but only after it has passed the same
  // checks as a new one.
  if (supervisorId === target.directSupervisorActorId) return target;
  const body = { directSupervisorActorId: supervisorId };
  const response = await client.changeWorkspaceMemberDirectSupervisorV1(
    workspaceId,
    target.actorId,
    tagOf(target),
    body,
    bearer,
  );
  return requireChangedMember(target, response, body);
}

export async function loadMemberRemovalImpact(context: MembershipContext, actorId: string) {
  const { target } = await requireManageableMember(context, actorId);
  return context.client.getWorkspaceMemberRemovalImpactV1(
    context.workspaceId,
    target.actorId,
    context.bearer,
  );
}

export async function removeMember(
  context: MembershipContext,
  actorId: string,
  plan: MemberRemovalPlan | undefined,
  expectedVersion: unknown,
): Promise<void> {
  const { client, workspaceId, bearer } = context;
  const { members, target } = await requireManageableMember(context, actorId);
  guardOwner(context, target.role);
  guardLastOwner(members, target);
  if (plan) {
    // The plan holds only for the version it was made from. The comparison is strict, so a version
    // given as another type is a conflict too.
    if (expectedVersion !== target.version) throw new Error("VERSION_CONFLICT");
    await client.removeWorkspaceMemberWithProjectsV1(
      workspaceId,
      target.actorId,
      tagOf(target),
      plan,
      bearer,
    );
    return;
  }
  // Without a plan, a member who still supervises somebody can't be removed.
  if (members.some((member) => member.directSupervisorActorId === target.actorId))
    throw new Error("MEMBERSHIP_HAS_DIRECT_REPORTS");
  await client.removeWorkspaceMemberV1(workspaceId, target.actorId, tagOf(target), bearer);
}
