/*
 * Hands out challenges for a machine key to sign, and verifies the signatures. `issue` keeps the
 * challenge in memory along with its exact signing text; `take` removes it and returns it, and the
 * caller then passes that text, or one built from it, to `requireSignature`. A challenge is tied
 * to one user, workspace and action.
 */
import { createPublicKey, verify } from "node:crypto";
import {
  desktopOriginAudience,
  PROTOCOL_VERSION,
  REGISTRATION_AUDIENCE,
} from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import type { RuntimeIdentityChallenge } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type { RuntimeIdentityChallengeInput } from "@corvane/client-sdk/runtimeIdentity/requests.ts";
import { newId } from "../ids.ts";
import { newToken } from "../login/secrets.ts";
import { ApiError } from "../module.ts";
import type { RuntimeOwner } from "./services.ts";

const CHALLENGE_LIFETIME_MS = 120_000;

interface OpenChallenge extends RuntimeIdentityChallenge, RuntimeIdentityChallengeInput {
  readonly actorId: string;
  readonly workspaceId: string;
}

/** Single-use and short-lived, so they need not survive a restart. */
export class Challenges {
  /**
   * Keyed by challenge id. A `Map` keeps insertion order, which the expiry sweep depends on.
   */
  readonly #open = new Map<string, OpenChallenge>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  issue(
    { tenantId, workspaceId, actorId }: RuntimeOwner,
    input: RuntimeIdentityChallengeInput,
  ): RuntimeIdentityChallenge {
    this.#dropExpired();
    const { intendedAction, scopedKeyId, logicalRuntimeId = "" } = input;
    const fields = {
      challengeId: newId(),
      nonce: newToken(""),
      audience: intendedAction === "REGISTER" ? REGISTRATION_AUDIENCE : desktopOriginAudience(tenantId),
      intendedAction,
      expiresAt: new Date(this.#now() + CHALLENGE_LIFETIME_MS).toISOString(),
      protocolVersion: PROTOCOL_VERSION,
    } as const;
    // One `name=value` line per entry, in this order. The client receives the finished text, and
    // the same text is kept for verification.
    const signed = Object.entries({
      ...fields,
      tenantId,
      workspaceId,
      actorId,
      scopedKeyId,
      logicalRuntimeId,
    });
    const challenge = {
      ...fields,
      signingPayload: signed.map(([name, value]) => `${name}=${value}`).join("\n"),
    };
    // The owner's fields come last, so nothing in the input can replace them. A runtime id that
    // was left out is an empty line value in the signed text but stays undefined here.
    this.#open.set(challenge.challengeId, { ...challenge, ...input, actorId, workspaceId });
    return challenge;
  }

  /** Spends the caller's challenge, even if the proof then fails. */
  take(
    { actorId, workspaceId }: RuntimeOwner,
    { challengeId, nonce }: { challengeId: string; nonce: string },
    intendedAction: OpenChallenge["intendedAction"],
  ): OpenChallenge {
    this.#dropExpired();
    const challenge = this.#open.get(challengeId);
    // Someone else's challenge is refused without being removed, so knowing its id isn't enough to
    // spend it. A wrong nonce or action from the owner does spend it.
    if (challenge?.actorId === actorId && challenge.workspaceId === workspaceId) {
      this.#open.delete(challengeId);
      if (challenge.nonce === nonce && challenge.intendedAction === intendedAction) return challenge;
    }
    throw new ApiError(400, "RUNTIME_IDENTITY_CHALLENGE_INVALID");
  }

  /** They expire in the order of their issue. */
  #dropExpired(): void {
    for (const [id, { expiresAt }] of this.#open) {
      // A challenge counts as expired at the very millisecond of `expiresAt`. The first one still
      // valid ends the sweep.
      if (Date.parse(expiresAt) > this.#now()) return;
      this.#open.delete(id);
    }
  }
}

export interface MachineKey {
  /** A DER SubjectPublicKeyInfo in base64url. */
  readonly publicKey: string;
  readonly keyAlgorithm: "ECDSA_P256_SHA256" | "ED25519";
}

function isSignedBy({ publicKey, keyAlgorithm }: MachineKey, payload: string, signature: string): boolean {
  // Malformed key material makes `createPublicKey` throw, which counts as a failed signature and
  // not as a server error.
  try {
    const key = createPublicKey({ key: Buffer.from(publicKey, "base64url"), type: "spki", format: "der" });
    const isEd25519 = keyAlgorithm === "ED25519";
    // The key must be of the declared kind, so that a key on another curve can't pass under the
    // name of P-256.
    const fits = isEd25519
      ? key.asymmetricKeyType === "ed25519"
      : key.asymmetricKeyDetails?.namedCurve === "prime256v1";
    return (
      fits &&
      verify(isEd25519 ? null : "sha256", Buffer.from(payload), key, Buffer.from(signature, "base64url"))
    );
  } catch {
    return false;
  }
}

export function requireSignature(key: MachineKey, payload: string, signature: string): void {
  if (!isSignedBy(key, payload, signature)) throw new ApiError(403, "RUNTIME_IDENTITY_SIGNATURE_INVALID");
}
