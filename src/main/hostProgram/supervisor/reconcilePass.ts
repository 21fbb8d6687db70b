/** One attempt to bring identity and worker to the desired binding. */
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { DesktopRuntimeIdentitySnapshot } from "../../../shared/runtimeIdentity/snapshot.ts";
import { desktopRequesterPolicySelected, desktopRequesterV2Enabled } from "../../runtimeIdentity/policy.ts";
import type { ReconcileAction } from "../manager/hostManager.ts";
import {
  isForeignBinding,
  isRunning,
  isStarted,
  mayBeRunning,
  sameBinding,
  type DesktopHostSnapshot,
  type HostBinding,
} from "../snapshot.ts";
import type { Checkpoint, SupervisorCore } from "./core.ts";
import { availabilityFailure, requireHealthyDaemon } from "./failures.ts";

const IDENTITY_NOT_READY = "DESKTOP_RUNTIME_IDENTITY_NOT_READY";

export interface ReconcileRequest {
  readonly state: DesktopAuthState;
  readonly action: ReconcileAction;
  readonly check: Checkpoint;
}

/**
 * Both fields count: an identity in state READY can still have the readiness DRAINING.
 */
const isReady = ({ state, readiness }: DesktopRuntimeIdentitySnapshot) =>
  state === "READY" && readiness === "READY";

/**
 * A failed worker throws its own code first; the given code is for one that is healthy but still
 * up.
 */
function requireStopped(snapshot: DesktopHostSnapshot, failureCode: string): void {
  requireHealthyDaemon(snapshot);
  if (isStarted(snapshot) || isRunning(snapshot)) throw new Error(failureCode);
}

/** Stops what must not go on: a worker of an older boot, and on a restart any worker. */
async function clearTheWay(
  { daemon, identity, status }: SupervisorCore,
  { action, check }: ReconcileRequest,
  desired: HostBinding,
): Promise<DesktopHostSnapshot> {
  let observed = await daemon.inspect();
  check();
  const before = identity.snapshot();
  // A worker without a requester runtime is not stale. It has to go before the identity is
  // reconciled, since its registration belongs to another boot.
  if (observed.requesterRuntime && observed.requesterRuntime.processBootId !== before.processBootId) {
    status.transition("DRAINING", "STALE_REQUESTER_DAEMON_STOP_STARTED");
    observed = await daemon.shutdown();
    check();
    requireStopped(observed, "DESKTOP_RUNTIME_STALE_DAEMON_STOP_FAILED");
  }
  // Either side may still hold the old binding, so worker, supervisor and identity are all
  // compared. An identity without a workspace, as on a first start, is no rebinding. This changes
  // just the reported status and stops nothing.
  const isRebinding =
    isForeignBinding(observed.binding, desired) ||
    isForeignBinding(status.activeBinding, desired) ||
    (before.workspaceId !== undefined && before.workspaceId !== desired.workspaceId);
  if (isRebinding) status.transition("REBINDING", "REBIND_STARTED");
  if (action !== "restart") return observed;

  // The code contains CONTROL_DENIED and so counts as permanent: trying again would not hand over
  // control.
  if (observed.state === "externally-managed") throw new Error("DESKTOP_HOST_EXTERNAL_CONTROL_DENIED");
  status.transition("DRAINING", "RESTART_DRAIN_STARTED");
  // A failed identity drain is ignored, because the worker must be stopped in any case.
  await identity.prepareForSessionEnd().catch(() => undefined);
  check();
  const stopped = await daemon.shutdown();
  check();
  return requireHealthyDaemon(stopped);
}

async function handOffRegistration(
  { daemon, identity, status }: SupervisorCore,
  { state, action, check }: ReconcileRequest,
  desired: HostBinding,
): Promise<DesktopHostSnapshot> {
  try {
    // The worker is started inside the callback, while the registration is lent. The check comes
    // first because an interrupt may have arrived during the wait for it.
    return await identity.withDaemonRegistration(desired.workspaceId, (registration) => {
      check();
      return daemon.reconcileRequesterRuntime(state, registration, action);
    });
  } catch (failure) {
    // After an interruption this throws in place of the failure, so the code below neither reports
    // a fault nor stops the worker.
    check();
    status.transition("DEGRADED", "IDENTITY_HANDOFF_FAILED", { failureCode: status.codeOf(failure) });
    // A worker left over from a failed handoff may hold a registration that is no longer good. If
    // the stop fails as well, its error replaces the first one.
    if (mayBeRunning(daemon.snapshot())) requireHealthyDaemon(await daemon.shutdown());
    throw failure;
  }
}

