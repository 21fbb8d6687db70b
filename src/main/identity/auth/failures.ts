import { emailLoginCodeErrorKey } from "@corvane/client-sdk/identity/emailLoginCode.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";

/** The code of any failure, the control plane's included; empty when it has none. */
export function authFailureCode(failure: unknown): string {
  const code = failureField(failure, "code");
  if (typeof code === "string") return code;
  return failure instanceof Error ? failure.message : "";
}

/** Exactly these speak of the access token alone, which a new one mends. */
export const refusesToken = (failure: unknown): boolean =>
  ["IDENTITY_TOKEN_INVALID", "AUTHENTICATION_REQUIRED"].includes(authFailureCode(failure));

export const TERMINAL_CODES: readonly string[] = [
  "AUTHENTICATION_REQUIRED",
  "IDENTITY_TOKEN_INVALID",
  "IDENTITY_SESSION_NOT_FOUND",
  "DESKTOP_AUTH_EXPIRED",
  "DESKTOP_AUTH_SESSION_INVALID",
];

/** Whether the failure shows that the login is over. All others, such as a lost network, leave it in place. */
export function isTerminalAuthFailure(failure: unknown): boolean {
  const code = authFailureCode(failure);
  return TERMINAL_CODES.some((terminal) => code.includes(terminal));
}

const PAGE_CODES: ReadonlyMap<string, string> = new Map([
  ["IDENTITY_EMAIL_LOGIN_DISABLED", "DESKTOP_AUTH_EMAIL_DISABLED"],
  ["IDENTITY_LOGIN_ACCESS_DENIED", "DESKTOP_AUTH_ACCESS_DENIED"],
  ["IDENTITY_CODE_INVALID", "DESKTOP_AUTH_CODE_INVALID"],
  ["IDENTITY_RATE_LIMITED", "DESKTOP_AUTH_RATE_LIMITED"],
  ["IDENTITY_DELIVERY_FAILED", "DESKTOP_AUTH_DELIVERY_FAILED"],
]);

function pageCode(code: string, failure: unknown): string {
  const key = emailLoginCodeErrorKey(code, failureField(failure, "details"));
  if (key !== undefined) return `DESKTOP_AUTH_CODE_INVALID:${key}`;
  const unavailable = `DESKTOP_AUTH_SERVICE_UNAVAILABLE${code && `:${code}`}`;
  return PAGE_CODES.get(code) ?? unavailable;
}

/** The error as exposed to pages; its cause is kept for diagnostics. */
export function desktopAuthFailure(failure: unknown): Error {
  const code = authFailureCode(failure);
  if (!code.startsWith("DESKTOP_AUTH_")) return new Error(pageCode(code, failure), { cause: failure });
  return failure instanceof Error ? failure : new Error(code);
}
