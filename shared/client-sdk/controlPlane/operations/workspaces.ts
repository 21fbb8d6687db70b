import { body, entityTag, operation } from "../operation.ts";
import type { AvatarRecord } from "./account.ts";

export interface MembershipRecord {
  readonly workspaceId: string;
  readonly role: string;
  readonly version: number;
  /** Of the workspace's own record: as long as it stays, so does what is known of the workspace. */
  readonly workspaceVersion?: number;
}

/** The same workspace may stand in several of the lists. */
export interface MembershipsRecord {
  readonly defaultMembership?: MembershipRecord | null;
  readonly recent: readonly MembershipRecord[];
  readonly memberships: readonly MembershipRecord[];
  /** The account's own choice, where a new login lands. */
  readonly current?: { readonly workspaceId: string; readonly version: number };
  readonly canCreateFirstWorkspace?: boolean;
}

export interface WorkspaceRecord {
  readonly id: string;
  readonly tenantId: string;
  readonly name: string;
  readonly slug: string;
  readonly workItemPrefix: string;
  readonly description: string;
  readonly agentContext: string;
  readonly avatar?: AvatarRecord | null;
  readonly version: number;
}

export interface WorkspaceCreation {
  readonly name: string;
  readonly slug: string;
  readonly workItemPrefix: string;
  readonly avatar: AvatarRecord | null;
}

export interface WorkspaceChange {
  readonly name: string;
  readonly slug: string;
  readonly workItemPrefix: string;
  readonly description: string;
  readonly agentContext: string;
  readonly avatar?: AvatarRecord;
}

export interface MemberRecord {
  readonly actorId: string;
  readonly displayName: string;
  readonly email?: string;
  readonly role: string;
  readonly version: number;
  readonly phoneNumber?: string;
  readonly employeeNumber?: string;
  readonly gender?: string;
  /** A file that everybody in the workspace may read. */
  readonly avatarObjectId?: string | null;
  readonly avatarPreset?: string | null;
}

export interface MemberDirectoryPage {
  readonly items: readonly MemberRecord[];
  readonly total: number;
  readonly nextCursor?: string | null;
}

export const workspaceOperations = {
  listWorkspacesV1: operation("GET /v1/me/workspaces").returns<MembershipsRecord>(),
  selectWorkspaceV1: operation(
    "POST /v1/me/workspaces/{workspaceId}:select",
    "workspaceId",
    entityTag,
  ).returns<WorkspaceRecord>(),

  createWorkspaceV1: operation("POST /v1/workspaces", body<WorkspaceCreation>()).returns<WorkspaceRecord>(),
  getWorkspaceV1: operation("GET /v1/workspaces/{workspaceId}", "workspaceId").returns<WorkspaceRecord>(),
  updateWorkspaceV1: operation(
    "PUT /v1/workspaces/{workspaceId}",
    entityTag,
    "workspaceId",
    body<WorkspaceChange>(),
  ).returns<WorkspaceRecord>(),
  deleteWorkspaceV1: operation("DELETE /v1/workspaces/{workspaceId}", entityTag, "workspaceId"),
  /** The entity tag is the membership's. */
  leaveWorkspaceV1: operation("POST /v1/workspaces/{workspaceId}:leave", "workspaceId", entityTag),

  listWorkspaceMembersV1: operation("GET /v1/workspaces/{workspaceId}/members", "workspaceId").returns<
    readonly MemberRecord[]
  >(),
  listWorkspaceMemberDirectoryV1: operation(
    "GET /v1/workspaces/{workspaceId}/member-directory",
    "workspaceId",
    "cursor",
    "limit",
    "query",
    "role",
    "organizationId",
    "includeDescendants",
    "unassignedOnly",
    "page",
    "locale",
    "actorIds",
    "excludeSelf",
    "recentIds",
    "supervisor",
  ).returns<MemberDirectoryPage>(),
  changeOwnWorkspaceMemberDisplayNameV1: operation(
    "PUT /v1/workspaces/{workspaceId}/members/me/display-name",
    "workspaceId",
    entityTag,
    body<{ displayName: string }>(),
  ).returns<MemberRecord>(),
};
