/*
 * Turns what the ZSXQ tool prints or keeps in its profile folder into checked values. The status
 * check answers with a plain boolean, while a missing account or an unfit pending authorization
 * ends in AUTH_REQUIRED. A sign-in leads from the pending authorization, with its link, code and
 * time limit, to an account id, against which the tool's stored account list is later compared.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { isZsxqAuthorizationUrl, ZSXQ_OAUTH_URL } from "@corvane/client-sdk/connectors/authorizationUrls.ts";
import { isCount, isString, parseJson, textOf, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { AUTH_REQUIRED, fail } from "../codes.ts";
import type { ConnectionFiles, ManagedConnectionState } from "../state.ts";

const EXPIRY_GRACE_MS = 30_000;
/** A longer timer would fire at once. */
const MAX_TIMEOUT_MS = 2 ** 31 - 1;

export const zsxqEnvironment = (profile: string) => ({
  ZSXQ_CLI_CONFIG_DIR: profile,
  ZSXQ_CLI_NO_UPDATE_NOTIFIER: "1",
});

export const zsxqProfileFiles = ({ profile }: ConnectionFiles) => ({
  accounts: path.join(profile, "config.json"),
  pendingAuthorization: path.join(profile, "device_auth_pending.json"),
});

export const isAccountId = textOf(/^\d+$/);

export function isZsxqAuthorized(output: string): boolean {
  const status = parseJson(output);
  return valueAt(status, "ok") === true && valueAt(status, "data", "loggedIn") === true;
}

export function zsxqAccountId(output: string): string {
  const id = valueAt(JSON.parse(output), "user", "user_id");
  return isAccountId(id) ? id : fail(AUTH_REQUIRED);
}

export function parseZsxqAuthorization(text: string) {
  const pending: unknown = JSON.parse(text);
  const authorizationUrl = valueAt(pending, "verification_uri_complete");
  const expiresAt = valueAt(pending, "expires_at");
  // The stored expiry is in seconds. A missing or malformed one counts as no time left, so the
  // check below refuses it like an expired one.
  const remainingMs = isCount(expiresAt) ? expiresAt * 1000 - Date.now() : 0;
  if (valueAt(pending, "base_url") !== ZSXQ_OAUTH_URL || remainingMs <= 0) fail(AUTH_REQUIRED);
  if (!isString(authorizationUrl) || !isZsxqAuthorizationUrl(authorizationUrl)) fail(AUTH_REQUIRED);
  // The code inside the link must equal the separately stored one, so the code that is returned
  // belongs to the page that is opened.
  const userCode = new URL(authorizationUrl).searchParams.get("code");
  if (!userCode || valueAt(pending, "user_code") !== userCode) fail(AUTH_REQUIRED);
  // With 120 seconds left, the result is 150,000 ms.
  return { authorizationUrl, userCode, timeoutMs: Math.min(remainingMs + EXPIRY_GRACE_MS, MAX_TIMEOUT_MS) };
}

/** The tool acts for the first of its accounts, which must be the one that was authorised. */
export async function requireBoundAccount(files: ConnectionFiles, state: ManagedConnectionState) {
  const accounts: unknown = JSON.parse(await readFile(zsxqProfileFiles(files).accounts, "utf8"));
  // A state without an account id is refused first; otherwise a missing id on both sides would
  // compare as equal.
  if (!state.externalAccountId || valueAt(accounts, "users", 0, "userId") !== state.externalAccountId)
    fail(AUTH_REQUIRED);
}
