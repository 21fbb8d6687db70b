/*
 * Lends the identity of this desktop to other code for a single use at a time. Each entry point
 * first checks the held scope and the requester V2 policy, then asks for a registration that is
 * ready in both the stored record and the published snapshot. Origin assertions and direct
 * executions go on to have a server challenge signed by the machine identity, while the daemon
 * handoff lends the registration credential itself for the length of a callback.
 */
import {
  desktopOriginAudience,
  desktopOriginSigningPayload,
  PROTOCOL_VERSION,
} from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import type { DirectExecutionResult, OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { directExecutionIntentDigest } from "../digests.ts";
import { normalizeDirectExecution, type DirectExecutionRequest } from "../directExecution.ts";
import { desktopRequesterV2Enabled } from "../policy.ts";
import type { RuntimeIdentityScope } from "../scope.ts";
import type { OriginAssertionSecret, RuntimeRegistrationSecret } from "../secrets.ts";
import type { SupervisorCore } from "./core.ts";
import { retryTransient } from "./timing.ts";

const NOT_READY = "DESKTOP_RUNTIME_IDENTITY_NOT_READY";

export interface LentRegistration extends RuntimeIdentityScope {
  readonly logicalRuntimeId: string;
  readonly registrationId: string;
  readonly processBootId: string;
  readonly credentialGeneration: number;
  readonly totalSlots: number;
  /** Works only while the callback that received this record runs. */
  useCredential<Result>(consumer: (credential: string) => Result): Result;
}

export interface EnqueuedDirectExecution extends DirectExecutionResult {
  readonly effectiveLogicalRuntimeId: string;
}

const isV2Enabled = (core: SupervisorCore) =>
  desktopRequesterV2Enabled(core.policy?.rollout, core.options.platform);

/**
 * With no scope held this throws even for an undefined workspace id, so two missing values never
 * count as a match.
 */
export function requireHeldScope(
  core: SupervisorCore,
  workspaceId: string | undefined,
): RuntimeIdentityScope {
  if (!core.scope || core.scope.workspaceId !== workspaceId)
    throw new Error("DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED");
  return core.scope;
}

function requireV2Scope(core: SupervisorCore, workspaceId: string | undefined): RuntimeIdentityScope {
  const scope = requireHeldScope(core, workspaceId);
  if (!isV2Enabled(core)) throw new Error("DESKTOP_RUNTIME_IDENTITY_V2_DISABLED");
  return scope;
}

/** The stored record, if it is the "READY" registration of this boot that the snapshot shows. */
async function loadReadyRegistration(core: SupervisorCore, scope: RuntimeIdentityScope) {
  const registration = await core.loadRegistration(scope);
  // Read after the load has finished, so the comparison uses the state as it is now and not as it
  // was before the await.
  const { state, registrationId } = core.snapshot;
  if (
    registration?.summary.readiness === "READY" &&
    core.isCurrentBoot(registration) &&
    state === "READY" &&
    registrationId === registration.summary.registrationId
  ) {
    return registration;
  }
  // A mismatch also withdraws the published ready state, so callers do not go on seeing "READY".
  core.revokeReadyState();
  return undefined;
}

/**
 * Ties the assertion to one request: the same digest goes into the signed payload and into the
 * issuing call.
 */
async function issueOriginAssertionForIntent(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  { summary: { registrationId, logicalRuntimeId } }: RuntimeRegistrationSecret,
  requestIntentDigest: string,
): Promise<OriginAssertionSecret> {
  const identity = await core.machineIdentities.loadOrCreate(scope);
  const audience = desktopOriginAudience(scope.tenantId);
  const intendedAction = "ISSUE_ORIGIN_ATTESTATION";
  const challenge = await core.controlPlane.issueChallenge(scope, {
    scopedKeyId: identity.scopedKeyId,
    intendedAction,
    logicalRuntimeId,
  });
  // Checked before signing, so the machine key does not sign a challenge meant for another
  // audience, protocol version or action, or one that has expired.
  if (
    challenge.audience !== audience ||
    challenge.protocolVersion !== PROTOCOL_VERSION ||
    challenge.intendedAction !== intendedAction ||
    core.isExpired(challenge.expiresAt)
  ) {
    throw new Error("DESKTOP_ORIGIN_CHALLENGE_INVALID");
  }
  // 32 bytes become 43 characters of base64url, which has no padding.
  const requestNonce = Buffer.from(core.options.randomBytes(32)).toString("base64url");
  const signature = await identity.sign(
    desktopOriginSigningPayload(
      challenge.signingPayload,
      registrationId,
      requestNonce,
      requestIntentDigest,
      audience,
    ),
  );
  const assertion = await core.controlPlane.issueOriginAssertion(scope, {
    challengeId: challenge.challengeId,
    registrationId,
    nonce: challenge.nonce,
    requestNonce,
    requestIntentDigest,
    audience,
    signature,
  });
  // Checked on arrival, because an assertion that has already expired is of no use to the caller.
  if (core.isExpired(assertion.expiresAt)) throw new Error("DESKTOP_ORIGIN_ASSERTION_EXPIRED");
  return assertion;
}

export async function withOriginAssertion<Result>(
  core: SupervisorCore,
  workspaceId: string,
  requestIntentDigest: string,
  consume: (assertion: OriginAssertion) => Result | Promise<Result>,
): Promise<Result> {
  const scope = requireV2Scope(core, workspaceId);
  const registration = await loadReadyRegistration(core, scope);
  if (!registration) throw new Error(core.snapshot.failureCode ?? NOT_READY);
  const assertion = await issueOriginAssertionForIntent(core, scope, registration, requestIntentDigest);
  // The token is handed over inside the callback and is not returned by this function itself.
  return assertion.useToken((assertionToken) => consume({ id: assertion.assertionId, assertionToken }));
}

export async function enqueueDirect(
  core: SupervisorCore,
  input: DirectExecutionRequest,
): Promise<EnqueuedDirectExecution> {
  // Passes the core's own workspace, so the scope check fails here only when no scope is held.
  const scope = requireV2Scope(core, core.scope?.workspaceId);
  const registration = await loadReadyRegistration(core, scope);
  if (!registration) throw new Error(NOT_READY);
  const request = normalizeDirectExecution(input);
  // Computed from the normalized request, the same object that is sent below, so digest and
  // request cannot drift apart.
  const digest = directExecutionIntentDigest(request);
  // Issued once, outside the retry, so both tries carry the same assertion.
  const assertion = await issueOriginAssertionForIntent(core, scope, registration, digest);
  // The idempotency key makes the one retry safe.
  const result = await retryTransient(
    core.options,
    () => core.controlPlane.enqueueDirect(scope, request, assertion),
    1,
  );
  return { ...result, effectiveLogicalRuntimeId: registration.summary.logicalRuntimeId };
}

export async function withDaemonRegistration<Result>(
  core: SupervisorCore,
  workspaceId: string,
  consume: (registration: LentRegistration) => Result | Promise<Result>,
): Promise<Result> {
  const { scope } = core;
  if (scope?.workspaceId !== workspaceId || !isV2Enabled(core))
    throw new Error("DESKTOP_RUNTIME_HANDOFF_SCOPE_INVALID");
  // Declared with let because clearing it at the end is what takes the credential back.
  let registration = await loadReadyRegistration(core, scope);
  if (!registration) throw new Error(NOT_READY);
  const { logicalRuntimeId, registrationId, processBootId, credentialGeneration } = registration.summary;
  // The slots come from the current metadata, the other lent values from the registration.
  const { totalSlots } = await core.readMetadata();
  const lent: LentRegistration = {
    ...scope,
    logicalRuntimeId,
    registrationId,
    processBootId,
    credentialGeneration,
    totalSlots,
    useCredential(consumer) {
      // A consumer that keeps the record and calls this later, for example from a timer, gets the
      // error and no credential.
      if (!registration) throw new Error(NOT_READY);
      return registration.useCredential(consumer);
    },
  };
  try {
    // The await is needed: without it the finally block would run as soon as an asynchronous
    // consumer returned its promise, and the credential would be gone while it still worked.
    return await consume(Object.freeze(lent));
  } finally {
    registration = undefined;
  }
}
