import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { MessageKey, Translate } from "@corvane/localization";

const PUZZLE_FAILURE =
  /^(?:Error: )?Error invoking remote method 'identity:password-puzzle(?:-verify)?': Error: (IDENTITY_[A-Z_]+)$/;

/** Gives a puzzle's failure as its bare code, which the login page recognises. */
export async function resolvePuzzleRequest<Result>(request: Promise<Result>): Promise<Result> {
  try {
    return await request;
  } catch (failure) {
    const [, code] = PUZZLE_FAILURE.exec(failure instanceof Error ? failure.message : "") ?? [];
    throw code === undefined ? failure : new Error(code, { cause: failure });
  }
}

/** In this order: a code with its reason stands before the same code alone. */
const sentences: readonly (readonly [code: string, key: MessageKey])[] = [
  ["DESKTOP_AUTH_EMAIL_DISABLED", "login.account.disabled"],
  ["DESKTOP_AUTH_ACCESS_DENIED", "login.error.accessDenied"],
  ["DESKTOP_AUTH_EMAIL_INVALID", "login.error.emailInvalid"],
  ["DESKTOP_AUTH_PROOF_INVALID", "login.error.codeFormat"],
  ["DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeMismatch", "login.error.emailCodeMismatch"],
  ["DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeExhausted", "login.error.emailCodeExhausted"],
  ["DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeExpired", "login.error.emailCodeExpired"],
  ["DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeInvalid", "login.error.emailCodeInvalid"],
  ["DESKTOP_AUTH_CODE_INVALID", "login.error.codeInvalid"],
  ["DESKTOP_AUTH_RATE_LIMITED", "login.error.rateLimited"],
  ["DESKTOP_AUTH_DELIVERY_FAILED", "login.error.delivery"],
  ["DESKTOP_AUTH_SERVICE_UNAVAILABLE:CONTROL_PLANE_OUTDATED", "api.problem.CONTROL_PLANE_OUTDATED"],
  ["DESKTOP_AUTH_SERVICE_UNAVAILABLE", "login.error.connection"],
  ["DESKTOP_AUTH_SESSION_INVALID", "login.error.session"],
];

/** The user-facing message for a failed sign-in. The code may appear anywhere in the error message. */
export function authError(failure: unknown, translate: Translate): string {
  const text = failureText(failure);
  const [, key = "login.error.unknown"] = sentences.find(([code]) => text.includes(code)) ?? [];
  return translate(key);
}
