/*
 * Carries out what administrators do to members: changing their details, removing them and
 * importing them. The handlers that change one member check first whether the caller may do so,
 * then write through writeMember with the version tag they were given and an event type of their
 * own. Removal does its checks, the handing over of projects and the end of the membership in one
 * transaction. The audits entries describe the operations for the audit log, with describeMember
 * turning ids into names.
 */
import { memberAdministrationOperations } from "@corvane/client-sdk/controlPlane/operations/members.ts";
import type { MemberRemovalImpact, MemberRemovalPlan } from "@corvane/client-sdk/memberships/removal.ts";
import { WORKSPACE_MEMBER_ROLE_CHANGED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import type { OperationAudit } from "../governance/auditedOperations.ts";
import type { AuditFieldName } from "../governance/services.ts";
import {
  ApiError,
  controlPlaneModule,
  requireVersion,
  type ControlPlane,
  type WorkspaceCaller,
} from "../module.ts";
import { findOrganization, getOrganization } from "../organizations/services.ts";
import { personnelTables } from "../productSettings/personnel.ts";
import { endMembership, findAppearance, hasOtherOwner } from "../workspaces/membership.ts";
import { importMembers } from "./memberImport.ts";
import { findMember, getMember, guardOwner, guardSelf, wouldCloseCycle, writeMember } from "./memberStore.ts";
import { memberProjects } from "./services.ts";

/**
 * The common gate for changes to another member. The guards' results aren't used, so they can
 * refuse only by throwing, and it must run before any write.
 */
function requireManageableMember(plane: ControlPlane, caller: WorkspaceCaller, actorId: string) {
  const member = getMember(plane, caller, actorId);
  guardSelf(caller, actorId);
  guardOwner(caller, member.role);
  return member;
}

/** For demoting or removing. */
function dispensableMember(plane: ControlPlane, caller: WorkspaceCaller, actorId: string) {
  const isOwner = findMember(plane, caller, actorId)?.role === "OWNER";
  // When the caller is an owner and nobody but the target is one, the target is the caller. This
  // has to come before guardSelf, so that a sole owner learns that another owner is needed. A
  // caller who isn't an owner skips this and is left to guardOwner.
  if (isOwner && caller.role === "OWNER" && !hasOtherOwner(plane, caller.workspaceId, actorId)) {
    throw new ApiError(409, "LAST_OWNER_REQUIRED");
  }
  return requireManageableMember(plane, caller, actorId);
}

/**
 * The version goes out with the lists, so that a removal can be tagged with the state they were
 * read in. Projects are gathered from whatever services provide them; with none the list is empty.
 */
function removalImpact(plane: ControlPlane, caller: WorkspaceCaller, actorId: string): MemberRemovalImpact {
  const reports = plane.sql.all`SELECT actor_id FROM memberships
    WHERE workspace_id = ${caller.workspaceId} AND supervisor_id = ${actorId}`;
  return {
    version: getMember(plane, caller, actorId).version,
    projects: plane.services(memberProjects).flatMap((projects) => projects.ownedBy(caller, actorId)),
    directReportIds: reports.map((row) => row["actor_id"] as string),
  };
}

function handOverProjects(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  actorId: string,
  { projects }: MemberRemovalImpact,
  plan: MemberRemovalPlan,
): void {
  const owned = new Set(projects.map(({ id }) => id));
  // Ownership may have changed since the plan was made. If the member now owns A and B, a plan for
  // A alone or for A and C is refused; for a member who owns nothing, an empty plan passes.
  if (plan.projects.length !== owned.size || plan.projects.some(({ projectId }) => !owned.has(projectId))) {
    throw new ApiError(409, "MEMBERSHIP_PROJECT_IMPACT_CHANGED");
  }
  for (const { projectId, recipientActorId } of plan.projects) {
    const recipient = findMember(plane, caller, recipientActorId);
    // A recipient must be a member, may not be a VIEWER and can't be the one who leaves. A refusal
    // can come after earlier projects were handed over, so this needs the transaction of
    // removeMember to undo them.
    if (!recipient || recipient.role === "VIEWER" || recipientActorId === actorId) {
      throw new ApiError(400, "MEMBERSHIP_PROJECT_RECIPIENT_INVALID");
    }
    plane.service(memberProjects).handOver(caller, projectId, recipientActorId);
  }
}

function removeMember(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  actorId: string,
  tag: string,
  plan?: MemberRemovalPlan,
): void {
  plane.transaction(() => {
    // Inside the transaction, so that the owner check, the version and the impact all describe the
    // state that endMembership then changes.
    const { version } = dispensableMember(plane, caller, actorId);
    requireVersion(tag, version);
    const impact = removalImpact(plane, caller, actorId);
    // With a plan, direct reports don't stand in the way. Without one, a member who has both
    // reports and projects gets the error about reports, as that is tested first.
    if (plan) handOverProjects(plane, caller, actorId, impact, plan);
    else if (impact.directReportIds.length > 0) throw new ApiError(409, "MEMBERSHIP_HAS_DIRECT_REPORTS");
    else if (impact.projects.length > 0) throw new ApiError(409, "MEMBERSHIP_PROJECT_DISPOSITION_REQUIRED");
    endMembership(plane, caller, actorId, version);
  });
}

/**
 * With a field, the audit also shows that part of the member's state, so the field must be a key
 * of what describeMember returns. Removals pass undefined for it just to reach the risk level.
 */
const auditMember = (
  change: string,
  field?: AuditFieldName,
  riskLevel: OperationAudit["riskLevel"] = "LOW",
): OperationAudit => ({
  action: `member.${change}`,
  targetType: "member",
  target: "actorId",
  name: (plane, { workspaceId }, actorId) => findAppearance(plane, workspaceId, actorId)?.displayName,
  riskLevel,
  ...(field && { shows: [field], state: describeMember }),
});

/** As people know them. */
function describeMember(plane: ControlPlane, caller: WorkspaceCaller, actorId: string) {
  // An unknown member gives undefined instead of an error. The organization and the supervisor are
  // looked up with find functions too, so one that can't be found merely leaves its name
  // undefined.
  const member = findMember(plane, caller, actorId);
  const { organizationId = "", directSupervisorActorId = "" } = member ?? {};
  return (
    member && {
      name: member.displayName,
      role: member.role,
      enabled: member.personalAssistantEnabled,
      position: member.position?.name,
      organization: findOrganization(plane, caller, organizationId)?.name,
      supervisor: findMember(plane, caller, directSupervisorActorId)?.displayName,
    }
  );
}

export const memberAdministration = controlPlaneModule({
  name: "member administration",
  operations: memberAdministrationOperations,
  audits: {
    changeWorkspaceMemberRoleV1: auditMember("role-changed", "role", "MEDIUM"),
    changeWorkspaceMemberDisplayNameV1: auditMember("renamed", "name"),
    changeWorkspaceMemberPersonalAssistantEnabledV1: auditMember("assistant-changed", "enabled"),
    changeWorkspaceMemberPositionV1: auditMember("position-changed", "position"),
    changeWorkspaceMemberOrganizationV1: auditMember("organization-changed", "organization"),
    changeWorkspaceMemberDirectSupervisorV1: auditMember("supervisor-changed", "supervisor"),
    removeWorkspaceMemberV1: auditMember("removed", undefined, "MEDIUM"),
    removeWorkspaceMemberWithProjectsV1: auditMember("removed", undefined, "MEDIUM"),
    commitMemberImportV1: { action: "member.imported", targetType: "workspace", riskLevel: "MEDIUM" },
  },
  // The workspace id among the arguments goes unused: the caller's own workspaceId decides where a
  // change happens.
  handlers: (plane) => ({
    changeWorkspaceMemberRoleV1(caller, _workspaceId, actorId, tag, change) {
      dispensableMember(plane, caller, actorId);
      // The second of two owner checks: dispensableMember has looked at the role the member holds,
      // this looks at the role they are to get.
      guardOwner(caller, change.role);
      return writeMember(
        plane,
        caller,
        { actorId, tag, eventType: WORKSPACE_MEMBER_ROLE_CHANGED_EVENT },
        change,
      );
    },

    changeWorkspaceMemberDisplayNameV1(caller, _workspaceId, actorId, tag, change) {
      requireManageableMember(plane, caller, actorId);
      return writeMember(
        plane,
        caller,
        { actorId, tag, eventType: "WorkspaceMemberDisplayNameChanged" },
        change,
      );
    },

    changeWorkspaceMemberPersonalAssistantEnabledV1(caller, _workspaceId, actorId, tag, { enabled }) {
      // Leaves out guardSelf, unlike renaming: this setting isn't barred to the member it belongs
      // to.
      guardOwner(caller, getMember(plane, caller, actorId).role);
      const write = { actorId, tag, eventType: "WorkspaceMemberPersonalAssistantChanged" };
      // Stored as 1 or 0, since SQLite has no boolean type.
      return writeMember(plane, caller, write, { assistantEnabled: Number(enabled) });
    },

    // Leaving out positionId makes it null, which takes the position away and skips the check for
    // a disabled one.
    changeWorkspaceMemberPositionV1(caller, _workspaceId, actorId, tag, { positionId = null }) {
      guardSelf(caller, actorId);
      if (positionId && !personnelTables.positions.get(plane, caller, positionId).enabled) {
        throw new ApiError(409, "POSITION_DISABLED");
      }
      return writeMember(
        plane,
        caller,
        { actorId, tag, eventType: "WorkspaceMemberPositionChanged" },
        { positionId },
      );
    },

    changeWorkspaceMemberOrganizationV1(caller, _workspaceId, actorId, tag, { organizationId = null }) {
      requireManageableMember(plane, caller, actorId);
      // Called only so that an unknown organization fails before the write; null removes the
      // member from theirs.
      if (organizationId) getOrganization(plane, caller, organizationId);
      return writeMember(
        plane,
        caller,
        { actorId, tag, eventType: "WorkspaceMemberOrganizationChanged" },
        { organizationId },
      );
    },

    changeWorkspaceMemberDirectSupervisorV1(caller, _workspaceId, actorId, tag, change) {
      const { directSupervisorActorId: supervisorId = null } = change;
      requireManageableMember(plane, caller, actorId);
      if (supervisorId === actorId) throw new ApiError(400, "MEMBERSHIP_DIRECT_SUPERVISOR_SELF");
      if (supervisorId && !findMember(plane, caller, supervisorId))
        throw new ApiError(404, "MEMBERSHIP_DIRECT_SUPERVISOR_NOT_FOUND");
      // If A supervises B, making B the supervisor of A would close a circle, and gets 409. The
      // checks above come first so that choosing oneself or a stranger has its own error.
      if (supervisorId && wouldCloseCycle(plane, caller, actorId, supervisorId))
        throw new ApiError(409, "MEMBERSHIP_DIRECT_SUPERVISOR_CYCLE");
      const write = { actorId, tag, eventType: "WorkspaceMemberSupervisorChanged" };
      // Choosing a supervisor by hand, even none, also clears the email of one still awaited.
      return writeMember(plane, caller, write, { supervisorId, awaitedSupervisorEmail: null });
    },

    getWorkspaceMemberRemovalImpactV1: (caller, _workspaceId, actorId) =>
      removalImpact(plane, caller, actorId),
    removeWorkspaceMemberV1: (caller, _workspaceId, actorId, tag) =>
      removeMember(plane, caller, actorId, tag),
    removeWorkspaceMemberWithProjectsV1: (caller, _workspaceId, actorId, tag, plan) =>
      removeMember(plane, caller, actorId, tag, plan),

    previewMemberImportV1: (caller, _workspaceId, input) => importMembers(plane, caller, input, "preview"),
    // All or nothing: a failure part way through leaves no half-imported list.
    commitMemberImportV1: (caller, _workspaceId, input) =>
      plane.transaction(() => importMembers(plane, caller, input, "commit")),
  }),
});
