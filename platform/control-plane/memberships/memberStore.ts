import type { MemberRecord } from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { hasCycleFrom } from "@corvane/client-sdk/memberships/organizationTree.ts";
import type { MemberPosition } from "@corvane/client-sdk/memberships/records.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import {
  allRows,
  fragment,
  joinFragments,
  runStatement,
  sqlName,
  type Fragment,
  type Row,
} from "../storage/fragments.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { writeVersioned } from "../storage/versioned.ts";
import { memberEvent, sortName } from "../workspaces/membership.ts";

export const memberSource = fragment`memberships JOIN accounts ON accounts.id = actor_id`;

const memberColumns = fragment`actor_id AS actorId, display_name AS displayName, email, role, version, gender,
  avatar_preset AS avatarPreset, avatar_id AS avatarObjectId, employee_number AS employeeNumber,
  phone_number AS phoneNumber, organization_id AS organizationId, supervisor_id AS directSupervisorActorId,
  assistant_enabled AS assistant,
  (SELECT data FROM positions WHERE positions.workspace_id = memberships.workspace_id AND positions.id = position_id) AS position`;

export const toMemberPosition = ({ id, name, code, enabled }: MemberPosition): MemberPosition => ({
  id,
  name,
  code,
  enabled,
});

function toMember({ assistant, position, ...columns }: Row): MemberRecord {
  const member: Record<string, unknown> = { personalAssistantEnabled: assistant === 1 };
  for (const key in columns) if (columns[key] !== null) member[key] = columns[key];
  if (position) member["position"] = toMemberPosition(JSON.parse(position as string) as MemberPosition);
  return member as unknown as MemberRecord;
}

/** `rest` continues the WHERE clause and may end with an order and a limit. */
export const selectMembers = (
  plane: ControlPlane,
  { workspaceId }: WorkspaceScope,
  rest: Fragment,
): MemberRecord[] =>
  allRows(
    plane,
    fragment`SELECT ${memberColumns} FROM ${memberSource} WHERE workspace_id = ${workspaceId} ${rest}`,
  ).map(toMember);

export const findMember = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  actorId: string,
): MemberRecord | undefined => selectMembers(plane, scope, fragment`AND actor_id = ${actorId}`)[0];

export const findMemberByEmail = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  email: string,
): MemberRecord | undefined =>
  selectMembers(plane, scope, fragment`AND actor_id = (SELECT id FROM accounts WHERE email = ${email})`)[0];

export function getMember(plane: ControlPlane, scope: WorkspaceScope, actorId: string): MemberRecord {
  const member = findMember(plane, scope, actorId);
  if (!member) throw new ApiError(404, "WORKSPACE_MEMBER_NOT_FOUND");
  return member;
}

/** Only an owner acts on an owner, or makes one. */
export function guardOwner(caller: WorkspaceCaller, role: string): void {
  if (role === "OWNER" && caller.role !== "OWNER") throw new ApiError(403, "MEMBERSHIP_OWNER_MANAGE_DENIED");
}

export function guardSelf(caller: WorkspaceCaller, actorId: string): void {
  if (actorId === caller.actorId) throw new ApiError(403, "MEMBERSHIP_SELF_MANAGE_DENIED");
}

/** Whether the supervisor is the member or reports to them, directly or not. */
export function wouldCloseCycle(
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceScope,
  actorId: string,
  supervisorId: string,
): boolean {
  const supervisorOf = (id: string) =>
    sql.get`SELECT supervisor_id FROM memberships WHERE workspace_id = ${workspaceId} AND actor_id = ${id}`?.[
      "supervisor_id"
    ] as string | null | undefined;
  return hasCycleFrom(actorId, (id) => (id === actorId ? supervisorId : (supervisorOf(id) ?? undefined)));
}

export const holderOfEmployeeNumber = (
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceScope,
  employeeNumber: string,
) =>
  sql.get`SELECT actor_id FROM memberships WHERE workspace_id = ${workspaceId} AND employee_number = ${employeeNumber}`?.[
    "actor_id"
  ] as string | undefined;

const COLUMNS = {
  displayName: "display_name",
  role: "role",
  gender: "gender",
  employeeNumber: "employee_number",
  phoneNumber: "phone_number",
  selfEnteredPhone: "self_entered_phone",
  organizationId: "organization_id",
  supervisorId: "supervisor_id",
  awaitedSupervisorEmail: "awaited_supervisor_email",
  positionId: "position_id",
  assistantEnabled: "assistant_enabled",
} as const;

/** Null clears a field; undefined keeps it. */
export type MemberChange = { readonly [Field in keyof typeof COLUMNS]?: string | number | null | undefined };

/** The caller has checked the references. Without a tag the write depends on no version. */
export function writeMember(
  plane: ControlPlane,
  scope: WorkspaceScope,
  {
    actorId,
    eventType,
    tag,
  }: { readonly actorId: string; readonly eventType: string; readonly tag?: string },
  change: MemberChange,
): MemberRecord {
  const assignments = Object.entries(change).flatMap(([name, value]) =>
    value === undefined ? [] : fragment`${sqlName(COLUMNS[name as keyof typeof COLUMNS])} = ${value}`,
  );
  if (typeof change.displayName === "string")
    assignments.push(fragment`sort_name = ${sortName(change.displayName)}`);
  const currentVersion = () => getMember(plane, scope, actorId).version;
  const write = { ...memberEvent(eventType, actorId), tag: tag ?? `"${currentVersion()}"`, currentVersion };
  return writeVersioned(plane, scope, write, (version) => {
    runStatement(
      plane,
      fragment`UPDATE memberships SET ${joinFragments([...assignments, fragment`version = ${version}`], ", ")}
        WHERE workspace_id = ${scope.workspaceId} AND actor_id = ${actorId}`,
    );
    return getMember(plane, scope, actorId);
  });
}
