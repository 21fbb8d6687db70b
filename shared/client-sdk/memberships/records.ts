import type { ProfileGender } from "../identity/profile.ts";
import type { MemberAccount } from "./accountCommands.ts";

/** The last one is for accounts that are no people. */
export const memberRoles = ["OWNER", "ADMIN", "MEMBER", "VIEWER", "SERVICE"] as const;
export type MemberRole = (typeof memberRoles)[number];

export const EDITABLE_ROLES = ["OWNER", "ADMIN", "MEMBER", "VIEWER"] as const;
export type EditableRole = (typeof EDITABLE_ROLES)[number];

export interface MemberPosition {
  readonly id: string;
  readonly name: string;
  readonly code: string;
  readonly enabled: boolean;
}

export interface WorkspaceMember {
  readonly personalAssistantEnabled: boolean;
  readonly actorId: string;
  readonly displayName: string;
  /** Empty for members without an address. */
  readonly email: string;
  readonly role: MemberRole;
  readonly organizationId?: string;
  readonly directSupervisorActorId?: string;
  readonly avatarObjectId?: string;
  readonly employeeNumber?: string;
  readonly phoneNumber?: string;
  readonly avatarPreset?: string;
  readonly gender?: ProfileGender;
  readonly position?: MemberPosition;
  readonly version: number;
}

/** A part of the workspace's company; those without a parent stand at the top. */
export interface Organization {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly parentId?: string;
  readonly version: number;
}

/** The people of the workspace, as the caller may see them. */
export interface MembershipSnapshot {
  readonly actorId: string;
  readonly currentRole: MemberRole;
  readonly members: readonly WorkspaceMember[];
  /** Always empty: they are read page by page. */
  readonly invitations: readonly [];
  readonly organizations: readonly Organization[];
  /** By organization id. Only in the organization snapshot, whose one member is the caller. */
  readonly memberCounts?: Readonly<Record<string, number>>;
}

export interface WorkspaceMemberName {
  readonly actorId: string;
  readonly displayName: string;
  readonly avatarUrl?: string;
  readonly avatarPreset?: string;
  readonly gender?: ProfileGender;
}

export interface WorkspaceMemberNames {
  readonly actorId: string;
  readonly members: readonly WorkspaceMemberName[];
}

export interface OrganizationInput {
  readonly name: string;
  readonly description: string;
  readonly parentId?: string | undefined;
}

export interface MemberDirectoryQuery {
  readonly cursor?: string;
  readonly limit?: number;
  /** From 1; a cursor takes precedence. */
  readonly page?: number;
  /** Part of a name, its pinyin initials, an address or an employee number. */
  readonly query?: string;
  readonly role?: string;
  readonly organizationId?: string;
  readonly includeDescendants?: boolean;
  readonly unassignedOnly?: boolean;
  readonly excludeSelf?: boolean;
  readonly locale?: "zh-CN" | "en-US" | "ja-JP" | "ko-KR";
  /** At most 10. */
  readonly actorIds?: readonly string[];
  /** Listed first, in this order. */
  readonly recentIds?: readonly string[];
  /** Leaves out this member and everybody who reports to them, directly or not. */
  readonly supervisorFor?: string;
  /** Searches among exactly these members. */
  readonly eligibleActorIds?: readonly string[];
}

/** Of the whole workspace, whatever the filters. */
export interface MemberCounts {
  readonly byOrganization: Readonly<Record<string, number>>;
  readonly byRole: Readonly<Record<string, number>>;
}

/** The account is there for the caller's own entry, and for administrators. */
export type DirectoryMember = WorkspaceMember & { readonly account?: MemberAccount | undefined };

export interface MemberDirectoryPage {
  readonly items: readonly DirectoryMember[];
  readonly total: number;
  readonly counts: MemberCounts;
  readonly nextCursor?: string;
}

export const INVITATION_ROLES = ["ADMIN", "MEMBER", "VIEWER"] as const;
export type InvitationRole = (typeof INVITATION_ROLES)[number];

export const INVITATION_STATES = [
  "PENDING",
  "SEND_FAILED",
  "ACCEPTED",
  "REJECTED",
  "REVOKED",
  "EXPIRED",
] as const;
export type InvitationState = (typeof INVITATION_STATES)[number];

export interface WorkspaceInvitation {
  readonly id: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly email: string;
  readonly role: InvitationRole;
  readonly state: InvitationState;
  readonly expiresAt: string;
  readonly createdAt?: string;
  readonly updatedAt?: string;
  readonly organizationId?: string;
  readonly directSupervisorActorId?: string;
  readonly version: number;
}

export interface IssuedInvitation {
  readonly invitation: Omit<WorkspaceInvitation, "tenantId" | "workspaceId">;
  /** The secret of the invitation's link. It can't be read again. */
  readonly credential: string;
}

export interface InvitationPageQuery {
  readonly cursor?: string;
  readonly limit?: number;
  readonly page?: number;
  readonly email?: string;
  readonly role?: string;
  readonly state?: string;
  readonly invitedFrom?: string;
  readonly invitedBefore?: string;
}

export interface InvitationPage {
  readonly items: readonly WorkspaceInvitation[];
  readonly total: number;
  readonly nextCursor?: string;
}
