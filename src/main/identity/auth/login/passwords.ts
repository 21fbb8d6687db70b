/*
 * Signs in with a password, typed or remembered, and carries the puzzle and recovery steps around
 * it. A login first takes a snapshot of the login memory, then sends the credentials, validates
 * and stores the session, and remembers the credentials last. The puzzle calls and the login share
 * one context value, so all of them must come from the same `passwordOperations` object.
 */
import { randomUUID } from "node:crypto";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { createProductPasswordLoginClient } from "@corvane/client-sdk/passwordLogin/client.ts";
import type {
  PasswordCredentials,
  PuzzleAnswer,
  RecoveryCompletion,
  RememberOptions,
} from "@corvane/client-sdk/passwordLogin/types.ts";
import type { DesktopPasswordLoginResult } from "../../../../shared/identity/types.ts";
import { safeDesktopApplicationUrl } from "../../../shell/endpoints.ts";
import type { DesktopAuthCore } from "../core.ts";
import { authFailureCode } from "../failures.ts";
import { validateSession } from "../records.ts";
import { createLoginMemory, type RememberedLoginStore } from "./rememberedLogin.ts";

export interface PasswordLoginInput extends PasswordCredentials {
  readonly remember?: RememberOptions;
}

/** Signing in with a password, and getting a new one. */
export function passwordOperations(
  core: DesktopAuthCore,
  rememberedLogin: RememberedLoginStore | undefined,
  passwordClientVersion: string | undefined,
) {
  /** Ties a puzzle to its answer and to the login: one run of the application. */
  const passwordPuzzleContext = randomUUID();

  // A new client for each call means the base URL is checked before every request. The check
  // throws synchronously, but the callers are async, so they reject instead.
  function passwordClient() {
    safeDesktopApplicationUrl(core.baseUrl, "DESKTOP_CONTROL_PLANE_HTTPS_REQUIRED");
    return createProductPasswordLoginClient(core.baseUrl, core.fetchImpl, passwordClientVersion);
  }

  // `startLogin` is held back for `loginWithPassword`; the other memory functions are returned to
  // the caller.
  const { startLogin, ...memory } = createLoginMemory(rememberedLogin, async () => passwordClient().policy());

  return {
    ...memory,

    requestPasswordPuzzle: async (username: string) =>
      passwordClient().puzzle(username, passwordPuzzleContext),
    verifyPasswordPuzzle: async (answer: PuzzleAnswer) =>
      passwordClient().verifyPuzzle(answer, passwordPuzzleContext),

    async loginWithPassword({
      remember,
      ...credentials
    }: PasswordLoginInput): Promise<DesktopPasswordLoginResult> {
      const { username, newPassword } = credentials;
      // This has to come before the login request: a clear that happens while the request is under
      // way then stops `keep` from saving.
      const remembrance = await startLogin(remember);
      let { password } = credentials;
      if (remember?.useSavedPassword) {
        const saved = await remembrance.savedPassword(username);
        // Using the saved password requires an empty typed one. With "x" typed, the login fails
        // here even if a password is saved.
        if (saved === undefined || password !== "") throw new Error("IDENTITY_PASSWORD_INVALID");
        password = saved;
      }
      let session: LoginSession;
      try {
        const login = passwordClient().login({ ...credentials, password }, passwordPuzzleContext);
        session = validateSession(await login);
      } catch (failure) {
        // This one refusal is a result, not an error, and it returns before any session is saved.
        // Other failures, including an invalid session, are passed on.
        if (authFailureCode(failure) === "IDENTITY_PASSWORD_CHANGE_REQUIRED") return { changeRequired: true };
        throw failure;
      }
      await core.saveSession(session);
      const state = await core.status();
      // Another login may have replaced the session during the awaits, and its remembered
      // credentials must not be overwritten by these.
      const isStillSignedIn =
        state.authenticated &&
        state.actorId === session.actorId &&
        (await core.isCurrentLogicalSession(session));
      // If the login also set a new password, the old one would be useless next time.
      if (isStillSignedIn) await remembrance.keep(username, newPassword ?? password);
      return state;
    },

    async requestPasswordRecovery(account: string) {
      const client = passwordClient();
      return client.requestRecovery(account, await core.fingerprint());
    },

    async verifyPasswordRecovery(challengeId: string, proof: string): Promise<void> {
      const { verified } = await passwordClient().verifyRecovery(challengeId, proof);
      // Compared strictly, so a truthy value such as the string "true" doesn't pass.
      if (verified !== true) throw new Error("IDENTITY_CODE_INVALID");
    },

    completePasswordRecovery: async (completion: RecoveryCompletion) =>
      passwordClient().completeRecovery(completion),
  };
}
