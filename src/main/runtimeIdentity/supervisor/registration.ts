/*
 * Brings the held scope to a live registration of this boot. A stored record is settled first: it
 * is resumed, drained or discarded, depending on its boot and on the server's view. Only then does
 * the machine identity sign a challenge to prove a new registration, which is saved, published and
 * given its first heartbeat. Reconciling a registration already held follows the same rules and
 * falls back to registering when the old one has ended or is unknown to the server.
 */
import { PROTOCOL_VERSION, REGISTRATION_AUDIENCE } from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import { failureCode, isRegistrationNotFound, isTransient } from "../errors.ts";
import { heartbeatEligible } from "../readiness.ts";
import type { RuntimeIdentityScope } from "../scope.ts";
import type { RuntimeRegistrationSecret } from "../secrets.ts";
import type { SupervisorCore } from "./core.ts";
import {
  drainWithCasReconcile,
  isTerminal,
  requireActiveDrainingRegistration,
  type DrainResult,
} from "./drain.ts";
import { heartbeatCycle, scheduleHeartbeat } from "./heartbeat.ts";
import { TAKEN_OVER } from "./takeovers.ts";

/** A second attempt keeps the boot id, so a proof whose response was lost re-keys the same registration. */
async function retryRegistrationProof(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
): Promise<RuntimeRegistrationSecret> {
  const { controlPlane, processBootId } = core;
  const identity = await core.machineIdentities.loadOrCreate(scope);
  const { scopedKeyId, publicKey, keyAlgorithm, machineInstallationId } = identity;
  const metadata = await core.readMetadata();
  // Each attempt asks for its own challenge, while identity and metadata are read once and shared
  // by both.
  const prove = async () => {
    const challenge = await controlPlane.issueChallenge(scope, { scopedKeyId, intendedAction: "REGISTER" });
    if (
      challenge.audience !== REGISTRATION_AUDIENCE ||
      challenge.intendedAction !== "REGISTER" ||
      challenge.protocolVersion !== PROTOCOL_VERSION ||
      core.isExpired(challenge.expiresAt)
    ) {
      throw new Error("RUNTIME_IDENTITY_CHALLENGE_INVALID");
    }
    return controlPlane.proveRegistration(scope, {
      ...metadata,
      challengeId: challenge.challengeId,
      nonce: challenge.nonce,
      publicKey,
      keyAlgorithm,
      signature: await identity.sign(challenge.signingPayload),
      machineInstallationId,
      processBootId,
      platformCode: core.options.platform === "macos" ? "MACOS" : "WINDOWS",
      protocolVersion: PROTOCOL_VERSION,
    });
  };
  // Only a transient failure earns the second attempt, and its failure is final.
  const registration = await prove().catch((error: unknown) => {
    if (!isTransient(error)) throw error;
    return prove();
  });
  // A registration carrying another boot id would be treated as an earlier boot's by the rest of
  // the code, so it is refused before it can be saved.
  if (!core.isCurrentBoot(registration)) throw new Error("RUNTIME_REGISTRATION_BOOT_MISMATCH");
  return registration;
}

/** A new boot never heartbeats for an earlier boot's registration: that one must end first. */
async function preparePreviousRegistration(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  previous: RuntimeRegistrationSecret,
): Promise<void> {
  if (isTerminal(previous)) return;
  // The stored readiness may be out of date: the server may have ended the registration since the
  // last save.
  const reconciled = await core.reconcileRegistrationSnapshot(scope, previous);
  if (isTerminal(reconciled)) return;
  const isHeld = ({ registration, activeLeaseCount }: DrainResult) =>
    registration.summary.readiness === "DRAINING" && activeLeaseCount > 0;
  let drained = await drainWithCasReconcile(core, scope, reconciled);
  if (isHeld(drained)) {
    // The worker reached the control plane only through the process that has ended: it can report nothing any more.
    await core.controlPlane.endLostLeases(scope, drained.registration).catch(() => undefined);
    // This answer decides whether leases remain, which is why a failure to end them is ignored
    // above.
    drained = await drainWithCasReconcile(core, scope, drained.registration);
  }
  // Leases still counted get their own error, apart from any other drain that did not end.
  if (isHeld(drained)) throw new Error("RUNTIME_REGISTRATION_PREVIOUS_BOOT_ACTIVE_LEASES");
  const { registration } = drained;
  if (!isTerminal(registration)) throw new Error("RUNTIME_REGISTRATION_PREVIOUS_BOOT_DRAIN_NOT_TERMINAL");
}

/** "DRAINING" never returns to "READY". True when the drain has ended and a new proof may follow. */
async function resumeInterruptedCurrentDrain(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  draining: RuntimeRegistrationSecret,
): Promise<boolean> {
  const result = await drainWithCasReconcile(core, scope, draining);
  const { registration } = result;
  core.publishRegistration(registration);
  if (isTerminal(registration)) {
    // The record has to go before the new proof, or a later load would find the ended registration
    // again.
    await core.discardRegistration(scope, registration);
    return true;
  }
  // From here on leases must still be active, so the registration is kept alive and no new proof
  // follows.
  requireActiveDrainingRegistration(core, result);
  await heartbeatCycle(core, scope, registration);
  return false;
}

