/** Types shared by the control plane, the password-login client and the login screen. */

export type LoginMethod = "ACCOUNT_PASSWORD" | "EMAIL_CODE";

export interface LoginPolicy {
  readonly loginMethods: readonly LoginMethod[];
  /** Only false forbids it. */
  readonly rememberAccountEnabled?: boolean;
  /** Only false forbids it. */
  readonly rememberPasswordEnabled?: boolean;
  /** In characters, for new passwords. */
  readonly passwordMinimumLength: number;
}

/** An account that hasn't failed lately signs in without a puzzle. */
export interface NoPuzzle {
  readonly required: false;
}

export interface CodePuzzle {
  readonly required?: true;
  readonly challengeId: string;
  /** 4 to 6 letters or digits read from the image, case-insensitive. */
  readonly kind: "CODE";
  /** An SVG or PNG as a data URL. */
  readonly image: string;
  readonly expiresAt: string;
}

export type PasswordPuzzle = NoPuzzle | CodePuzzle;

interface PuzzleAnswerOf {
  readonly username: string;
  readonly challengeId: string;
}

export type PuzzleAnswer =
  | (PuzzleAnswerOf & { readonly code: string })
  | (PuzzleAnswerOf & { readonly offset: number });

export interface PuzzleVerification {
  /** Goes with the next login of the same account name, once. */
  readonly puzzleTicket: string;
  readonly expiresAt: string;
}

export interface PasswordCredentials {
  /** The account name or the e-mail address. */
  readonly username: string;
  readonly password: string;
  readonly newPassword?: string;
  readonly puzzleTicket?: string;
}

/** Which parts of a login may be remembered for the next one. */
export interface RememberOptions {
  readonly account: boolean;
  readonly password: boolean;
  /** Signs in with the remembered password; none is typed then. */
  readonly useSavedPassword?: boolean;
}

/** Empty where nothing may be remembered. */
export interface RememberedLogin {
  readonly username?: string;
  /** A password can be stored on this computer. */
  readonly passwordAvailable?: boolean;
  readonly hasPassword?: boolean;
}

/** Six digits go to the account's e-mail address. An unknown account gets the same kind of response. */
export interface RecoveryChallenge {
  readonly challengeId: string;
  /** Where the code went, as in "l***@example.com"; absent when that would reveal who has an account. */
  readonly maskedEmail?: string;
  readonly expiresAt: string;
  readonly resendAt: string;
  /** Only where no real mail is sent. */
  readonly developmentCode?: string;
  /** No mail is sent: whoever runs the control plane sees the code and passes it on. */
  readonly isPassedOn?: true;
}

export interface RecoveryProof {
  readonly challengeId: string;
  readonly proof: string;
}

export interface RecoveryVerification {
  readonly verified: boolean;
}

export interface RecoveryCompletion extends RecoveryProof {
  readonly newPassword: string;
}

/** Every code that an operation of the password login can fail with; the login screen has a sentence for each. */
export const passwordLoginFailureCodes = [
  /** No such account, or the password is wrong: the response doesn't reveal which. */
  "IDENTITY_PASSWORD_INVALID",
  /** Not a failure to the user: the host asks for a new password. */
  "IDENTITY_PASSWORD_CHANGE_REQUIRED",
  "IDENTITY_PASSWORD_TOO_SHORT",
  "IDENTITY_PASSWORD_TOO_LONG",
  /** Easy to guess, like the account name, or the same as before. */
  "IDENTITY_PASSWORD_POLICY_INVALID",
  "IDENTITY_PASSWORD_LOGIN_DISABLED",
  /** The login came without a ticket, but the account has failed lately. */
  "IDENTITY_PUZZLE_REQUIRED",
  "IDENTITY_PUZZLE_INVALID",
  /** The puzzle or its ticket is too old, or was used already. */
  "IDENTITY_PUZZLE_EXPIRED",
  /** A recovery code is wrong, too old, or was tried too often. */
  "IDENTITY_CODE_INVALID",
  "IDENTITY_CODE_EXPIRED",
  "IDENTITY_CODE_EXHAUSTED",
  "IDENTITY_DELIVERY_FAILED",
  "IDENTITY_RATE_LIMITED",
  /** Too many wrong passwords; the account opens again by itself. */
  "IDENTITY_ACCOUNT_LOCKED",
  /** The account was disabled or may not use this application. */
  "IDENTITY_LOGIN_ACCESS_DENIED",
  /** No response, or an unparsable one. */
  "IDENTITY_SERVICE_UNAVAILABLE",
  /** The configured address of the service can't be used. */
  "DESKTOP_CONTROL_PLANE_HTTPS_REQUIRED",
] as const;

export type PasswordLoginFailureCode = (typeof passwordLoginFailureCodes)[number];
