/*
 * Turns whatever an operation threw into one stable code. Cancellation is decided first, then a
 * code that the error carries as its message, then a syntax error, and last comes a search through
 * causes and bundled errors for known system, TLS and network codes. If nothing matches, a general
 * installation failure is given.
 */
import { failureField } from "@corvane/client-sdk/errors/failures.ts";

/**
 * Anchored at both ends, so a message that merely contains such a code doesn't count.
 */
const CODE = /^DESENSITIZATION_[A-Z_]+$/;
const CANCELLED = "DESENSITIZATION_PROCESS_CANCELLED";
/**
 * Bounds the walk, so that causes which refer back to each other still come to an end.
 */
const MAX_VISITED = 16;
const MAX_BUNDLED = 8;

const codes: Readonly<Record<string, readonly string[]>> = {
  DESENSITIZATION_DOWNLOAD_TIMEOUT: [
    "ETIMEDOUT",
    "UND_ERR_CONNECT_TIMEOUT",
    "UND_ERR_HEADERS_TIMEOUT",
    "UND_ERR_BODY_TIMEOUT",
  ],
  DESENSITIZATION_DOWNLOAD_TLS_FAILED: [
    "CERT_HAS_EXPIRED",
    "CERT_NOT_YET_VALID",
    "DEPTH_ZERO_SELF_SIGNED_CERT",
    "SELF_SIGNED_CERT_IN_CHAIN",
    "UNABLE_TO_VERIFY_LEAF_SIGNATURE",
    "UNABLE_TO_GET_ISSUER_CERT_LOCALLY",
    "ERR_TLS_CERT_ALTNAME_INVALID",
  ],
  DESENSITIZATION_DOWNLOAD_CONNECTION_FAILED: [
    "ECONNREFUSED",
    "ECONNRESET",
    "ENETUNREACH",
    "EHOSTUNREACH",
    "ENOTFOUND",
    "EAI_AGAIN",
    "UND_ERR_SOCKET",
  ],
  DESENSITIZATION_DISK_SPACE_REQUIRED: ["ENOSPC"],
  DESENSITIZATION_PATH_TOO_LONG: ["ENAMETOOLONG"],
  DESENSITIZATION_PATH_UNAVAILABLE: ["EACCES", "EPERM", "ENOTDIR", "ELOOP"],
};

/** The stable code that a failure has for its message. */
export function ownErrorCode(error: unknown): string | undefined {
  const message = failureField(error, "message");
  return typeof message === "string" && CODE.test(message) ? message : undefined;
}

/**
 * Goes breadth first, so an error's own code wins over those of its causes. A plain error whose
 * cause has ECONNRESET gives DESENSITIZATION_DOWNLOAD_CONNECTION_FAILED on the second pass.
 */
function classify(error: unknown): string | undefined {
  const queue = [error];
  // The queue grows while it is walked.
  for (let index = 0; index < Math.min(queue.length, MAX_VISITED); index++) {
    const each = queue[index];
    if (failureField(each, "name") === "TimeoutError") return "DESENSITIZATION_DOWNLOAD_TIMEOUT";
    const code = failureField(each, "code");
    const match = Object.entries(codes).find(([, names]) => names.includes(String(code)));
    if (match) return match[0];
    const [cause, errors] = [failureField(each, "cause"), failureField(each, "errors")];
    if (cause !== undefined) queue.push(cause);
    if (Array.isArray(errors)) queue.push(...errors.slice(0, MAX_BUNDLED));
  }
  return undefined;
}

/**
 * An aborted signal alone isn't enough: an ENOSPC that arrives after the abort is still reported
 * as a lack of disk space.
 */
const isCancellation = (error: unknown, signal: AbortSignal) =>
  signal.aborted &&
  (error === signal.reason ||
    failureField(error, "name") === "AbortError" ||
    failureField(error, "message") === CANCELLED);

/** What people are told about a failed operation. */
export function installationErrorCode(error: unknown, signal: AbortSignal): string {
  if (isCancellation(error, signal)) return CANCELLED;
  const own = ownErrorCode(error);
  if (own) return own;
  if (error instanceof SyntaxError) return "DESENSITIZATION_MANIFEST_INVALID";
  return classify(error) ?? "DESENSITIZATION_INSTALL_FAILED";
}
