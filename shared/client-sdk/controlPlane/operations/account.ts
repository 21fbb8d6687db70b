import type { PersonalPreferencesChange, PersonalPreferencesRecord } from "../personalPreferences.ts";
import { body, entityTag, operation } from "../operation.ts";

export interface AvatarRecord {
  readonly objectId: string;
  readonly tenantId?: string;
}

/** An account as its owner sees it, or as one workspace does. */
export interface ProfileRecord {
  readonly id: string;
  readonly tenantId?: string;
  readonly displayName: string;
  readonly locale?: string;
  readonly appearance?: string;
  readonly gender?: string;
  readonly avatarPreset?: string | null;
  readonly avatar?: AvatarRecord | null;
  readonly version?: number;
  /** Of the workspace's own profile record. */
  readonly workspaceVersion?: number;
}

export interface UserChange {
  readonly displayName?: string;
  readonly locale?: string;
  readonly appearance?: string;
  readonly gender?: string;
  readonly avatarPreset?: string;
  readonly avatar?: AvatarRecord;
}

export type WorkspaceProfileChange = Pick<UserChange, "gender" | "avatarPreset" | "avatar">;

/** A token for programs; its text is told once, when it is issued. */
export interface PersonalTokenRecord {
  readonly id: string;
  readonly name: string;
  readonly scopes: readonly string[];
  readonly expiresAt: string;
  readonly createdAt: string;
  readonly lastUsedAt?: string | null;
  readonly revokedAt?: string | null;
  readonly version: number;
}

export interface IssuedTokenRecord {
  readonly id: string;
  readonly token: string;
  readonly scopes: readonly string[];
  readonly expiresAt: string;
  readonly version: number;
}

export interface PersonalTokenRequest {
  readonly name: string;
  readonly scopes: readonly string[];
  readonly expiresAt: string;
}

export const accountOperations = {
  getProfileV1: operation("GET /v1/me").returns<ProfileRecord>(),
  updateUserV1: operation(
    "PATCH /v1/users/{userId}",
    entityTag,
    "userId",
    body<UserChange>(),
  ).returns<ProfileRecord>(),
  disableAccountV1: operation("POST /v1/users/{userId}:disable", entityTag, "userId").returns<{
    id: string;
  }>(),
  deleteAccountV1: operation("DELETE /v1/users/{userId}", entityTag, "userId").returns<{ id: string }>(),

  getWorkspaceProfileV1: operation(
    "GET /v1/workspaces/{workspaceId}/profile",
    "workspaceId",
  ).returns<ProfileRecord>(),
  updateWorkspaceProfileV1: operation(
    "PATCH /v1/workspaces/{workspaceId}/profile",
    "workspaceId",
    entityTag,
    body<WorkspaceProfileChange>(),
  ).returns<ProfileRecord>(),

  getPersonalProductPreferencesV1: operation(
    "GET /v1/workspaces/{workspaceId}/product-settings/personal-preferences",
    "workspaceId",
  ).returns<PersonalPreferencesRecord>(),
  updatePersonalProductPreferencesV1: operation(
    "PUT /v1/workspaces/{workspaceId}/product-settings/personal-preferences",
    "workspaceId",
    entityTag,
    body<PersonalPreferencesChange>(),
  ).returns<PersonalPreferencesRecord>(),

  listPersonalTokensV1: operation("GET /v1/me/tokens").returns<readonly PersonalTokenRecord[]>(),
  createPersonalTokenV1: operation(
    "POST /v1/me/tokens",
    body<PersonalTokenRequest>(),
  ).returns<IssuedTokenRecord>(),
  renewPersonalTokenV1: operation(
    "POST /v1/me/tokens/{tokenId}:renew",
    "tokenId",
    entityTag,
    body<{ expiresAt: string }>(),
  ).returns<IssuedTokenRecord>(),
  revokePersonalTokenV1: operation("DELETE /v1/me/tokens/{tokenId}", "tokenId", entityTag),
};
