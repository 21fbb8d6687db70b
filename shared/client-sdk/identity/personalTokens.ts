import { isTextList } from "../validation/values.ts";

/** What programs may do with a token that an account has issued to them. */
export const PERSONAL_TOKEN_SCOPES = [
  "REPOSITORY_READ",
  "REPOSITORY_WRITE",
  "AUTOMATION_EXECUTE",
  "LOCAL_EXECUTION",
] as const;

export type PersonalTokenScope = (typeof PERSONAL_TOKEN_SCOPES)[number];

/** Whether these are scopes, at least one and none twice. */
export function isPersonalTokenScopes(given: unknown): given is readonly PersonalTokenScope[] {
  if (!isTextList(given)) return false;
  const known = PERSONAL_TOKEN_SCOPES.filter((scope) => given.includes(scope));
  return known.length > 0 && known.length === given.length;
}
