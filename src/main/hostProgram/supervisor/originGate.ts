/*
 * Decides from the known policy whether a request gets an origin assertion, goes out without one,
 * or is refused. It has to run inside the supervisor's queue, as its checks hold only while no
 * reconcile changes identity or binding.
 */
import { desktopRequesterPolicySelected, desktopRequesterV2Enabled } from "../../runtimeIdentity/policy.ts";
import type { OriginAssertionConsumer } from "../executionOrigin.ts";
import { isForeignBinding } from "../snapshot.ts";
import type { SupervisorCore } from "./core.ts";

/** Lends an origin assertion. Only under the legacy policy, with its host bound, does `consume` get none. */
export async function gateOriginAssertion<Result>(
  { daemon, identity, status }: SupervisorCore,
  workspaceId: string,
  requestIntentDigest: string,
  consume: OriginAssertionConsumer<Result>,
): Promise<Result> {
  const rollout = identity.currentExecutionLocationRollout(workspaceId);
  if (!rollout) throw new Error("EXECUTION_LOCATION_POLICY_UNAVAILABLE");
  const { state, platform, failureCode } = identity.snapshot();
  if (desktopRequesterV2Enabled(rollout, platform)) {
    return identity.withOriginAssertion(workspaceId, requestIntentDigest, consume);
  }
  // The requester policy applies but can't be used here, for example with macosDesktopV2Ready
  // false. Falling through would send the request without an assertion.
  if (desktopRequesterPolicySelected(rollout))
    throw new Error(failureCode ?? "DESKTOP_RUNTIME_IDENTITY_V2_DISABLED");
  // The legacy path requires that the runtime identity has been shut down, so the two are not
  // active together.
  if (state !== "STOPPED") throw new Error(failureCode ?? "DESKTOP_HOST_LEGACY_V1_IDENTITY_DRAIN_FAILED");
  const active = status.activeBinding;
  // Supervisor and worker must agree on the workspace. With no active binding the first comparison
  // already fails.
  if (active?.workspaceId !== workspaceId || isForeignBinding(daemon.snapshot().binding, active)) {
    throw new Error("DESKTOP_HOST_LEGACY_V1_NOT_READY");
  }
  return consume();
}
