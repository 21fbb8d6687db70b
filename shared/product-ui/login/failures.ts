/*
 * Turns whatever a login step threw into a text to show and, where there is one, the field to show
 * it at. A code that the sentence table knows gets its translated sentence; for the rest the
 * caller's resolveError supplies the text, and a second table may supply the field. Codes that the
 * forms throw themselves take the same path as the service's.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { PasswordLoginFailureCode } from "@corvane/client-sdk/passwordLogin/types.ts";
import type { MessageKey, Translate } from "@corvane/localization";

/** Which of a step's fields the user can mend the failure in. */
export type LoginField = "account" | "password" | "code";

/**
 * A missing field means that the failure belongs to no single input, as with a locked account.
 */
export interface LoginFailure {
  readonly text: string;
  readonly field?: LoginField;
}

/** Found before anything is sent. */
type InputFailureCode =
  | "ACCOUNT_MISSING"
  | "PASSWORD_MISSING"
  | "SAVED_PASSWORD_INVALID"
  | "PUZZLE_INCOMPLETE";

/**
 * The message key, then the field, left out where no input can mend the failure.
 */
type Sentence = readonly [MessageKey, LoginField?];

/**
 * The Record type demands an entry for every code in both unions, so a code added to either
 * doesn't compile until it has a sentence here.
 */
const sentences: Readonly<Record<PasswordLoginFailureCode | InputFailureCode, Sentence>> = {
  ACCOUNT_MISSING: ["login.error.accountMissing", "account"],
  PASSWORD_MISSING: ["login.error.passwordMissing", "password"],
  SAVED_PASSWORD_INVALID: ["login.error.savedPasswordInvalid", "password"],
  PUZZLE_INCOMPLETE: ["login.error.puzzleRequired", "code"],
  IDENTITY_PASSWORD_INVALID: ["login.error.passwordInvalid", "password"],
  IDENTITY_PASSWORD_CHANGE_REQUIRED: ["login.change.intro"],
  IDENTITY_PASSWORD_TOO_SHORT: ["login.error.passwordTooShort", "password"],
  IDENTITY_PASSWORD_TOO_LONG: ["login.error.passwordTooLong", "password"],
  IDENTITY_PASSWORD_POLICY_INVALID: ["login.error.passwordPolicy", "password"],
  IDENTITY_PASSWORD_LOGIN_DISABLED: ["login.error.passwordDisabled"],
  IDENTITY_PUZZLE_REQUIRED: ["login.error.puzzleRequired"],
  IDENTITY_PUZZLE_INVALID: ["login.error.puzzleInvalid", "code"],
  IDENTITY_PUZZLE_EXPIRED: ["login.error.puzzleExpired", "code"],
  IDENTITY_CODE_INVALID: ["login.error.emailCodeMismatch", "code"],
  IDENTITY_CODE_EXPIRED: ["login.error.emailCodeExpired", "code"],
  IDENTITY_CODE_EXHAUSTED: ["login.error.emailCodeExhausted", "code"],
  IDENTITY_DELIVERY_FAILED: ["login.error.delivery"],
  IDENTITY_RATE_LIMITED: ["login.error.rateLimited"],
  IDENTITY_ACCOUNT_LOCKED: ["login.error.accountLocked"],
  IDENTITY_LOGIN_ACCESS_DENIED: ["login.error.accessDenied"],
  IDENTITY_SERVICE_UNAVAILABLE: ["login.error.connection"],
  DESKTOP_CONTROL_PLANE_HTTPS_REQUIRED: ["login.error.serviceAddress"],
};

/** The e-mail login's failures have their sentences from whoever shows the page. */
const emailFields: Readonly<Record<string, LoginField>> = {
  DESKTOP_AUTH_EMAIL_INVALID: "account",
  DESKTOP_AUTH_PROOF_INVALID: "code",
  DESKTOP_AUTH_CODE_INVALID: "code",
};

/**
 * For example, IDENTITY_CODE_EXPIRED gives its own sentence and the field "code", while
 * DESKTOP_AUTH_EMAIL_INVALID gives the text from resolveError and the field "account".
 */
export function describeLoginFailure(
  failure: unknown,
  translate: Translate,
  resolveError: (failure: unknown) => string,
): LoginFailure {
  const code = failureCode(failure) ?? "";
  // The code can be any string, and a plain lookup would also find inherited members such as
  // "toString".
  const sentence = Object.hasOwn(sentences, code) ? sentences[code as keyof typeof sentences] : undefined;
  const field = sentence ? sentence[1] : emailFields[code];
  // The field is left out altogether when there is none, so the result has no key that holds
  // undefined.
  return {
    text: sentence ? translate(sentence[0]) : resolveError(failure),
    ...(field === undefined ? {} : { field }),
  };
}
