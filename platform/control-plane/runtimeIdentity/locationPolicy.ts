import type { ExecutionLocationPolicy } from "@corvane/client-sdk/runtimeIdentity/records.ts";

/** Every workspace runs its agents on the requester's own desktop. */
export const EXECUTION_LOCATION_POLICY: ExecutionLocationPolicy = {
  mode: "REQUESTER_RUNTIME_CV_AGENT_ONLY",
  crossComputerSupported: false,
  rollout: {
    identityV2Enabled: true,
    executionSpecV2Enabled: true,
    macosDesktopV2Ready: true,
    windowsDesktopV2Ready: true,
    unattendedV2Ready: true,
    inheritedExecutionV2Ready: true,
    requesterPolicyEnforced: true,
    version: 1,
  },
};
