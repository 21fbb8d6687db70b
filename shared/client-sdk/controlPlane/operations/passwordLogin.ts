import type {
  LoginPolicy,
  PasswordCredentials,
  PasswordPuzzle,
  PuzzleAnswer,
  PuzzleVerification,
  RecoveryChallenge,
  RecoveryCompletion,
  RecoveryProof,
  RecoveryVerification,
} from "../../passwordLogin/types.ts";
import { body, operation } from "../operation.ts";
import type { LoginSession } from "./login.ts";

/**
 * Signing in by password. The context is one run of an application: a puzzle, its answer and the login
 * that spends the ticket belong together only within the same one.
 */
export const passwordLoginOperations = {
  policy: operation("GET /v1/password-login/policy").returns<LoginPolicy>().open(),
  puzzle: operation(
    "POST /v1/password-login/contexts/{context}/puzzles",
    body<{ username: string }>(),
    "context",
  )
    .returns<PasswordPuzzle>()
    .open(),
  verifyPuzzle: operation(
    "POST /v1/password-login/contexts/{context}/puzzles:verify",
    body<PuzzleAnswer>(),
    "context",
  )
    .returns<PuzzleVerification>()
    .open(),
  login: operation(
    "POST /v1/password-login/contexts/{context}/sessions",
    body<PasswordCredentials>(),
    "context",
  )
    .returns<LoginSession>()
    .open(),

  requestRecovery: operation(
    "POST /v1/password-login/recoveries",
    body<{ account: string; clientFingerprint: string }>(),
  )
    .returns<RecoveryChallenge>()
    .open(),
  verifyRecovery: operation("POST /v1/password-login/recoveries:verify", body<RecoveryProof>())
    .returns<RecoveryVerification>()
    .open(),
  completeRecovery: operation(
    "POST /v1/password-login/recoveries:complete",
    body<RecoveryCompletion>(),
  ).open(),
};
