/*
 * Offers the password login operations of the control plane with errors that a login screen can
 * act on. Each call passes through mapErrors, which replaces failures of the transport and passes
 * on the others; the policy is also checked for its shape before it is returned.
 */
import { createOperationClient } from "../controlPlane/client.ts";
import { ControlPlaneFailure } from "../controlPlane/failure.ts";
import { passwordLoginOperations } from "../controlPlane/operations/passwordLogin.ts";
import { failureText } from "../errors/failures.ts";
import { isRecord } from "../validation/values.ts";
import type { LoginPolicy, PasswordCredentials, PuzzleAnswer, RecoveryCompletion } from "./types.ts";

/**
 * The cause must stay attached: isNetworkConnectionFailure still has to recognize a lost
 * connection in the wrapped failure.
 */
const unavailable = (cause: unknown) => new ControlPlaneFailure("IDENTITY_SERVICE_UNAVAILABLE", { cause });

/** Rejections keep their code; any other error is reported as the service being unavailable. */
async function mapErrors<Result>(request: Promise<Result>): Promise<Result> {
  try {
    // The await is needed, because a promise returned directly would reject outside this try
    // block.
    return await request;
  } catch (failure) {
    // "IDENTITY_RATE_LIMITED" lacks the prefix, so the same error object is thrown again.
    throw failureText(failure).startsWith("CONTROL_PLANE_") ? unavailable(failure) : failure;
  }
}

/**
 * A response such as {} can be valid JSON and yet no policy. This runs after mapErrors has
 * finished, so it has to wrap its own failure.
 */
function readPolicy(policy: LoginPolicy): LoginPolicy {
  if (isRecord(policy) && Array.isArray(policy.loginMethods)) return policy;
  throw unavailable(new ControlPlaneFailure("CONTROL_PLANE_RESPONSE_INVALID"));
}

/** The context identifies one run of the application; a solved puzzle is valid only within it. */
export function createProductPasswordLoginClient(rootUrl: string, fetchImpl: typeof fetch, version?: string) {
  const client = createOperationClient(passwordLoginOperations, {
    baseUrl: rootUrl,
    surface: "desktop",
    fetch: fetchImpl,
    ...(version !== undefined && { clientVersion: version }),
  });
  return {
    policy: async () => readPolicy(await mapErrors(client.policy())),
    puzzle: (username: string, context: string) => mapErrors(client.puzzle({ username }, context)),
    verifyPuzzle: (answer: PuzzleAnswer, context: string) => mapErrors(client.verifyPuzzle(answer, context)),
    login: (credentials: PasswordCredentials, context: string) =>
      mapErrors(client.login(credentials, context)),
    requestRecovery: (account: string, clientFingerprint: string) =>
      mapErrors(client.requestRecovery({ account, clientFingerprint })),
    verifyRecovery: (challengeId: string, proof: string) =>
      mapErrors(client.verifyRecovery({ challengeId, proof })),
    completeRecovery: (completion: RecoveryCompletion) => mapErrors(client.completeRecovery(completion)),
  };
}
