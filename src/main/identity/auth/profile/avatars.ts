/*
 * Uploads a picture for a user's profile or for a workspace, both through one helper that adds the
 * session's access token. The two paths differ in how they find the tenant and in the prefix of
 * their error codes. Each settles the tenant before the upload starts, so a missing one fails
 * without sending the picture.
 */
import type { AvatarRecord, ProfileRecord } from "@corvane/client-sdk/controlPlane/operations/account.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type { WorkspaceRecord } from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { identifier } from "@corvane/client-sdk/validation/schemas.ts";
import type { DesktopAvatarUpload } from "../../../../shared/identity/types.ts";
import { uploadAvatar } from "../../../files/avatarUpload.ts";
import type { DesktopAuthCore } from "../core.ts";
import { profileSummary, requireWorkspace } from "../records.ts";

/** Avatars of both users and workspaces are stored in the account's own tenant. */
const storeAvatar = (
  { baseUrl, fetchImpl }: DesktopAuthCore,
  { accessToken: bearer }: LoginSession,
  place: { readonly tenantId: string; readonly workspaceId: string; readonly prefix: string },
  avatar: DesktopAvatarUpload,
): Promise<AvatarRecord> => uploadAvatar({ baseUrl, fetchImpl, bearer, ...place }, avatar);

export async function uploadProfileAvatar(
  core: DesktopAuthCore,
  session: LoginSession,
  profile: ProfileRecord,
  workspaceId: string | undefined,
  avatar: DesktopAvatarUpload,
): Promise<AvatarRecord> {
  // The place of an upload includes a workspace, so an account without one can't store a picture.
  if (workspaceId === undefined) throw new Error("DESKTOP_PROFILE_AVATAR_WORKSPACE_REQUIRED");
  // The record is fetched only to be checked; a failure here ends the call before the upload.
  requireWorkspace(await core.client.getWorkspaceV1(workspaceId, session.accessToken));
  const tenantId = parse(identifier, profile.tenantId, "DESKTOP_PROFILE_TENANT_REQUIRED");
  return storeAvatar(core, session, { tenantId, workspaceId, prefix: "DESKTOP_PROFILE_AVATAR" }, avatar);
}

export async function uploadWorkspaceAvatar(
  core: DesktopAuthCore,
  session: LoginSession,
  { id: workspaceId }: WorkspaceRecord,
  avatar: DesktopAvatarUpload,
): Promise<AvatarRecord> {
  // The tenant comes from a freshly read profile, not from the workspace record, of which only the
  // id is used.
  const profile = await core.client.getProfileV1(session.accessToken);
  const summary = profileSummary(profile, session.actorId);
  const tenantId = parse(identifier, summary.tenantId, "DESKTOP_WORKSPACE_AVATAR_TENANT_REQUIRED");
  return storeAvatar(core, session, { tenantId, workspaceId, prefix: "DESKTOP_WORKSPACE_AVATAR" }, avatar);
}
