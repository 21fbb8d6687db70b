/*
 * Keeps the held registration alive with a chain of single heartbeats. The timer fires into the
 * core's serialized queue, the beat loads the stored record, and the cycle sends it, saves the
 * acknowledgement and arms the next beat or stops the chain. The timer's epoch ties this together:
 * work that began under an older epoch must neither publish a success nor arm the timer.
 */
import { isCasConflict, isRegistrationNotFound, isTransient } from "../errors.ts";
import { heartbeatEligible, heartbeatMetadataFor, mergeHeartbeatAck } from "../readiness.ts";
import type { RuntimeIdentityScope } from "../scope.ts";
import type { RuntimeRegistrationSecret } from "../secrets.ts";
import type { SupervisorCore } from "./core.ts";

export function scheduleHeartbeat(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  delayMs = core.options.heartbeatIntervalMs,
): void {
  if (!core.holds(scope)) return;
  const beat = async (epoch: number) => {
    // The beat may have waited in the queue behind a stop or a change of scope.
    if (epoch !== core.heartbeat.epoch || !core.holds(scope)) return;
    const registration = await core.loadRegistration(scope);
    if (registration && core.isCurrentBoot(registration)) await heartbeatCycle(core, scope, registration);
    else core.heartbeat.stop();
  };
  // Failures have been published, and nobody waits for a timer.
  core.heartbeat.arm(delayMs, (epoch) => void core.serialize(() => beat(epoch)).catch(() => undefined));
}

/** Whether a heartbeat whose response was lost has reached the server all the same. */
async function wasAccepted(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  registration: RuntimeRegistrationSecret,
): Promise<boolean> {
  try {
    const { summary } = await core.reconcileRegistrationSnapshot(scope, registration);
    // A missing version counts as -1, so going from none to 0 is progress, while none to none is
    // not.
    const before = registration.summary.resourceVersion ?? -1;
    return heartbeatEligible(summary.readiness) && (summary.resourceVersion ?? -1) > before;
  } catch {
    // If the server cannot be asked, the heartbeat counts as failed.
    return false;
  }
}

/** Sends one heartbeat and arms or stops the timer. Failures are published, not thrown. */
export async function heartbeatCycle(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  stored: RuntimeRegistrationSecret,
): Promise<void> {
  const { heartbeat: timer } = core;
  // Captured before the first await, to be compared after each request.
  const { epoch } = timer;
  const isCurrent = () => epoch === timer.epoch && core.holds(scope);
  if (!isCurrent()) return;
  let registration = stored;
  try {
    const identity = await core.machineIdentities.loadOrCreate(scope);
    const metadata = await core.readMetadata();
    const send = () => {
      // A desktop whose policy is not confirmed announces no capacity.
      const announced = heartbeatMetadataFor(
        core.policy ? registration.summary.readiness : "DRAINING",
        metadata,
      );
      return core.controlPlane.heartbeat(scope, registration, identity, announced);
    };
    // The closure reads the outer variable, so the second send carries the reconciled record. A
    // second conflict falls through to the outer catch.
    const ack = await send().catch(async (error: unknown) => {
      if (!isCasConflict(error)) throw error;
      registration = await core.reconcileRegistrationSnapshot(scope, registration);
      return send();
    });
    registration = await core.saveSummary(scope, registration, mergeHeartbeatAck(registration.summary, ack));
    // The acknowledgement is saved even when a stop has overtaken the cycle; only publishing and
    // arming are skipped.
    if (!isCurrent()) return;
    timer.failures = 0;
    core.publishRegistration(
      registration,
      core.policy ? undefined : { state: "DEGRADED", failureCode: "EXECUTION_LOCATION_POLICY_UNAVAILABLE" },
    );
    if (heartbeatEligible(ack.readiness)) scheduleHeartbeat(core, scope);
    else timer.stop();
  } catch (error) {
    if (isRegistrationNotFound(error)) {
      // Read before the record is discarded. A cycle already overtaken must not register again.
      const wasCurrent = isCurrent();
      core.takeovers.lost(registration.summary.registrationId);
      await core.discardRegistration(scope, registration);
      if (wasCurrent && core.holds(scope)) await core.register();
      return;
    }
    // The server may have taken the heartbeat although the answer got lost. That counts as success
    // and returns to the normal interval.
    if (isTransient(error) && (await wasAccepted(core, scope, registration))) {
      timer.failures = 0;
      return scheduleHeartbeat(core, scope);
    }
    core.publishHeartbeatFailure(scope, error);
    if (!isTransient(error) || !isCurrent()) return timer.stop();
    timer.failures += 1;
    scheduleHeartbeat(core, scope, timer.backoffDelay);
  }
}

/**
 * Runs a heartbeat cycle now, since heartbeats carry the metadata, instead of waiting for the
 * timer.
 */
export async function refreshRuntimeMetadata(core: SupervisorCore): Promise<void> {
  const { scope } = core;
  const registration = scope && (await core.loadRegistration(scope));
  if (registration && core.isCurrentBoot(registration) && heartbeatEligible(registration.summary.readiness)) {
    await heartbeatCycle(core, scope, registration);
  }
}
