/*
 * Gives a desktop a short-lived, single-use assertion that a request comes from its registered
 * runtime, and checks it when the request arrives. `issueAssertion` trades a signed challenge for
 * a token and stores the token's hash with the digest of the intended request. `consume` later
 * looks the row up, compares caller and digest, marks it consumed and returns the registration.
 * Both refuse a runtime that isn't serving.
 */
import { desktopOriginSigningPayload } from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import type { IssuedOriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type { OriginAssertionRequest } from "@corvane/client-sdk/runtimeIdentity/requests.ts";
import { newId } from "../ids.ts";
import { hashOf, newToken } from "../login/secrets.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { requireSignature, type Challenges, type MachineKey } from "./challenges.ts";
import { registrationNotFound, requireRegistration } from "./registry.ts";
import type { OriginAssertions, RuntimeRegistration } from "./services.ts";

const ASSERTION_LIFETIME_MS = 120_000;

/**
 * Rows go with their registration. The token is stored as a hash, so the table alone doesn't yield
 * a usable assertion.
 */
export const assertionsMigration = `
  CREATE TABLE origin_assertions (
    id TEXT PRIMARY KEY,
    registration_id TEXT NOT NULL REFERENCES runtime_registrations ON DELETE CASCADE,
    token_hash TEXT NOT NULL,
    intent_digest TEXT NOT NULL,
    expires_at INTEGER NOT NULL,
    consumed INTEGER NOT NULL DEFAULT 0
  ) STRICT`;

/** "OFFLINE" passes: a desktop that has just woken up signs before its next heartbeat is due. */
function requireServing({ readiness }: RuntimeRegistration): void {
  if (readiness !== "READY" && readiness !== "OFFLINE")
    throw new ApiError(422, "DESKTOP_ORIGIN_RUNTIME_NOT_READY");
}

export function issueAssertion(
  plane: ControlPlane,
  challenges: Challenges,
  caller: WorkspaceCaller,
  request: OriginAssertionRequest,
): IssuedOriginAssertion {
  const { registrationId, requestNonce, requestIntentDigest, audience, signature } = request;
  // Taken first, which spends the challenge: whatever fails below, the desktop needs a new one to
  // try again.
  const challenge = challenges.take(caller, request, "ISSUE_ORIGIN_ATTESTATION");
  const registration = requireRegistration(plane, registrationId);
  // Finds the key if the runtime belongs to this caller in this workspace and still has the key
  // that the challenge was issued for. A key replaced in between gives no row.
  const key = plane.sql
    .get`SELECT public_key AS publicKey, key_algorithm AS keyAlgorithm FROM logical_runtimes
    WHERE id = ${registration.logicalRuntimeId} AND workspace_id = ${caller.workspaceId}
      AND actor_id = ${caller.actorId} AND scoped_key_id = ${challenge.scopedKeyId}`;
  if (!key) throw registrationNotFound();
  // The signature covers the challenge's own runtime and audience, so these must agree with the
  // registration and audience that the request names.
  if (challenge.logicalRuntimeId !== registration.logicalRuntimeId || challenge.audience !== audience) {
    throw new ApiError(400, "DESKTOP_ORIGIN_PROOF_INVALID");
  }
  requireSignature(
    key as unknown as MachineKey,
    desktopOriginSigningPayload(
      challenge.signingPayload,
      registrationId,
      requestNonce,
      requestIntentDigest,
      audience,
    ),
    signature,
  );
  requireServing(registration);
  const [assertionId, token] = [newId(), newToken("")];
  const expiresAt = plane.now() + ASSERTION_LIFETIME_MS;
  plane.transaction(() => {
    // Each issue clears expired rows, consumed or not. An assertion issued at 1,000,000 expires at
    // 1,120,000 and may be deleted from that moment.
    plane.sql.run`DELETE FROM origin_assertions WHERE expires_at <= ${plane.now()}`;
    plane.sql.run`INSERT INTO origin_assertions (id, registration_id, token_hash, intent_digest, expires_at)
      VALUES (${assertionId}, ${registrationId}, ${hashOf(token)}, ${requestIntentDigest}, ${expiresAt})`;
  });
  return { assertionId, token, expiresAt: new Date(expiresAt).toISOString() };
}

export const createOriginAssertions = (plane: ControlPlane): OriginAssertions => ({
  consume({ actorId, tenantId, workspaceId }, assertion, intentDigest) {
    if (!assertion) throw new ApiError(403, "EXECUTION_ORIGIN_ASSERTION_REQUIRED");
    // Both the id and the token must match, and an unknown id gives the same error as a wrong
    // token.
    const row = plane.sql.get`SELECT * FROM origin_assertions
      WHERE id = ${assertion.id} AND token_hash = ${hashOf(assertion.assertionToken)}`;
    const registration = row && requireRegistration(plane, row["registration_id"] as string);
    if (
      !row ||
      registration?.actorId !== actorId ||
      registration.tenantId !== tenantId ||
      registration.workspaceId !== (workspaceId ?? registration.workspaceId)
    ) {
      throw new ApiError(403, "EXECUTION_ORIGIN_ASSERTION_INVALID");
    }
    // A consumed row stays until it has expired and a later issue clears it. Up to then a second
    // use is reported as a replay, afterwards as invalid.
    if (row["consumed"] === 1) throw new ApiError(403, "EXECUTION_ORIGIN_ASSERTION_REPLAYED");
    if ((row["expires_at"] as number) <= plane.now())
      throw new ApiError(403, "EXECUTION_ORIGIN_ASSERTION_EXPIRED");
    if (row["intent_digest"] !== intentDigest) throw new ApiError(403, "DESKTOP_ORIGIN_INTENT_MISMATCH");
    requireServing(registration);
    // Comes after all the checks, so an assertion refused for a wrong digest or an unready runtime
    // can still be used until it expires.
    plane.sql.run`UPDATE origin_assertions SET consumed = 1 WHERE id = ${assertion.id}`;
    return registration;
  },
});
