import { canManageWorkspace } from "../identity/workspaceRules.ts";
import { EDITABLE_ROLES, type WorkspaceMember } from "./records.ts";

export const MAX_INVITATIONS_AT_ONCE = 20;
export const MAX_BATCH_MEMBERS = 500;

type Person = Pick<WorkspaceMember, "actorId" | "role">;

/** Which controls a viewer is offered for a member. The host and the control plane check again. */
export function memberRights(viewer: Person, member: Person) {
  const isSelf = viewer.actorId === member.actorId;
  const isManager = canManageWorkspace(viewer.role) && member.role !== "SERVICE";
  const outranks = isManager && (member.role !== "OWNER" || viewer.role === "OWNER");
  return {
    /** Role, organization, supervisor, account and removal. */
    manage: outranks && !isSelf,
    rename: outranks || isSelf,
    /** Phone number and gender. */
    contact: isManager || isSelf,
    employeeNumber: isManager,
    position: isManager && !isSelf,
    assistant: outranks,
  };
}

export const grantableRoles = (viewer: Person) =>
  EDITABLE_ROLES.filter((role) => role !== "OWNER" || viewer.role === "OWNER");

/** A name before its address, as mail programs copy it: "Ann Lee <ann@example.com>" or "Lee, Ann <ann@example.com>". */
const NAMED_ADDRESS = /(^|[,;，；、\n])[^@<>;；\n]{0,200}<([^<>\s]+)>/g;

/** The distinct addresses of a pasted list, in lower case. */
export const invitationEmails = (text: string): string[] => [
  ...new Set(
    text
      .toLowerCase()
      .replace(NAMED_ADDRESS, "$1$2")
      .split(/[,;，；、<>\s]+/)
      .filter(Boolean),
  ),
];
