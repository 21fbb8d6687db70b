import type { MessageKey, Translate } from "@corvane/localization";
import type { WorkspaceEntry } from "@corvane/product-ui/workspace/WorkspaceList.tsx";
import type { SignedInWorkspace } from "../../shared/authState.ts";
import { desktopWorkspaceAvatarUrl } from "../app/avatarUrls.ts";

const roles: Readonly<Record<string, MessageKey>> = {
  OWNER: "invitations.role.owner",
  ADMIN: "invitations.role.admin",
  MEMBER: "invitations.role.member",
  VIEWER: "invitations.role.viewer",
};

function roleLabel(role: string, translate: Translate): string {
  const key = roles[role.toUpperCase()];
  return key ? translate(key) : role;
}

export const workspaceEntry = (
  { id, name, role, avatar }: SignedInWorkspace,
  translate: Translate,
): WorkspaceEntry => ({
  id,
  name,
  roleLabel: roleLabel(role, translate),
  avatarUrl: avatar && desktopWorkspaceAvatarUrl(id, avatar),
});
