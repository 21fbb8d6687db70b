/*
 * Ends a registration in steps that let active leases finish. A stop first brings the stored
 * record in line with the server, then sends drain requests and heartbeats in turn until the
 * readiness is terminal or the shared deadline passes. Each step returns the record it saved, and
 * the next step must use that one, because requests carry the resource version of its summary.
 * Retiring an idle workspace uses the same drain step but does not wait for leases, and a forced
 * revocation skips draining altogether.
 */
import { isTerminalReadiness } from "@corvane/client-sdk/runtimeIdentity/readiness.ts";
import type { RuntimeRegistrationView } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { failureCode, isCasConflict, isRegistrationNotFound } from "../errors.ts";
import type { MachineIdentity } from "../ports.ts";
import {
  acknowledges,
  heartbeatMetadataFor,
  mergeHeartbeatAck,
  mergeRegistrationView,
  requireResourceVersion,
} from "../readiness.ts";
import type { RuntimeIdentityScope } from "../scope.ts";
import type { RuntimeRegistrationSecret } from "../secrets.ts";
import type { SupervisorCore } from "./core.ts";
import { heartbeatCycle } from "./heartbeat.ts";
import { beforeDrainDeadline, drainTimeout, retryTransient } from "./timing.ts";

/**
 * Becomes the tail of the fallback failure code: "SESSION_END" gives
 * "RUNTIME_REGISTRATION_DRAIN_SESSION_END".
 */
export type StopReason =
  | "APPLICATION_QUIT"
  | "AUTHENTICATION_ENDED"
  | "REQUESTER_V2_DISABLED"
  | "REQUESTER_V2_RUNTIME_UNAVAILABLE"
  | "RUNTIME_SCOPE_CHANGED"
  | "SESSION_END";

export interface DrainResult {
  /** As saved, with the server's view merged in. */
  readonly registration: RuntimeRegistrationSecret;
  /**
   * Taken from the drain response, or 0 when a reconcile found the registration already terminal.
   */
  readonly activeLeaseCount: number;
}

export const isTerminal = ({ summary }: RuntimeRegistrationSecret): boolean =>
  isTerminalReadiness(summary.readiness);

/** Closes the registration to new claims, recovering once from a version conflict. */
export async function drainWithCasReconcile(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  stored: RuntimeRegistrationSecret,
  deadline?: number,
): Promise<DrainResult> {
  const { options, controlPlane } = core;
  const send = ({ summary }: RuntimeRegistrationSecret) => {
    // Read on every call, so the send after a conflict carries the reconciled version and not the
    // refused one.
    const version = requireResourceVersion(summary);
    const drain = () => controlPlane.drain(scope, summary.registrationId, version);
    // The number of delays is also the number of retries: the default [100, 300] allows two.
    return retryTransient(options, drain, options.retryDelaysMs.length, deadline);
  };
  let registration = stored;
  let view: RuntimeRegistrationView;
  try {
    view = await send(registration);
  } catch (error) {
    // Just the first send is covered. A second conflict, from the send below, reaches the caller.
    if (!isCasConflict(error)) throw error;
    registration = await core.reconcileRegistrationSnapshot(scope, registration, deadline);
    // Someone else has ended it in the meantime, so no second request is sent.
    if (isTerminal(registration)) return { registration, activeLeaseCount: 0 };
    view = await send(registration);
  }
  return {
    registration: await core.saveView(scope, registration, view),
    activeLeaseCount: view.activeLeaseCount,
  };
}

/** A drain that has not ended must be waiting for leases of this boot. */
export function requireActiveDrainingRegistration(
  core: SupervisorCore,
  { registration, activeLeaseCount }: DrainResult,
): void {
  // Callers rule out a terminal registration first, since the readiness check below would reject
  // it.
  if (!core.isCurrentBoot(registration)) throw new Error("RUNTIME_REGISTRATION_DRAIN_PROCESS_BOOT_MISMATCH");
  // "DRAINING" with no lease left is a contradiction, because such a drain should have come back
  // terminal.
  if (registration.summary.readiness !== "DRAINING" || activeLeaseCount < 1) {
    throw new Error("RUNTIME_REGISTRATION_DRAIN_STATE_INVALID");
  }
}

/** Keeps the credential alive for the active leases while announcing no capacity. */
async function heartbeatDrainingRegistration(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  stored: RuntimeRegistrationSecret,
  identity: MachineIdentity,
  deadline: number,
): Promise<RuntimeRegistrationSecret> {
  const { options, controlPlane } = core;
  const attempt = async (registration: RuntimeRegistrationSecret) => {
    const { summary } = registration;
    // Matters for the second attempt: the reconcile before it may have found the registration
    // ended.
    if (isTerminal(registration)) return registration;
    if (summary.readiness !== "DRAINING") throw new Error("RUNTIME_REGISTRATION_DRAIN_STATE_INVALID");
    const metadata = await beforeDrainDeadline(options, () => core.readMetadata(), deadline);
    const send = () =>
      controlPlane.heartbeat(scope, registration, identity, heartbeatMetadataFor("DRAINING", metadata));
    const ack = await retryTransient(options, send, options.retryDelaysMs.length, deadline);
    // Checked before saving, so an acknowledgement for another registration or readiness never
    // reaches the stored record.
    if (!acknowledges(ack, summary) || ack.readiness !== "DRAINING") {
      throw new Error("RUNTIME_REGISTRATION_DRAIN_HEARTBEAT_SCOPE_MISMATCH");
    }
    const updated = await core.saveSummary(scope, registration, mergeHeartbeatAck(summary, ack));
    core.publishRegistration(updated);
    return updated;
  };
  try {
    return await attempt(stored);
  } catch (error) {
    if (!isCasConflict(error)) throw error;
    // Starts over from the reconciled record, once. A further conflict is thrown.
    return attempt(await core.reconcileRegistrationSnapshot(scope, stored, deadline));
  }
}

