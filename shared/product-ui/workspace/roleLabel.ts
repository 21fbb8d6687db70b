/*
 * Turns a role into its translated label, whatever its letter case: `owner` and `OWNER` read the
 * same.
 */
import type { MessageKey, Translate } from "@corvane/localization";

const roles = new Map<string, MessageKey>([
  ["OWNER", "invitations.role.owner"],
  ["ADMIN", "invitations.role.admin"],
  ["MEMBER", "invitations.role.member"],
  ["VIEWER", "invitations.role.viewer"],
]);

/**
 * A role without an entry comes back exactly as given.
 */
export function roleLabel(role: string, translate: Translate): string {
  const key = roles.get(role.toUpperCase());
  return key ? translate(key) : role;
}
