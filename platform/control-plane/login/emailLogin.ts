/*
 * Signs people in by a code sent to their e-mail address. A request or resend goes to the
 * EmailCodes it is given, which issues a challenge or returns the one still on its way. Verifying
 * proves the code against that challenge, spends it, then finds or creates the account and opens a
 * session in one transaction. Codes asked for here have the purpose "login", and a challenge with
 * another purpose is refused.
 */
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { loginOperations, type EmailCodeRequest } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { ApiError, type ControlPlane, type OperationHandlers, type AnonymousCaller } from "../module.ts";
import { claimAccount, createAccount, findAccountByEmail, type Account } from "./accounts.ts";
import { type EmailCodes } from "./emailCodes.ts";
import { openLoginSession } from "./sessions.ts";

const { requestEmailCodeV1, resendEmailCodeV1, verifyEmailCodeV1 } = loginOperations;
const { readDevelopmentEmailCode } = directOperations;

export const emailLoginOperations = {
  requestEmailCodeV1,
  resendEmailCodeV1,
  verifyEmailCodeV1,
  readDevelopmentEmailCode,
};

/** Whose e-mail address it is has been proven: a new one gets an account. */
export function accountForEmail(plane: ControlPlane, email: string): Account {
  const account = findAccountByEmail(plane, email) ?? createAccount(plane, email);
  if (account.isDisabled) throw new ApiError(403, "IDENTITY_LOGIN_ACCESS_DENIED");
  // Has to come before the session is opened: for an account with managed_by set it revokes the
  // credentials, and would end the new session too.
  claimAccount(plane, account.id);
  return account;
}

export function emailLogin(
  plane: ControlPlane,
  codes: EmailCodes,
): OperationHandlers<typeof emailLoginOperations> {
  const send =
    (isAgain: boolean) =>
    (caller: AnonymousCaller, { email, clientFingerprint }: EmailCodeRequest) =>
      codes.send(caller, { purpose: "login", email: email.toLowerCase(), clientFingerprint }, isAgain);
  return {
    requestEmailCodeV1: send(false),
    resendEmailCodeV1: send(true),

    verifyEmailCodeV1(caller, { challengeId, proof }) {
      const proven = codes.prove(challengeId, "login", proof);
      if ("reason" in proven) throw new ApiError(400, "IDENTITY_CODE_INVALID", proven);
      // Spent before the account is looked at, so a disabled account's refusal uses up the code as
      // well.
      codes.spend(challengeId);
      return plane.transaction(() =>
        openLoginSession(plane, accountForEmail(plane, proven.email).id, caller),
      );
    },

    readDevelopmentEmailCode(caller, challengeId) {
      const code = codes.read(caller, challengeId);
      if (code === undefined) throw new ApiError(404, "IDENTITY_CODE_NOT_FOUND");
      return { code };
    },
  };
}
