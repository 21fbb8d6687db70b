/*
 * Checks logins, memberships, workspaces and profiles, and derives from them the shapes that the
 * host works with. The functions keep no state and make no requests; they return a value or throw
 * an error whose message is a code, apart from a few that answer yes or no. Workspace fields must
 * arrive in normal form, whereas a profile is brought into it while it is read. `workspaceSummary`
 * counts on `requireMembership` and `requireWorkspace` having run before, while `profileSummary`
 * does its own checks.
 */
import type { AvatarRecord, ProfileRecord } from "@corvane/client-sdk/controlPlane/operations/account.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type {
  MembershipRecord,
  MembershipsRecord,
  WorkspaceRecord,
} from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { appearances, isAvatarPreset, normalizeProfileGender } from "@corvane/client-sdk/identity/profile.ts";
import {
  isDateString,
  hasExactKeys,
  isCount,
  isIdentifier,
  isOneOf,
  isRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { toWorkspaceSlug } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { isSupportedLocale } from "@corvane/localization/locales.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count, identifier, line, multiline } from "@corvane/client-sdk/validation/schemas.ts";
import type { AvatarReference, SignedInWorkspace } from "../../../shared/identity/authState.ts";
import type { DesktopAccountProfile } from "../../../shared/identity/types.ts";

/**
 * What the host accepts of what the control plane and its own files say about the account. A record that
 * breaks a rule is refused whole, with the caller's error code.
 */

function fail(code: string): never {
  // The return type `never` lets the compiler narrow after a call: past `if (!membership)
  // fail(...)` the membership is known to exist.
  throw new Error(code);
}

/**
 * `versionTag` refuses with this code too, even where the version belongs to an account or a
 * personal token.
 */
const WORKSPACE_INVALID = "DESKTOP_WORKSPACE_RESPONSE_INVALID";

/** The entity tag for a version that came with an account or workspace record. */
export const versionTag = (version: unknown): string => strongVersion(version, WORKSPACE_INVALID);

// The login

const SESSION_TEXTS = [
  "sessionId",
  "actorId",
  "accessToken",
  "refreshToken",
  "accessExpiresAt",
  "refreshExpiresAt",
] as const;

/** Whether a file has the shape of a login; `validateSession` checks the field values. */
export const isDesktopAuthSession = (value: unknown): value is LoginSession =>
  isRecord(value) &&
  hasExactKeys(value, [...SESSION_TEXTS, "version"]) &&
  SESSION_TEXTS.every((key) => typeof value[key] === "string") &&
  isCount(value["version"]);

/**
 * The excluded characters keep a token on one line. 16 letters pass; 15 do not, nor do 17
 * characters with a line break among them.
 */
export const isToken = (value: unknown): value is string =>
  typeof value === "string" && value.length >= 16 && !/[\0\r\n]/.test(value);

/**
 * Returns the object it was given, not a copy. One code covers all the fields, so it does not tell
 * which of them failed.
 */
export function validateSession(session: LoginSession): LoginSession {
  const { sessionId, actorId, accessToken, refreshToken, accessExpiresAt, refreshExpiresAt } = session;
  const isValid =
    [sessionId, actorId].every(isIdentifier) &&
    [accessToken, refreshToken].every(isToken) &&
    [accessExpiresAt, refreshExpiresAt].every(isDateString) &&
    isCount(session.version);
  return isValid ? session : fail("DESKTOP_AUTH_SESSION_INVALID");
}

/** A refresh keeps it; a new login makes a new one. */
export type LogicalSession = Pick<LoginSession, "actorId" | "sessionId">;

/**
 * Compares neither tokens nor expiry dates, since those may change while the login stays the same.
 */
export const sameLogicalSession = (one: LogicalSession, other: LogicalSession): boolean =>
  one.sessionId === other.sessionId && one.actorId === other.actorId;

/** Every refresh makes a new version, as it replaces the refresh token. */
export const sameSessionVersion = (one: LoginSession, other: LoginSession): boolean =>
  sameLogicalSession(one, other) && one.refreshToken === other.refreshToken;

// Workspaces

/** In order of precedence; the same workspace may come several times. */
export const allMemberships = (response: MembershipsRecord): readonly MembershipRecord[] => [
  ...(response.defaultMembership ? [response.defaultMembership] : []),
  ...response.recent,
  ...response.memberships,
];

/**
 * The role may be any line of up to 32 characters; it is not compared with a list of known roles.
 */
export function requireMembership(membership: MembershipRecord): void {
  parse(identifier, membership.workspaceId, WORKSPACE_INVALID);
  parse(line(32), membership.role, WORKSPACE_INVALID);
  parse(count, membership.version, WORKSPACE_INVALID);
}

export function requireWorkspaceMembership(
  response: MembershipsRecord,
  workspaceId: string,
): MembershipRecord {
  // The first match counts, so the order of `allMemberships` decides between several entries: the
  // default membership goes before a recent one.
  const membership = allMemberships(response).find((each) => each.workspaceId === workspaceId);
  if (!membership) fail("DESKTOP_WORKSPACE_SCOPE_DENIED");
  // Checked after the search, so a malformed entry for another workspace does not get in the way.
  requireMembership(membership);
  return membership;
}

/**
 * The length is measured after the conversion: a slug of 63 characters passes, one of 64 does not.
 */
export function workspaceSlug(text: string): string {
  const slug = toWorkspaceSlug(text);
  return slug !== "" && slug.length <= 63 ? slug : fail("DESKTOP_WORKSPACE_SLUG_INVALID");
}

/**
 * One letter followed by 1 to 9 letters or digits, so 2 to 10 characters in all: ` wi ` becomes
 * `WI`, while `W` and `1A` are refused.
 */
export function workspacePrefix(text: string): string {
  const prefix = text.trim().toUpperCase();
  return /^[A-Z][A-Z0-9]{1,9}$/.test(prefix) ? prefix : fail("DESKTOP_WORKSPACE_PREFIX_INVALID");
}

export function avatarReference(
  avatar: AvatarRecord,
  fallbackTenantId: string | undefined,
  code: string,
): AvatarReference {
  const { objectId } = avatar;
  // The avatar's own tenant goes before that of the record it belongs to. A null counts as
  // missing, and if both are missing the reference has the object id alone.
  const tenantId = typeof avatar.tenantId === "string" ? avatar.tenantId : fallbackTenantId;
  parse(identifier, objectId, code);
  if (tenantId === undefined) return { objectId };
  parse(identifier, tenantId, code);
  return { objectId, tenantId };
}

export function requireWorkspace(workspace: WorkspaceRecord): void {
  const { id, tenantId, name, slug, workItemPrefix, description, agentContext, avatar } = workspace;
  parse(identifier, id, WORKSPACE_INVALID);
  parse(identifier, tenantId, WORKSPACE_INVALID);
  parse(count, workspace.version, WORKSPACE_INVALID);
  // `workspacePrefix` calls `trim`, which on a number would end in a TypeError instead of the
  // error code.
  const text = (value: unknown) => (typeof value === "string" ? value : fail(WORKSPACE_INVALID));
  // Each field has to equal its own normal form, so nothing is corrected silently. `wi` normalises
  // to `WI`, differs and gets the response code; `W` throws the prefix code inside
  // `workspacePrefix` before any comparison.
  const isNormal =
    name === parse(line(100), name, WORKSPACE_INVALID) &&
    slug === workspaceSlug(text(slug)) &&
    workItemPrefix === workspacePrefix(text(workItemPrefix)) &&
    description === parse(multiline(2000), description, WORKSPACE_INVALID) &&
    agentContext === parse(multiline(8000), agentContext, WORKSPACE_INVALID);
  if (!isNormal) fail(WORKSPACE_INVALID);
  if (avatar) avatarReference(avatar, tenantId, WORKSPACE_INVALID);
}

/** A workspace's entry in the signed-in state, built from two validated records. */
export function workspaceSummary(
  membership: MembershipRecord,
  workspace: WorkspaceRecord,
): SignedInWorkspace {
  const { id, tenantId, name, slug, workItemPrefix, description, agentContext, avatar } = workspace;
  // Two versions go along: `version` is the workspace's, `membershipVersion` the membership's.
  // `isUnchanged` in the state read compares them one by one, so they must not be mixed up.
  return {
    id,
    tenantId,
    name,
    slug,
    workItemPrefix,
    description,
    agentContext,
    ...(avatar && { avatar: avatarReference(avatar, tenantId, WORKSPACE_INVALID) }),
    role: membership.role,
    version: workspace.version,
    membershipVersion: membership.version,
  };
}

// The profile

const PROFILE_INVALID = "DESKTOP_PROFILE_RESPONSE_INVALID";

/** The account's own settings. The fallback displayed for a missing name is never stored here. */
export function profileSummary(profile: ProfileRecord, actorId: string): DesktopAccountProfile {
  // The default stands in for a missing locale only; a null goes on to the check as it is.
  const { id, tenantId, locale = "zh-CN", avatarPreset, avatar } = profile;
  parse(identifier, id, PROFILE_INVALID);
  // A well-formed record can still belong to somebody else, which has a code of its own.
  if (id !== actorId) fail("DESKTOP_PROFILE_SCOPE_DENIED");
  if (tenantId !== undefined) parse(identifier, tenantId, PROFILE_INVALID);
  const displayName = parse(multiline(100), profile.displayName, PROFILE_INVALID);
  if (!isSupportedLocale(locale)) fail("DESKTOP_PROFILE_LOCALE_INVALID");
  // A missing or null appearance becomes `system`. `String` takes care of values that are no
  // strings, so that they reach the check below instead of failing at `toLowerCase`.
  const appearance = String(profile.appearance ?? "SYSTEM").toLowerCase();
  if (!isOneOf(appearance, appearances)) fail("DESKTOP_PROFILE_APPEARANCE_INVALID");
  // Null means no preset, and the field is then left out of the result.
  const hasPreset = avatarPreset !== undefined && avatarPreset !== null;
  if (hasPreset && !isAvatarPreset(avatarPreset)) fail(PROFILE_INVALID);
  return {
    id,
    ...(tenantId !== undefined && { tenantId }),
    displayName,
    locale,
    appearance,
    gender: normalizeProfileGender(profile.gender),
    ...(hasPreset && { avatarPreset }),
    ...(avatar && { avatar: avatarReference(avatar, tenantId, PROFILE_INVALID) }),
  };
}