/** Resumes or ends the stored registration. True when a new proof is due. */
async function settleStoredRegistration(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  stored: RuntimeRegistrationSecret,
): Promise<boolean> {
  try {
    if (!core.isCurrentBoot(stored)) {
      await preparePreviousRegistration(core, scope, stored);
      // The old record is not discarded here; it stays stored until registerCurrent saves the new
      // one.
      return true;
    }
    const registration = await core.reconcileRegistrationSnapshot(scope, stored);
    const { readiness } = registration.summary;
    // The await keeps a rejection inside this try, so a registration that vanishes during the
    // drain reaches the catch below.
    if (readiness === "DRAINING") return await resumeInterruptedCurrentDrain(core, scope, registration);
    if (!isTerminal(registration)) {
      if (heartbeatEligible(readiness)) await heartbeatCycle(core, scope, registration);
      return false;
    }
    // Among the terminal states, only a revocation is recorded as a loss.
    if (readiness === "REVOKED") core.takeovers.lost(registration.summary.registrationId);
    // Giving way leaves the stored record in place and asks for no new proof, so this desktop does
    // not register again.
    if (core.takeovers.givesWay) {
      core.fail(TAKEN_OVER);
      return false;
    }
  } catch (error) {
    if (!isRegistrationNotFound(error)) throw error;
    // Also reached from the drain of an earlier boot: a registration the server does not know
    // needs no draining.
    core.takeovers.lost(stored.summary.registrationId);
  }
  await core.discardRegistration(scope, stored);
  return true;
}

/** Registers the held scope. Failures are published, not thrown. */
export async function registerCurrent(core: SupervisorCore): Promise<void> {
  const { scope } = core;
  if (!scope) return;
  // The proof sends "WINDOWS" for every platform other than "macos", so an unsupported one has to
  // end here.
  if (core.options.platform === "unsupported") return core.fail("RUNTIME_IDENTITY_PLATFORM_UNSUPPORTED");
  if (core.takeovers.givesWay) return core.fail(TAKEN_OVER);
  core.publishState("REGISTERING", scope);
  try {
    const stored = await core.loadRegistration(scope);
    // False means the stored registration was resumed or a failure was published; either way
    // nothing more is due.
    if (stored && !(await settleStoredRegistration(core, scope, stored))) return;
    const registration = await retryRegistrationProof(core, scope);
    // A new proof must start at "REGISTERING"; any other readiness before the first heartbeat is
    // refused.
    if (registration.summary.readiness !== "REGISTERING") {
      throw new Error("RUNTIME_REGISTRATION_READY_WITHOUT_HEARTBEAT");
    }
    // Saved before it is published and before the heartbeat, so the record exists by the time a
    // timer beat loads it.
    await core.registrations.save(scope, registration);
    core.publishRegistration(registration);
    await heartbeatCycle(core, scope, registration);
  } catch (error) {
    core.fail(failureCode(error, "RUNTIME_IDENTITY_REGISTRATION_FAILED"));
  }
}

/** Brings the held registration in line with the server's view of it. */
export async function reconcileCurrentSnapshot(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
): Promise<void> {
  const stored = await core.loadRegistration(scope);
  if (!stored) return registerCurrent(core);
  try {
    const registration = await core.reconcileRegistrationSnapshot(scope, stored);
    const { readiness } = registration.summary;
    if (!core.isCurrentBoot(registration)) {
      await preparePreviousRegistration(core, scope, registration);
      await registerCurrent(core);
    } else if (readiness === "DRAINING") {
      if (await resumeInterruptedCurrentDrain(core, scope, registration)) await registerCurrent(core);
    } else if (!heartbeatEligible(readiness)) {
      // The registration has ended, so beating stops. A failure is published only when this
      // desktop gives way to a takeover.
      core.heartbeat.stop();
      if (core.takeovers.givesWay) core.fail(TAKEN_OVER);
    } else if (readiness === "READY") {
      // A ready registration can wait for the next interval. Other eligible states get a heartbeat
      // at once, in the branch below.
      scheduleHeartbeat(core, scope);
    } else {
      await heartbeatCycle(core, scope, registration);
    }
  } catch (error) {
    if (isRegistrationNotFound(error)) {
      core.takeovers.lost(stored.summary.registrationId);
      // Discarded first, so that registerCurrent finds no record and goes straight to a new proof.
      await core.discardRegistration(scope, stored);
      return registerCurrent(core);
    }
    core.publishHeartbeatFailure(scope, error);
    // The failure count is not raised here. At a count of 0 the delay is the first of the list,
    // 1000 ms by default.
    if (isTransient(error)) scheduleHeartbeat(core, scope, core.heartbeat.backoffDelay);
    else core.heartbeat.stop();
  }
}
