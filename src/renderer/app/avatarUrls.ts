/*
 * Builds the addresses of uploaded pictures; a reference without a tenant is addressed as plain
 * content, one with a tenant under a place of its own kind.
 */
import type { AvatarReference } from "../../shared/identity/authState.ts";

/**
 * Each part is encoded, so an id such as "a/b" becomes "a%2Fb" and remains one segment.
 */
const address = (place: string, ...parts: readonly string[]) =>
  `cvn-file://${place}/${parts.map(encodeURIComponent).join("/")}?inline=1`;

/** Where the page finds a picture that an account has uploaded for itself. */
export const desktopProfileAvatarUrl = (
  workspaceId: string,
  { objectId, tenantId }: AvatarReference,
): string =>
  tenantId === undefined
    ? address("content", workspaceId, objectId)
    : address("profile-avatar", workspaceId, tenantId, objectId);

export const desktopWorkspaceAvatarUrl = (
  workspaceId: string,
  { objectId, tenantId }: AvatarReference,
): string =>
  tenantId === undefined
    ? address("content", workspaceId, objectId)
    : address("workspace-avatar", workspaceId, tenantId, objectId);
