import { randomInt } from "node:crypto";
import type {
  EmailCodeChallenge,
  EmailCodeRefusal,
} from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { isEmailAddress } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, type ControlPlane, type AnonymousCaller } from "../module.ts";
import { countAttempt, resetAttempts, rateLimit, requireAttemptsLeft } from "./limits.ts";
import { Pending } from "./pending.ts";

const LIFETIME_MS = 10 * 60_000;
const RESEND_MS = 60_000;
const ATTEMPTS = 5;
const HOUR_MS = 60 * 60_000;

const codesForEmail = rateLimit("codes for an e-mail address", 20, HOUR_MS);
const codesForVisitor = rateLimit("codes for a visitor", 300, HOUR_MS);
/** At this pace six digits stay unguessed for decades. */
const guessesForEmail = rateLimit("wrong codes for an e-mail address", 50, 24 * HOUR_MS);

export const isEmail = (value: unknown): value is string => isEmailAddress(value) && value.length <= 254;

interface Recipient {
  readonly email: string;
  /** A code that signs in sets no password. */
  readonly purpose: "login" | "recovery";
  readonly clientFingerprint: string;
}

interface Challenge extends Recipient {
  readonly code: string;
  readonly sentAt: number;
  attempts: number;
}

/** In the terminal, which only whoever runs the control plane reads. */
function askOwner({ email, purpose, code }: Challenge): void {
  const name = email.replace(/\p{C}/gu, "");
  const wish = purpose === "login" ? "sign in" : "set a new password";
  console.error(
    `${name} wants to ${wish}, not from this platform's own desktop. If that's right, pass on the code ${code}.`,
  );
}

const toIso = (time: number) => new Date(time).toISOString();

/** Six digits prove that somebody reads an address's mail. They are stored nowhere. */
export class EmailCodes {
  readonly #plane: ControlPlane;
  readonly #challenges: Pending<Challenge>;

  constructor(plane: ControlPlane) {
    this.#plane = plane;
    this.#challenges = new Pending(plane.now, LIFETIME_MS);
  }

  /** Within a minute the first code is still on its way: asking `isAgain` for another one has to wait. */
  send(
    { address, isOwnDesktop }: AnonymousCaller,
    recipient: Recipient,
    isAgain = false,
  ): EmailCodeChallenge {
    const { email, purpose, clientFingerprint } = recipient;
    const now = this.#plane.now();
    const last = this.#challenges.newest(
      (sent) =>
        sent.email === email &&
        sent.purpose === purpose &&
        sent.clientFingerprint === clientFingerprint &&
        sent.sentAt + RESEND_MS > now,
    );
    if (last && (isAgain || last.value.attempts === ATTEMPTS)) {
      throw new ApiError(429, "IDENTITY_RATE_LIMITED", { retryAt: toIso(last.value.sentAt + RESEND_MS) });
    }
    if (!last) {
      countAttempt(this.#plane, codesForVisitor, address);
      countAttempt(this.#plane, codesForEmail, email);
    }
    const code = String(randomInt(1_000_000)).padStart(6, "0");
    const { id, value, expiresAt } =
      last ?? this.#challenges.add({ email, purpose, clientFingerprint, code, sentAt: now, attempts: 0 });
    if (!isOwnDesktop && !last) askOwner(value);
    return {
      challengeId: id,
      expiresAt: toIso(expiresAt),
      resendAt: toIso(value.sentAt + RESEND_MS),
      ...(!isOwnDesktop && { isPassedOn: true }),
    };
  }

  /** The code itself, for the control plane's own desktop: no mail is sent. */
  read({ isOwnDesktop }: AnonymousCaller, challengeId: string): string | undefined {
    return isOwnDesktop ? this.#challenges.get(challengeId)?.code : undefined;
  }

  /** Whose mail the code came with, or why it counts for nothing. */
  prove(
    challengeId: string,
    purpose: Recipient["purpose"],
    proof: string,
  ): { email: string } | EmailCodeRefusal {
    const challenge = this.#challenges.get(challengeId);
    if (challenge?.purpose !== purpose) return { reason: "EXPIRED" };
    if (challenge.attempts === ATTEMPTS) return { reason: "EXHAUSTED" };
    requireAttemptsLeft(this.#plane, guessesForEmail, challenge.email);
    if (proof === challenge.code) return { email: challenge.email };
    countAttempt(this.#plane, guessesForEmail, challenge.email);
    challenge.attempts += 1;
    const attemptsLeft = ATTEMPTS - challenge.attempts;
    return attemptsLeft === 0 ? { reason: "EXHAUSTED" } : { reason: "MISMATCH", attemptsLeft };
  }

  /** A code serves its purpose once: false when it has done so already. */
  spend(challengeId: string): boolean {
    const challenge = this.#challenges.take(challengeId);
    if (challenge) resetAttempts(this.#plane, codesForEmail, challenge.email);
    return challenge !== undefined;
  }
}
