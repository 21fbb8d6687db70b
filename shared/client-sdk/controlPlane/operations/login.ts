import * as z from "zod/mini";
import { emailAddress, identifier, line } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";

/** One login on one device. Each refresh replaces both tokens and keeps the session's and the actor's id. */
export interface LoginSession {
  readonly sessionId: string;
  readonly actorId: string;
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly accessExpiresAt: string;
  readonly refreshExpiresAt: string;
  readonly version: number;
}

const emailCodeRequest = z.lazy(() =>
  z.object({
    email: emailAddress.check(z.refine((email) => email.length <= 254)),
    clientFingerprint: line(200),
  }),
);

export type EmailCodeRequest = z.infer<typeof emailCodeRequest>;

export interface EmailCodeChallenge {
  readonly challengeId: string;
  readonly expiresAt: string;
  readonly resendAt: string;
  /** No mail is sent: whoever runs the control plane sees the code and passes it on. */
  readonly isPassedOn?: true;
}

export const challengeProof = z.lazy(() => z.object({ challengeId: line(200), proof: line(20) }));
const refreshRequest = z.lazy(() => z.object({ secret: line(200) }));
const logoutRequest = z.lazy(() => z.object({ sessionId: identifier }));

/** `details` of "IDENTITY_CODE_INVALID", with which `verifyEmailCodeV1` refuses a code. */
export interface EmailCodeRefusal {
  readonly reason: "MISMATCH" | "EXHAUSTED" | "EXPIRED";
  readonly attemptsLeft?: number;
}

export const loginOperations = {
  requestEmailCodeV1: operation("POST /v1/email-codes", body(emailCodeRequest))
    .returns<EmailCodeChallenge>()
    .public(),
  resendEmailCodeV1: operation("POST /v1/email-codes:resend", body(emailCodeRequest))
    .returns<EmailCodeChallenge>()
    .public(),
  /** Signs in; an address that has no account yet gets one. */
  verifyEmailCodeV1: operation("POST /v1/email-codes:verify", body(challengeProof))
    .returns<LoginSession>()
    .public(),

  bindDesktopSessionV2: operation("POST /v2/sessions/current:bind-desktop"),
  refreshSessionV1: operation("POST /v1/sessions:refresh", body(refreshRequest))
    .returns<LoginSession>()
    .public(),
  /** Signing out must not hang on a network that drops packets. */
  logoutV1: operation("POST /v1/sessions:logout", body(logoutRequest)).timeout(5000),
};
