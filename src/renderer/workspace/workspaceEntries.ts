/*
 * Turns a signed-in workspace into a row of the selection list, with its role in the user's
 * language.
 */
import type { Translate } from "@corvane/localization";
import { roleLabel } from "@corvane/product-ui/workspace/roleLabel.ts";
import type { WorkspaceEntry } from "@corvane/product-ui/workspace/WorkspaceList.tsx";
import type { SignedInWorkspace } from "../../shared/identity/authState.ts";
import { desktopWorkspaceAvatarUrl } from "../app/avatarUrls.ts";

/**
 * Without an avatar no address is built, and the empty value is passed on.
 */
export const workspaceEntry = (
  { id, name, role, avatar }: SignedInWorkspace,
  translate: Translate,
): WorkspaceEntry => ({
  id,
  name,
  roleLabel: roleLabel(role, translate),
  avatarUrl: avatar && desktopWorkspaceAvatarUrl(id, avatar),
});
