/*
 * Signs in with a code sent by e-mail: `requestCode` or `resendCode` returns a challenge, and
 * `verifyCode` exchanges its id and the six digits for a login. That login is stored before the
 * state is read. Failures of the exchange with the control plane pass through
 * `desktopAuthFailure`, so pages get codes they know.
 */
import type { EmailCodeRequest } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { isDateString, isEmailAddress, isRecord, textOf } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthState } from "../../../../shared/identity/authState.ts";
import type { DesktopEmailCodeChallenge } from "../../../../shared/identity/types.ts";
import type { DesktopAuthCore } from "../core.ts";
import { desktopAuthFailure } from "../failures.ts";
import { validateSession } from "../records.ts";
import type { DevelopmentCodeReader } from "./developmentCodes.ts";

const isChallengeId = textOf(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,199}$/);
const isCode = textOf(/^\d{6}$/);

const MAXIMUM_EMAIL_LENGTH = 254;

export function emailAddress(typed: string): string {
  const email = typed.trim().toLowerCase();
  if (email.length > MAXIMUM_EMAIL_LENGTH || !isEmailAddress(email)) {
    throw new Error("DESKTOP_AUTH_EMAIL_INVALID");
  }
  return email;
}

/**
 * The address is the one asked for, not one from the response. A response that is no object is
 * treated as empty and fails at the missing id.
 */
function challenge(response: unknown, email: string): DesktopEmailCodeChallenge {
  const { challengeId, expiresAt, resendAt, isPassedOn } = isRecord(response) ? response : {};
  if (!isChallengeId(challengeId) || !isDateString(expiresAt) || !isDateString(resendAt)) {
    throw new Error("DESKTOP_AUTH_CHALLENGE_INVALID");
  }
  return { challengeId, email, expiresAt, resendAt, ...(isPassedOn === true && { isPassedOn }) };
}

/** Sign-in with a code sent by e-mail. */
export function emailCodeOperations(
  core: DesktopAuthCore,
  readDevelopmentCode: DevelopmentCodeReader | undefined,
) {
  const { client } = core;

  async function withDevelopmentCode(sent: DesktopEmailCodeChallenge): Promise<DesktopEmailCodeChallenge> {
    // The code has been sent by now, so a failure to read it must not fail the request; the
    // challenge is returned without it.
    const developmentCode = await readDevelopmentCode?.(sent.challengeId).catch(() => undefined);
    return isCode(developmentCode) ? { ...sent, developmentCode } : sent;
  }

  // Sending and resending differ only in the client operation, which is passed in first; the
  // result is the function that takes the address.
  const sendCode =
    (send: (request: EmailCodeRequest) => Promise<unknown>) =>
    async (address: string): Promise<DesktopEmailCodeChallenge> => {
      const email = emailAddress(address);
      try {
        const clientFingerprint = await core.fingerprint();
        return await withDevelopmentCode(challenge(await send({ email, clientFingerprint }), email));
      } catch (failure) {
        throw desktopAuthFailure(failure);
      }
    };

  return {
    requestCode: sendCode(client.requestEmailCodeV1),
    resendCode: sendCode(client.resendEmailCodeV1),

    async verifyCode(challengeId: string, proof: string): Promise<DesktopAuthState> {
      if (!isChallengeId(challengeId) || !isCode(proof)) throw new Error("DESKTOP_AUTH_PROOF_INVALID");
      // `validateSession` is part of the chain, so a malformed login is reported in the same way
      // as a refused code.
      const session = await client
        .verifyEmailCodeV1({ challengeId, proof })
        .then(validateSession)
        .catch((failure: unknown) => {
          throw desktopAuthFailure(failure);
        });
      // Has to finish before `status`, which reports on the stored login.
      await core.saveSession(session);
      return core.status();
    },
  };
}
