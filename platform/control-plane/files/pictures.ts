import type { AvatarRecord } from "@corvane/client-sdk/controlPlane/operations/account.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";

/** How people and workspaces refer to their pictures; each is shown in a workspace, by a person, or both. */
export const pictureMigration = `
  CREATE VIEW shown_pictures AS
  SELECT avatar_id AS file_id, workspace_id, actor_id FROM memberships
  UNION ALL SELECT avatar_id, id, NULL FROM workspaces
  UNION ALL SELECT avatar_id, NULL, actor_id FROM profiles`;

/** A record whose row names its picture's file and the tenant that keeps it. */
export function withAvatar<Value>(row: Readonly<Record<string, unknown>> | undefined): Value {
  const { objectId, pictureTenantId: tenantId, ...record } = row ?? {};
  return { ...record, avatar: objectId === null ? null : { objectId, tenantId } } as Value;
}

/** A user cannot reference, and thereby view, a picture that somebody else uploaded. */
export function requireOwnPicture(
  { sql }: ControlPlane,
  actorId: string,
  { objectId }: AvatarRecord,
): string {
  const isOwn = sql.get`SELECT 1 FROM files
    WHERE id = ${objectId} AND uploaded_by = ${actorId} AND committed = 1 AND owner_type = 'AVATAR'`;
  if (!isOwn) throw new ApiError(404, "FILE_NOT_FOUND");
  return objectId;
}

/** Throws unless the member uploaded the picture in this workspace. */
export function requireWorkspacePicture(
  plane: ControlPlane,
  { actorId, tenantId, workspaceId }: WorkspaceScope & { readonly actorId: string },
  objectId: string,
): void {
  requireOwnPicture(plane, actorId, { objectId, tenantId });
  if (!plane.sql.get`SELECT 1 FROM files WHERE id = ${objectId} AND workspace_id = ${workspaceId}`)
    throw new ApiError(404, "FILE_NOT_FOUND");
}

export interface Picture {
  readonly avatarPreset: string | null;
  readonly avatarId: string | null;
}

interface PictureChange {
  readonly avatarPreset?: string | undefined;
  readonly avatar?: AvatarRecord | null | undefined;
}

/** There is one at a time: choosing the one kind drops the other. An empty preset leaves an upload alone. */
export function changedPicture(
  plane: ControlPlane,
  actorId: string,
  current: Picture,
  { avatarPreset, avatar }: PictureChange,
): Picture {
  if (avatar) return { avatarPreset: null, avatarId: requireOwnPicture(plane, actorId, avatar) };
  if (avatarPreset === "") return { ...current, avatarPreset: null };
  return avatarPreset === undefined ? current : { avatarPreset, avatarId: null };
}

export const isShown = ({ sql }: ControlPlane, fileId: string): boolean =>
  sql.get`SELECT 1 FROM shown_pictures WHERE file_id = ${fileId}` !== undefined;

export const isShownIn = ({ sql }: ControlPlane, workspaceId: string, fileId: string): boolean =>
  sql.get`SELECT 1 FROM shown_pictures WHERE file_id = ${fileId} AND workspace_id = ${workspaceId}` !==
  undefined;

/** Deletes the pictures that outlived their workspace and are no longer shown anywhere. */
export function dropUnshownOrphans({ sql }: ControlPlane): void {
  sql.run`DELETE FROM files WHERE workspace_id IS NULL
    AND NOT EXISTS (SELECT 1 FROM shown_pictures WHERE file_id = files.id)`;
}

/** Deletes all files of a workspace, except pictures that are shown elsewhere too. */
export function dropWorkspaceFiles({ sql }: ControlPlane, workspaceId: string): void {
  sql.run`DELETE FROM files WHERE workspace_id = ${workspaceId} AND NOT EXISTS (
    SELECT 1 FROM shown_pictures AS shown
    WHERE shown.file_id = files.id AND shown.workspace_id IS NOT ${workspaceId})`;
}

/** Deletes a person's profile pictures. */
export function dropPortraits({ sql }: ControlPlane, actorId: string): void {
  sql.run`DELETE FROM files WHERE id IN (SELECT file_id FROM shown_pictures WHERE actor_id = ${actorId})`;
}
