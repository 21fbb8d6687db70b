import type { ExecutionLocationRollout } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type { RuntimeIdentityPlatform } from "../../shared/runtimeIdentity/snapshot.ts";

/** Executions may only run on the requester's own desktop, whether or not this desktop can serve them. */
export const desktopRequesterPolicySelected = (rollout: ExecutionLocationRollout | undefined): boolean =>
  rollout?.mode === "REQUESTER_RUNTIME_CV_AGENT_ONLY";

/** Only then does the desktop register and issue origin assertions. */
export function desktopRequesterV2Enabled(
  rollout: ExecutionLocationRollout | undefined,
  platform: RuntimeIdentityPlatform,
): boolean {
  if (!rollout || !desktopRequesterPolicySelected(rollout)) return false;
  const platformReady = {
    macos: rollout.macosDesktopV2Ready,
    windows: rollout.windowsDesktopV2Ready,
    unsupported: false,
  }[platform];
  return (
    platformReady &&
    rollout.identityV2Enabled &&
    rollout.executionSpecV2Enabled &&
    rollout.requesterPolicyEnforced
  );
}
