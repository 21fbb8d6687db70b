import { boundedString, invalidSession } from "./storedValues.ts";

/** The keys and tokens of well-known services, by how they begin; not `task-management` or `asia-pacific-report`. */
const CREDENTIAL = /(?<![a-z])(?:[sp]k|ghp|github_pat|xox[baprs]|aiza|akia|asia(?=[-_]\w*\d))[-_][\w-]{12}/i;

const MAXIMUM_LENGTH = 2048;

const secretParameters = new Set([
  "access_token",
  "api_key",
  "apikey",
  "auth_token",
  "authorization",
  "awsaccesskeyid",
  "client_secret",
  "credential",
  "credentials",
  "jwt",
  "password",
  "passwd",
  "refresh_token",
  "secret",
  "session_id",
  "signature",
  "token",
  "x_amz_security_token",
  "x_amz_signature",
  "x-amz-security-token",
  "x-amz-signature",
]);

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** An address that people may open again, as the URL Standard writes it; one that carries a secret is refused. */
export function safeHttpUrl(value: unknown): string {
  const text = boundedString(value, MAXIMUM_LENGTH);
  if (CREDENTIAL.test(text) || CREDENTIAL.test(decoded(text))) return invalidSession();
  const url = URL.parse(text);
  if (!url || !["http:", "https:", "file:"].includes(url.protocol)) return invalidSession();
  if (url.username !== "" || url.password !== "") return invalidSession();
  for (const [name, value] of url.searchParams) {
    if (value !== "" && secretParameters.has(name.toLowerCase())) return invalidSession();
  }
  // It is read by this bound again, and what stands in other scripts is longer now.
  return boundedString(url.href, MAXIMUM_LENGTH);
}
