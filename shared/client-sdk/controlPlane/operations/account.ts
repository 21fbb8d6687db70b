/*
 * Declares, as data, the calls about a person's account, their profile and preferences in a
 * workspace, and their personal tokens. The schemas check request bodies, while the record
 * interfaces only type the answers, since `returns` checks nothing at run time. A "workspaceId"
 * argument makes an operation workspace-scoped; the others need just an account, or no access
 * token at all once `public()` is called. Updates of existing records take the last seen version
 * through `entityTag`, so that a write based on a stale copy ends as a conflict.
 */
import * as z from "zod/mini";
import { line, list, matching, uniqueBy } from "../../validation/schemas.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import { isNamedTimeZone } from "../../identity/timeZones.ts";
import { PERSONAL_TOKEN_SCOPES } from "../../identity/personalTokens.ts";
import { isAvatarPreset, profileGenders } from "../../identity/profile.ts";
import { personalPreferencesChange, type PersonalPreferencesRecord } from "../personalPreferences.ts";
import { body, entityTag, operation } from "../operation.ts";

export interface AvatarRecord {
  readonly objectId: string;
  readonly tenantId?: string | undefined;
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

/**
 * `z.lazy` puts off building the object until the schema is first used, so loading this module
 * builds none of the bodies declared this way.
 */
export const avatarReference = z.lazy(() =>
  z.object({ objectId: line(200), tenantId: z.optional(line(200)) }),
);

/**
 * Shared by the account's and the workspace's profile. `avatar` accepts null as well as absence,
 * and the parsed body keeps the two apart. The empty preset needs its own literal, because the
 * other branch takes only what `isAvatarPreset` accepts.
 */
const pictureFields = () => ({
  gender: z.optional(z.enum(profileGenders)),
  /** Empty to remove the preset. */
  avatarPreset: z.optional(z.union([z.literal(""), matching(isAvatarPreset)])),
  avatar: z.nullish(avatarReference),
});

/**
 * Holds the picture fields alone. `z.object` drops unknown keys, so a `displayName` sent here is
 * ignored, not rejected.
 */
const workspaceProfileChange = z.lazy(() => z.object(pictureFields()));
/**
 * With all fields optional, `{}` passes too. `{ appearance: "DARK" }` parses to that one field,
 * while "dark" gets the whole body rejected.
 */
const userChange = z.lazy(() =>
  z.object({
    ...pictureFields(),
    displayName: z.optional(line(100)),
    locale: z.optional(z.enum(supportedLocales)),
    appearance: z.optional(z.enum(["SYSTEM", "LIGHT", "DARK"])),
  }),
);

export type WorkspaceProfileChange = z.infer<typeof workspaceProfileChange>;
export type UserChange = z.infer<typeof userChange>;

/** A token for programs; its secret is returned once, when it is issued. */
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

/**
 * The answer to both issuing and renewing a token. It carries the secret, so `creates()` on either
 * operation, which has responses stored for retries, would also call for `confidential()`.
 */
export interface IssuedTokenRecord {
  readonly id: string;
  readonly token: string;
  readonly scopes: readonly string[];
  readonly expiresAt: string;
  readonly version: number;
}

/**
 * Asks for at least one scope and, by `uniqueBy`, none twice.
 */
const tokenRequest = z.lazy(() =>
  z.object({
    name: line(100),
    scopes: list(z.enum(PERSONAL_TOKEN_SCOPES), PERSONAL_TOKEN_SCOPES.length, 1).check(uniqueBy()),
    expiresAt: line(40),
  }),
);
/**
 * Only the expiry: a name or scopes sent along are dropped, so a renewal can't widen a token.
 */
const tokenRenewal = z.lazy(() => z.object({ expiresAt: line(40) }));

/**
 * Arguments are positional and mostly strings, so swapping a tag and an id still compiles:
 * `updateUserV1` takes the tag first, `renewPersonalTokenV1` the token's id. `role("VIEWER")` on
 * the writes lets viewers change their own settings, which the default for PATCH and PUT,
 * "MEMBER", would forbid. Only `getProfileV1` accepts personal tokens.
 */
export const accountOperations = {
  getProfileV1: operation("GET /v1/me").allowPersonalTokens("ANY").returns<ProfileRecord>(),
  updateUserV1: operation(
    "PATCH /v1/users/{userId}",
    entityTag,
    "userId",
    body(userChange),
  ).returns<ProfileRecord>(),
  disableAccountV1: operation("POST /v1/users/{userId}:disable", entityTag, "userId").returns<{
    id: string;
  }>(),
  deleteAccountV1: operation("DELETE /v1/users/{userId}", entityTag, "userId").returns<{ id: string }>(),
  /** For a desktop that is signed out of the account, and still keeps its files. */
  getAccountDeletionV1: operation("GET /v1/users/{userId}/deletion", "userId")
    .returns<{ readonly deleted: boolean }>()
    .public(),

  getWorkspaceProfileV1: operation(
    "GET /v1/workspaces/{workspaceId}/profile",
    "workspaceId",
  ).returns<ProfileRecord>(),
  updateWorkspaceProfileV1: operation(
    "PATCH /v1/workspaces/{workspaceId}/profile",
    "workspaceId",
    entityTag,
    body(workspaceProfileChange),
  )
    .role("VIEWER")
    .returns<ProfileRecord>(),

  getPersonalProductPreferencesV1: operation(
    "GET /v1/workspaces/{workspaceId}/product-settings/personal-preferences",
    "workspaceId",
  ).returns<PersonalPreferencesRecord>(),
  updatePersonalProductPreferencesV1: operation(
    "PUT /v1/workspaces/{workspaceId}/product-settings/personal-preferences",
    "workspaceId",
    entityTag,
    body(personalPreferencesChange),
  )
    .role("VIEWER")
    .returns<PersonalPreferencesRecord>(),
  /** The zone of the computer that the member is at, for those who haven't chosen one. */
  reportTimeZoneV1: operation(
    "PUT /v1/workspaces/{workspaceId}/product-settings/device-time-zone",
    "workspaceId",
    body(z.lazy(() => z.object({ timeZone: matching(isNamedTimeZone) }))),
  ).role("VIEWER"),

  listPersonalTokensV1: operation("GET /v1/me/tokens").returns<readonly PersonalTokenRecord[]>(),
  createPersonalTokenV1: operation("POST /v1/me/tokens", body(tokenRequest)).returns<IssuedTokenRecord>(),
  renewPersonalTokenV1: operation(
    "POST /v1/me/tokens/{tokenId}:renew",
    "tokenId",
    entityTag,
    body(tokenRenewal),
  ).returns<IssuedTokenRecord>(),
  revokePersonalTokenV1: operation("DELETE /v1/me/tokens/{tokenId}", "tokenId", entityTag),
};
