/*
 * Adapts the bridge's identity calls to the two ports of the shared login page, one for passwords
 * and one for email codes. Both lead a successful sign-in through enterWith, which hands the state
 * to the caller's enter before the port's promise resolves. Failures are passed on as rejections,
 * and those of puzzles are first reduced to their bare code.
 */
import type { EmailCodePort, PasswordLoginPort } from "@corvane/product-ui/login/ports.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAuthState, SignedInState } from "../../shared/identity/authState.ts";
import { resolvePuzzleRequest } from "./failures.ts";

type Identity = DesktopBridgeApi["identity"];
type Remembering = "readRememberedLogin" | "clearRememberedLogin";

/** The bridge's identity group; an older one remembers no logins. */
export type LoginController = Omit<Identity, Remembering> & Partial<Pick<Identity, Remembering>>;

/** Takes the state of a sign-in; one that was lost at once is a failure. */
type Enter = (state: SignedInState) => void;

/**
 * Throws before enter is called, so enter receives signed-in states only. Returning undefined
 * tells the page that nothing more is needed, unlike "CHANGE_REQUIRED".
 */
function enterWith(state: DesktopAuthState, enter: Enter): undefined {
  if (!state.authenticated) throw new Error("DESKTOP_AUTH_SESSION_INVALID");
  enter(state);
}

const passwordLoginPort = (controller: LoginController, enter: Enter): PasswordLoginPort => ({
  loadPolicy: () => controller.loadLoginPolicy(),
  // The host goes by its own current policy.
  readRemembered: async (_policy, account) => (await controller.readRememberedLogin?.(account)) ?? {},
  // Resolves without doing anything when the bridge lacks the method.
  clearRemembered: async (passwordOnly) => controller.clearRememberedLogin?.(passwordOnly),
  requestPuzzle: (account) => resolvePuzzleRequest(controller.requestPasswordPuzzle(account)),
  verifyPuzzle: (answer) => resolvePuzzleRequest(controller.verifyPasswordPuzzle(answer)),
  login: async (input, remember) => {
    const result = await controller.loginWithPassword({ ...input, remember });
    // Has to be tested first: a result that asks for a new password isn't a sign-in and must not
    // reach enterWith.
    return "changeRequired" in result ? "CHANGE_REQUIRED" : enterWith(result, enter);
  },
  requestRecovery: (account) => controller.requestPasswordRecovery(account),
  verifyRecovery: (challengeId, proof) => controller.verifyPasswordRecovery(challengeId, proof),
  // Only sets the new password and doesn't call enter; signing in takes a separate login.
  completeRecovery: (challengeId, proof, newPassword) =>
    controller.completePasswordRecovery({ challengeId, proof, newPassword }),
});

const emailCodePort = (controller: LoginController, enter: Enter): EmailCodePort => ({
  // Every purpose other than "resend" asks for a first code.
  requestCode: (address, purpose) =>
    purpose === "resend" ? controller.resendCode(address) : controller.requestCode(address),
  verifyCode: async ({ challengeId }, code) =>
    enterWith(await controller.verifyCode(challengeId, code), enter),
});

/** How the shared login page reaches the host. */
export const loginPorts = (controller: LoginController, enter: Enter) => ({
  passwordLogin: passwordLoginPort(controller, enter),
  emailCode: emailCodePort(controller, enter),
});
