import * as z from "zod/mini";
import { boundedString, line } from "../../validation/schemas.ts";
import type {
  LoginPolicy,
  PasswordPuzzle,
  PuzzleVerification,
  RecoveryChallenge,
  RecoveryVerification,
} from "../../passwordLogin/types.ts";
import { body, operation } from "../operation.ts";
import { challengeProof, type LoginSession } from "./login.ts";

const username = z.lazy(() => boundedString(254));
const password = z.lazy(() => boundedString(1000));
const puzzleRequest = z.lazy(() => z.object({ username }));
const puzzleAnswer = z.lazy(() => z.object({ username, challengeId: line(200), code: z.optional(line(10)) }));
const credentials = z.lazy(() =>
  z.object({ username, password, newPassword: z.optional(password), puzzleTicket: z.optional(line(200)) }),
);
const recoveryRequest = z.lazy(() => z.object({ account: username, clientFingerprint: line(200) }));
const recoveryCompletion = z.lazy(() =>
  z.object({ challengeId: line(200), proof: line(20), newPassword: password }),
);

/**
 * Signing in by password. The context is one run of an application: a puzzle, its answer and the login
 * that spends the ticket belong together only within the same one.
 */
export const passwordLoginOperations = {
  policy: operation("GET /v1/password-login/policy").returns<LoginPolicy>().public(),
  puzzle: operation("POST /v1/password-login/contexts/{context}/puzzles", body(puzzleRequest), "context")
    .returns<PasswordPuzzle>()
    .public(),
  verifyPuzzle: operation(
    "POST /v1/password-login/contexts/{context}/puzzles:verify",
    body(puzzleAnswer),
    "context",
  )
    .returns<PuzzleVerification>()
    .public(),
  login: operation("POST /v1/password-login/contexts/{context}/sessions", body(credentials), "context")
    .returns<LoginSession>()
    .public(),

  requestRecovery: operation("POST /v1/password-login/recoveries", body(recoveryRequest))
    .returns<RecoveryChallenge>()
    .public(),
  verifyRecovery: operation("POST /v1/password-login/recoveries:verify", body(challengeProof))
    .returns<RecoveryVerification>()
    .public(),
  completeRecovery: operation(
    "POST /v1/password-login/recoveries:complete",
    body(recoveryCompletion),
  ).public(),
};