/** Returns once the registration is terminal. Running out of time never ends in a forced revocation. */
async function drainRegistrationWithinWindow(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
  stored: RuntimeRegistrationSecret,
  deadline: number,
): Promise<void> {
  const { options } = core;
  const drain = async (registration: RuntimeRegistrationSecret) => {
    const result = await drainWithCasReconcile(core, scope, registration, deadline);
    // Published before the check, so the snapshot shows the server's answer even when the check
    // throws.
    core.publishRegistration(result.registration);
    if (!isTerminal(result.registration)) requireActiveDrainingRegistration(core, result);
    return result.registration;
  };
  let registration = await drain(stored);
  if (isTerminal(registration)) return;
  const identity = await beforeDrainDeadline(
    options,
    () => core.machineIdentities.loadOrCreate(scope),
    deadline,
  );
  // With the defaults, 30000 / 5000 gives 6 cycles; an interval of 7000 would give 5, rounded up.
  // resolveOptions keeps the interval within the timeout, so there is at least one.
  const cycles = Math.ceil(options.drainTimeoutMs / options.drainHeartbeatIntervalMs);
  for (let cycle = 0; cycle < cycles; cycle += 1) {
    registration = await heartbeatDrainingRegistration(core, scope, registration, identity, deadline);
    if (isTerminal(registration)) return;
    // The last pause shrinks to the time left: 2000 ms before the deadline it waits 2000, not
    // 5000.
    const pause = () => options.wait(Math.min(options.drainHeartbeatIntervalMs, deadline - options.now()));
    await beforeDrainDeadline(options, pause, deadline);
    // Repeating the drain request is how the end of the last lease is noticed, as a heartbeat
    // accepts no acknowledgement other than "DRAINING".
    registration = await drain(registration);
    if (isTerminal(registration)) return;
  }
  throw drainTimeout();
}

/** Drains the held registration. After a failure the scope stays held, so the next reconcile resumes. */
export async function stopCurrent(core: SupervisorCore, reason: StopReason): Promise<void> {
  // Comes before the first await: it raises the epoch, so a heartbeat cycle begun earlier cannot
  // arm the timer again.
  core.heartbeat.stop();
  const { scope } = core;
  if (!scope) return core.releaseScope();
  const fallback = `RUNTIME_REGISTRATION_DRAIN_${reason}`;
  let registration: RuntimeRegistrationSecret | null;
  try {
    registration = await core.loadRegistration(scope);
  } catch (error) {
    return core.publishState("DEGRADED", scope, failureCode(error, fallback));
  }
  // Without a live registration there is nothing to ask the server.
  if (!registration || isTerminal(registration)) return core.releaseScope();
  core.publishRegistration(registration, { state: "DRAINING" });
  // One deadline for the reconcile and the whole drain window, so a slow reconcile leaves less
  // time for the leases.
  const deadline = core.options.now() + core.options.drainTimeoutMs;
  try {
    // Assigned to the outer variable so that a later failure is published with the reconciled
    // record.
    registration = await core.reconcileRegistrationSnapshot(scope, registration, deadline);
    if (!isTerminal(registration)) await drainRegistrationWithinWindow(core, scope, registration, deadline);
  } catch (error) {
    // A registration the server no longer knows counts as drained: its record is dropped and the
    // scope released.
    if (!isRegistrationNotFound(error)) {
      return core.publishRegistration(registration, {
        state: "DEGRADED",
        failureCode: failureCode(error, fallback),
      });
    }
    await core.discardRegistration(scope, registration);
  }
  core.releaseScope();
}

/** A background workspace gives up its registration only once no lease is active. */
export async function retireIfIdle(core: SupervisorCore, canRetire: () => boolean): Promise<boolean> {
  if (!canRetire()) return false;
  const { scope } = core;
  const stored = scope && (await core.loadRegistration(scope));
  if (!stored) return true;
  const view = await core.controlPlane.registrationSnapshot(scope, stored.summary.registrationId);
  // Asked again because the answer may have changed while the record and the server's view were
  // being read.
  if (view.activeLeaseCount > 0 || !canRetire()) return false;
  const current = stored.withSummary(mergeRegistrationView(stored.summary, view));
  const { registration, activeLeaseCount } = await drainWithCasReconcile(core, scope, current);
  if (activeLeaseCount > 0) {
    // A claim slipped in between the read and the drain.
    await heartbeatCycle(core, scope, registration);
    // The registration is kept, and so is the scope, because the claimed lease still needs its
    // heartbeats.
    return false;
  }
  if (!isTerminal(registration)) return false;
  core.heartbeat.stop();
  core.releaseScope();
  return true;
}

/**
 * Revokes at once, whatever leases are active. There is no retry and no conflict recovery, so any
 * failure reaches the caller. The scope stays held and the timer is left alone.
 */
export async function forceRevoke(core: SupervisorCore, reasonCode: string): Promise<void> {
  const { scope } = core;
  const registration = scope && (await core.loadRegistration(scope));
  if (!registration) return;
  const { summary } = registration;
  const version = requireResourceVersion(summary);
  const view = await core.controlPlane.forceRevoke(scope, summary.registrationId, version, reasonCode);
  core.publishRegistration(await core.saveView(scope, registration, view));
}