function requireReadyRequesterWorker(
  { requesterRuntime: worker }: DesktopHostSnapshot,
  identity: DesktopRuntimeIdentitySnapshot,
  desired: HostBinding,
): void {
  // All four must agree. A worker with the right workspace but another boot or registration would
  // run under an identity that is not the current one.
  const shared = ["workspaceId", "registrationId", "processBootId", "logicalRuntimeId"] as const;
  const matches = worker && shared.every((key) => worker[key] === identity[key]);
  if (!matches || !isReady(identity) || identity.workspaceId !== desired.workspaceId) {
    throw new Error("DESKTOP_RUNTIME_REQUESTER_DAEMON_NOT_READY");
  }
}

export async function reconcileOnce(
  core: SupervisorCore,
  request: ReconcileRequest,
  desired: HostBinding,
): Promise<DesktopHostSnapshot> {
  const { daemon, identity, status } = core;
  const { state, action, check } = request;
  const observed = await clearTheWay(core, request, desired);

  status.transition("REGISTERING_IDENTITY", "IDENTITY_RECONCILE_STARTED");
  // A rejection is not passed on. The identity's snapshot tells what went wrong, and the branches
  // below choose between keeping the worker, stopping it and going on without the identity.
  const registered = await identity.reconcile(state).catch(() => identity.snapshot());
  check();
  const { failureCode } = registered;
  const rollout = identity.currentExecutionLocationRollout(desired.workspaceId);
  // False for a legacy policy and also for a requester identity that is not ready yet; the policy
  // test further down tells the two apart.
  const isRequesterV2 = desktopRequesterV2Enabled(rollout, registered.platform) && isReady(registered);

  const isServing = observed.state === "running" && sameBinding(observed.binding, desired);
  // Only a running worker with the desired binding is worth preserving. After a restart this is
  // the snapshot taken once the worker was shut down.
  const worker = isServing ? observed.requesterRuntime : undefined;
  // The registration must be the same one. Returning here counts as success, so no retry follows
  // and the worker is not started anew.
  if (worker && registered.readiness === "DRAINING" && worker.registrationId === registered.registrationId) {
    // The worker finishes its executions; the server refuses its new claims.
    status.transition("DRAINING", "ACTIVE_LEASES_PRESERVED");
    return observed;
  }
  const isOutage = registered.state === "DEGRADED" && availabilityFailure(failureCode ?? "");
  const isOwnWorker =
    worker?.processBootId === registered.processBootId && worker.workspaceId === desired.workspaceId;
  // An outage of the control plane is no reason to stop running executions.
  if (action === "reconcile" && isOutage && isOwnWorker) throw new Error(failureCode);

  // Without a policy, or with a requester policy whose identity can't be used, no worker may run.
  // A legacy policy passes.
  if (!rollout || (desktopRequesterPolicySelected(rollout) && !isRequesterV2)) {
    if (mayBeRunning(daemon.snapshot())) {
      requireStopped(await daemon.shutdown(), "DESKTOP_RUNTIME_UNAVAILABLE_DAEMON_STOP_FAILED");
    }
    // The identity's own code comes first as the most precise. Without one, a known policy means
    // that the identity is not ready, and an unknown policy is itself the failure.
    throw new Error(failureCode ?? (rollout ? IDENTITY_NOT_READY : "EXECUTION_LOCATION_POLICY_UNAVAILABLE"));
  }
  // Under the legacy policy the worker does not depend on the identity, so a problem there is
  // reported and the start goes on.
  if (!isRequesterV2 && registered.state !== "STOPPED") {
    status.transition("DEGRADED", "IDENTITY_NON_BLOCKING_FALLBACK", {
      failureCode: failureCode ?? IDENTITY_NOT_READY,
    });
  }

  status.transition("STARTING_DAEMON", "DAEMON_RECONCILE_STARTED");
  // A restart becomes a plain start on the legacy path, since the old worker has already been shut
  // down. The requester path gets the action itself.
  const result = isRequesterV2
    ? await handOffRegistration(core, request, desired)
    : await daemon[action === "reconcile" ? "reconcile" : "start"](state);
  check();
  requireHealthyDaemon(result);
  // Counts as permanent through BINDING_MISMATCH, so a worker bound elsewhere is not tried again.
  if (isForeignBinding(result.binding, desired)) throw new Error("DESKTOP_HOST_SUPERVISOR_BINDING_MISMATCH");
  // Takes a new identity snapshot, because the handoff may have changed it since the reconcile. A
  // result that is not running is returned without this test.
  if (isRequesterV2 && isRunning(result)) requireReadyRequesterWorker(result, identity.snapshot(), desired);
  return result;
}
