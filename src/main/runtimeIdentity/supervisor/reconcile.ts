import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import { failureCode, isTransient } from "../errors.ts";
import { desktopRequesterV2Enabled } from "../policy.ts";
import { runtimeScopeFromAuthState, type RuntimeIdentityScope } from "../scope.ts";
import type { SupervisorCore } from "./core.ts";
import { stopCurrent, type StopReason } from "./drain.ts";
import { reconcileCurrentSnapshot, registerCurrent } from "./registration.ts";

/** Drains the held scope and then holds the given one. False when the drain failed. */
async function switchScope(core: SupervisorCore, scope: RuntimeIdentityScope, reason: StopReason) {
  await stopCurrent(core, reason);
  if (core.snapshot.state !== "STOPPED") return false;
  core.scope = scope;
  return true;
}

/** The second stop drains a record of the new scope that an earlier boot left behind. */
const drainAll = async (core: SupervisorCore, scope: RuntimeIdentityScope, reason: StopReason) =>
  (await switchScope(core, scope, reason)) && switchScope(core, scope, reason);

async function readPolicy(
  core: SupervisorCore,
  scope: RuntimeIdentityScope,
): Promise<SupervisorCore["policy"]> {
  try {
    return {
      scope,
      rollout: Object.freeze({ ...(await core.controlPlane.executionLocationRollout(scope)) }),
    };
  } catch (error) {
    if (isTransient(error) && core.holds(scope)) {
      core.publishHeartbeatFailure(scope, error);
    } else {
      core.heartbeat.stop();
      core.fail(failureCode(error, "EXECUTION_LOCATION_POLICY_UNAVAILABLE"));
    }
    return undefined;
  }
}

/** Follows the signed-in state and the workspace's policy, with at most one registration alive. */
export async function reconcile(core: SupervisorCore, state: DesktopAuthState): Promise<void> {
  const scope = runtimeScopeFromAuthState(state);
  core.policy = undefined;
  if (!scope) return stopCurrent(core, "AUTHENTICATION_ENDED");
  if (core.scope && core.scope.actorId !== scope.actorId) {
    // This session cannot reach the other account's registration; its record waits for that account.
    core.heartbeat.stop();
    core.releaseScope();
  }
  const policy = await readPolicy(core, scope);
  if (!policy) return;
  core.policy = policy;
  const { platform, v2RuntimeFailureCode } = core.options;
  if (!desktopRequesterV2Enabled(policy.rollout, platform)) {
    if (await drainAll(core, scope, "REQUESTER_V2_DISABLED")) core.publishState("STOPPED", scope);
    else core.policy = undefined;
  } else if (v2RuntimeFailureCode !== undefined) {
    if (await drainAll(core, scope, "REQUESTER_V2_RUNTIME_UNAVAILABLE")) core.fail(v2RuntimeFailureCode);
  } else if (core.holds(scope)) {
    await (core.snapshot.state === "STOPPED" ? registerCurrent(core) : reconcileCurrentSnapshot(core, scope));
  } else if (await switchScope(core, scope, "RUNTIME_SCOPE_CHANGED")) {
    await registerCurrent(core);
  }
}
