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

export interface EmailCodeRequest {
  readonly email: string;
  readonly clientFingerprint: string;
}

export interface EmailCodeChallenge {
  readonly challengeId: string;
  readonly expiresAt: string;
  readonly resendAt: string;
}

export interface ChallengeProof {
  readonly challengeId: string;
  readonly proof: string;
}

/** `details` of "IDENTITY_CODE_INVALID", with which `verifyEmailCodeV1` refuses a code. */
export interface EmailCodeRefusal {
  readonly reason: "MISMATCH" | "EXHAUSTED" | "EXPIRED";
  readonly attemptsLeft?: number;
}

export const loginOperations = {
  requestEmailCodeV1: operation("POST /v1/email-codes", body<EmailCodeRequest>())
    .returns<EmailCodeChallenge>()
    .open(),
  resendEmailCodeV1: operation("POST /v1/email-codes:resend", body<EmailCodeRequest>())
    .returns<EmailCodeChallenge>()
    .open(),
  /** Signs in; an address that has no account yet gets one. */
  verifyEmailCodeV1: operation("POST /v1/email-codes:verify", body<ChallengeProof>())
    .returns<LoginSession>()
    .open(),

  bindDesktopSessionV2: operation("POST /v2/sessions/current:bind-desktop"),
  refreshSessionV1: operation("POST /v1/sessions:refresh", body<{ secret: string }>())
    .returns<LoginSession>()
    .open(),
  /** Whoever signs out waits no longer for a network that swallows everything. */
  logoutV1: operation("POST /v1/sessions:logout", body<{ sessionId: string }>()).within(5000),
};
