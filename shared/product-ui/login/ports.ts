/*
 * Declares what the login forms need from outside: one port for the password login with its
 * puzzle, recovery and remembered logins, and one for the e-mail code. The forms expect a failure
 * as a rejection, which failures.ts then puts into words.
 */
import type {
  LoginPolicy,
  PasswordCredentials,
  PasswordPuzzle,
  PuzzleAnswer,
  PuzzleVerification,
  RecoveryChallenge,
  RememberedLogin,
  RememberOptions,
} from "@corvane/client-sdk/passwordLogin/types.ts";

/** The ports that the login page requires. */

export interface EmailCodeChallenge {
  readonly challengeId: string;
  readonly email: string;
  readonly resendAt: string;
  /** Only where no real mail is sent. */
  readonly developmentCode?: string;
}

/** What the user has ticked in the password form so far. */
export type RememberChoice = Partial<Pick<RememberOptions, "account" | "password">>;

export interface PasswordLoginPort {
  readonly loadPolicy: () => Promise<LoginPolicy>;
  /**
   * The page's first load leaves the account out; the saved-password lookup passes the name that
   * the user has settled on.
   */
  readonly readRemembered: (policy: LoginPolicy, account?: string) => Promise<RememberedLogin>;
  readonly clearRemembered: (passwordOnly: boolean) => Promise<void>;
  readonly requestPuzzle: (account: string) => Promise<PasswordPuzzle>;
  readonly verifyPuzzle: (answer: PuzzleAnswer) => Promise<PuzzleVerification>;
  /**
   * A required password change is a normal result, not a rejection, so callers have to check for
   * it.
   */
  readonly login: (
    input: PasswordCredentials,
    remember: RememberOptions,
  ) => Promise<"CHANGE_REQUIRED" | undefined>;
  readonly requestRecovery: (account: string) => Promise<RecoveryChallenge>;
  /**
   * Called before completeRecovery, which takes the same challenge and proof once more.
   */
  readonly verifyRecovery: (challengeId: string, proof: string) => Promise<void>;
  readonly completeRecovery: (challengeId: string, proof: string, newPassword: string) => Promise<void>;
}

export interface EmailCodePort {
  readonly requestCode: (address: string, purpose?: "resend") => Promise<EmailCodeChallenge>;
  readonly verifyCode: (challenge: EmailCodeChallenge, code: string) => Promise<void>;
}
