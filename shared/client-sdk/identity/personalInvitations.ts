import { isFilledText, isIdentifier, isRecord } from "../validation/values.ts";

/** An invitation into a workspace that is addressed to the signed-in account. */
export interface ProductPersonalInvitation {
  readonly id: string;
  readonly workspaceId: string;
  readonly workspaceName: string;
  readonly role: string;
  readonly inviterName?: string;
  readonly expiresAt: string;
}

/** The most that are accepted with one request. */
export const PERSONAL_INVITATIONS_AT_ONCE = 16;

function parseInvitation(value: unknown): ProductPersonalInvitation | undefined {
  if (!isRecord(value)) return undefined;
  const { id, workspaceId, workspaceName, role, inviterName, expiresAt } = value;
  if (!isIdentifier(id) || !isIdentifier(workspaceId)) return undefined;
  if (!isFilledText(workspaceName) || !isFilledText(role)) return undefined;
  if (!isFilledText(expiresAt) || Number.isNaN(Date.parse(expiresAt))) return undefined;
  const invitation = { id, workspaceId, workspaceName, role, expiresAt };
  return isFilledText(inviterName) ? { ...invitation, inviterName } : invitation;
}

/** The invitations of a list; whatever is none of them is left out. */
export const parseProductPersonalInvitations = (value: unknown): ProductPersonalInvitation[] =>
  Array.isArray(value) ? value.flatMap((item) => parseInvitation(item) ?? []) : [];

/** The ids without blanks around them, each once and in their first order; whatever is no id is left out. */
export const normalizeProductPersonalInvitationIds = (ids: readonly string[]): string[] => [
  ...new Set(ids.map((id) => id.trim()).filter(isIdentifier)),
];
