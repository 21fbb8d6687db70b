import type { ProfileGender } from "@corvane/client-sdk/identity/profile.ts";

/** The last one is for accounts that are no people. */
export const memberRoles = ["OWNER", "ADMIN", "MEMBER", "VIEWER", "SERVICE"] as const;
export type MemberRole = (typeof memberRoles)[number];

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

/** The people of the workspace, as the one who asks may see them. */
export interface MembershipSnapshot {
  readonly actorId: string;
  readonly currentRole: MemberRole;
  readonly members: readonly WorkspaceMember[];
  /** Always empty: they are read page by page. */
  readonly invitations: readonly [];
  readonly organizations: readonly Organization[];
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
