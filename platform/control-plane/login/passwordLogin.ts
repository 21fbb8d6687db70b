/*
 * Answers the operations for logging in with a name and password, and for replacing a forgotten
 * password by an email code. Once the limit for a name reports attempts, a login needs a ticket:
 * puzzle issues a puzzle, verifyPuzzle swaps the right answer for a ticket, and login spends it
 * before the password is compared. Recovery proves its code in verifyRecovery and again in
 * completeRecovery, which alone spends it. Hashing is awaited outside the transactions, so what
 * may have changed meanwhile is checked again afterwards.
 */
import type { passwordLoginOperations } from "@corvane/client-sdk/controlPlane/operations/passwordLogin.ts";
import { ApiError, type ControlPlane, type OperationHandlers } from "../module.ts";
import { findAccountByName } from "./accounts.ts";
import { isEmail, type EmailCodes } from "./emailCodes.ts";
import { accountForEmail } from "./emailLogin.ts";
import { countAttempt, resetAttempts, rateLimit, requireAttemptsLeft, type Limit } from "./limits.ts";
import { checkPassword, newPasswordHash, PASSWORD_MINIMUM_LENGTH, setPassword } from "./passwords.ts";
import { Puzzles } from "./puzzles.ts";
import { revokeCredentials, openLoginSession } from "./sessions.ts";

const MINUTE_MS = 60_000;
/** Counted by name, whether or not the account exists, to prevent account enumeration. */
const passwordsForName: Limit = {
  name: "passwords for a name",
  maximum: 10,
  withinMs: 15 * MINUTE_MS,
  code: "IDENTITY_ACCOUNT_LOCKED",
};
/**
 * Counted by address over all names. Successful logins count too, since login resets the count of
 * the name alone.
 */
const passwordsFromVisitor = rateLimit("passwords from a visitor", 300, 60 * MINUTE_MS);
const puzzlesForVisitor = rateLimit("puzzles for a visitor", 600, 60 * MINUTE_MS);

const recoveryCodes = {
  MISMATCH: "IDENTITY_CODE_INVALID",
  EXPIRED: "IDENTITY_CODE_EXPIRED",
  EXHAUSTED: "IDENTITY_CODE_EXHAUSTED",
};

const nameOf = (text: string) => text.trim().toLowerCase();

const masked = (email: string) => email.replace(/^(.).*(?=@)/, "$1***");

export function passwordLogin(
  plane: ControlPlane,
  codes: EmailCodes,
): OperationHandlers<typeof passwordLoginOperations> {
  const puzzles = new Puzzles(plane);

  // Proves the code without spending it, so a later step can prove it again.
  const proveRecovery = (id: string, proof: string): string => {
    const proven = codes.prove(id, "recovery", proof);
    if ("reason" in proven) throw new ApiError(400, recoveryCodes[proven.reason], proven);
    return proven.email;
  };

  return {
    policy: () => ({
      loginMethods: ["EMAIL_CODE", "ACCOUNT_PASSWORD"],
      rememberAccountEnabled: true,
      rememberPasswordEnabled: true,
      passwordMinimumLength: PASSWORD_MINIMUM_LENGTH,
    }),

    puzzle({ address }, { username }, context) {
      const name = nameOf(username);
      // Login tests the same limit and name, so both agree on when a ticket is needed.
      if (requireAttemptsLeft(plane, passwordsForName, name) === 0) return { required: false };
      countAttempt(plane, puzzlesForVisitor, address);
      return puzzles.issue({ context, name });
    },

    verifyPuzzle(_caller, answer, context) {
      const owner = { context, name: nameOf(answer.username) };
      return puzzles.solve(answer.challengeId, owner, answer.code ?? "");
    },

    async login(caller, given, context) {
      const name = nameOf(given.username);
      if (requireAttemptsLeft(plane, passwordsForName, name) > 0) {
        // The ticket is gone even if the password turns out wrong: one ticket, one attempt.
        puzzles.spendTicket(given.puzzleTicket, { context, name });
      }
      countAttempt(plane, passwordsFromVisitor, caller.address);
      // Counted before the await below, so logins that run side by side are counted before their
      // passwords are compared.
      countAttempt(plane, passwordsForName, name);
      const account = findAccountByName(plane, name);
      const result = await checkPassword(plane, account, given.password);
      // An unknown name and a wrong password get the same answer.
      if (!account || result === "WRONG") throw new ApiError(401, "IDENTITY_PASSWORD_INVALID");
      // Also clears the count when a change is still required, as the owner has to come back with
      // a new password.
      resetAttempts(plane, passwordsForName, name);
      const { newPassword } = given;
      if (newPassword === undefined && result === "MUST_CHANGE") {
        throw new ApiError(403, "IDENTITY_PASSWORD_CHANGE_REQUIRED");
      }
      if (newPassword === given.password) throw new ApiError(400, "IDENTITY_PASSWORD_POLICY_INVALID");
      const hash =
        newPassword === undefined ? undefined : await newPasswordHash(plane, newPassword, account.email);
      return plane.transaction(() => {
        // The account may have been closed while the password was compared.
        if (findAccountByName(plane, name)?.isDisabled !== false) {
          throw new ApiError(403, "IDENTITY_LOGIN_ACCESS_DENIED");
        }
        // Leaves `mustChange` at false, which lifts a demand for a change.
        if (hash !== undefined) setPassword(plane, account.id, hash);
        return openLoginSession(plane, account.id, caller);
      });
    },

    requestRecovery(visitor, { account, clientFingerprint }) {
      const email = nameOf(account);
      if (!isEmail(email)) throw new ApiError(400, "IDENTITY_DELIVERY_FAILED");
      const challenge = codes.send(visitor, { purpose: "recovery", email, clientFingerprint });
      const developmentCode = codes.read(visitor, challenge.challengeId);
      return { ...challenge, maskedEmail: masked(email), ...(developmentCode && { developmentCode }) };
    },

    verifyRecovery(_caller, given) {
      proveRecovery(given.challengeId, given.proof);
      return { verified: true };
    },

    /** An address without an account gets one, as with the first login. */
    async completeRecovery(_caller, given) {
      const email = proveRecovery(given.challengeId, given.proof);
      // Comes before the code is spent, so a refused password can be corrected with the same code.
      const hash = await newPasswordHash(plane, given.newPassword, email);
      // The code may have gone during the hashing; then no password is stored.
      if (!codes.spend(given.challengeId)) throw new ApiError(400, "IDENTITY_CODE_EXPIRED");
      plane.transaction(() => {
        const { id } = accountForEmail(plane, email);
        setPassword(plane, id, hash);
        resetAttempts(plane, passwordsForName, email);
        // Signs out anyone else who knew the old password.
        revokeCredentials(plane, id);
      });
    },
  };
}
