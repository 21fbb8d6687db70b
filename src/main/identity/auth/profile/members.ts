import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type {
  MemberRecord,
  MembershipsRecord,
} from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count } from "@corvane/client-sdk/validation/schemas.ts";
import type { DesktopAccountProfile } from "../../../../shared/identity/types.ts";
import type { DesktopAuthCore } from "../core.ts";
import { requireWorkspaceMembership } from "../records.ts";

/** The account as a member of one of its workspaces. */

const UNAVAILABLE = "DESKTOP_PROFILE_MEMBER_UNAVAILABLE";

/** The workspace that is meant where none is named; none for an account that has none. */
export function workspaceInScope(
  core: DesktopAuthCore,
  session: LoginSession,
  memberships: MembershipsRecord,
  requested: string | undefined,
): string | undefined {
  const workspaceId = requested ?? core.desktopWorkspaceId(session) ?? memberships.current?.workspaceId;
  if (workspaceId !== undefined) requireWorkspaceMembership(memberships, workspaceId);
  return workspaceId;
}

export function requireOwnMember(members: readonly MemberRecord[], actorId: string): MemberRecord {
  const member = members.find((each) => each.actorId === actorId);
  if (!member) throw new Error(UNAVAILABLE);
  return member;
}

/** The profile merged with the workspace's member record, which may have no name. */
export function profileInWorkspace(
  profile: DesktopAccountProfile,
  workspaceId: string,
  member: MemberRecord,
  accountName = profile.displayName,
): DesktopAccountProfile {
  const { phoneNumber, employeeNumber } = member;
  return {
    ...profile,
    displayName: member.displayName || accountName,
    workspaceId,
    memberVersion: parse(count, member.version, UNAVAILABLE),
    ...(phoneNumber && { phoneNumber }),
    ...(employeeNumber && { employeeNumber }),
  };
}
