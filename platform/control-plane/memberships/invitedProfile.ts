import { findAccount } from "../login/accounts.ts";
import type { ControlPlane } from "../module.ts";
import { findOrganization } from "../organizations/services.ts";
import { personnelTables } from "../productSettings/personnel.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import {
  findMemberByEmail,
  holderOfEmployeeNumber,
  wouldCloseCycle,
  writeMember,
  type MemberChange,
} from "./memberStore.ts";

/** What an imported row says about a person. An invitation keeps it until they join. */
export interface ImportedProfile {
  readonly displayName?: string | undefined;
  readonly gender?: string | undefined;
  readonly employeeNumber?: string | undefined;
  readonly phoneNumber?: string | undefined;
  readonly organizationId?: string | undefined;
  readonly positionId?: string | undefined;
  readonly supervisorEmail?: string | undefined;
  readonly loginAccount?: string | undefined;
}

/** A supervisor who hasn't joined yet is remembered by address. */
export function supervisorChange(
  plane: ControlPlane,
  scope: WorkspaceScope,
  actorId: string,
  email: string | undefined,
): MemberChange {
  if (!email) return {};
  const supervisor = findMemberByEmail(plane, scope, email);
  if (!supervisor) return { supervisorId: null, awaitedSupervisorEmail: email };
  if (wouldCloseCycle(plane, scope, actorId, supervisor.actorId)) return {};
  return { supervisorId: supervisor.actorId, awaitedSupervisorEmail: null };
}

/** For a new member. Leaves out whatever has been deleted or taken since the invitation was made. */
export function settleIn(
  plane: ControlPlane,
  scope: WorkspaceScope,
  actorId: string,
  profile: ImportedProfile = {},
): void {
  const { displayName, gender, phoneNumber, employeeNumber, organizationId, positionId, supervisorEmail } =
    profile;
  const change = {
    displayName,
    gender,
    phoneNumber,
    employeeNumber:
      employeeNumber && holderOfEmployeeNumber(plane, scope, employeeNumber) ? undefined : employeeNumber,
    organizationId: organizationId && findOrganization(plane, scope, organizationId)?.id,
    positionId: positionId && personnelTables.positions.find(plane, scope, positionId)?.id,
    ...supervisorChange(plane, scope, actorId, supervisorEmail),
  };
  if (Object.values(change).some((value) => value !== undefined)) {
    writeMember(plane, scope, { actorId, eventType: "WorkspaceMemberDisplayNameChanged" }, change);
  }
  const email = findAccount(plane, actorId)?.email ?? "";
  const waiting = plane.sql.all`SELECT actor_id FROM memberships
    WHERE workspace_id = ${scope.workspaceId} AND awaited_supervisor_email = ${email}`;
  for (const row of waiting) {
    const write = { actorId: row["actor_id"] as string, eventType: "WorkspaceMemberSupervisorChanged" };
    writeMember(plane, scope, write, {
      awaitedSupervisorEmail: null,
      ...supervisorChange(plane, scope, write.actorId, email),
    });
  }
}
