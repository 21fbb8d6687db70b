import type { RuntimeRegistrationMetadata } from "@corvane/client-sdk/runtimeIdentity/metadata.ts";
import {
  isTerminalReadiness,
  type RegistrationReadiness,
} from "@corvane/client-sdk/runtimeIdentity/readiness.ts";
import type {
  RegistrationHeartbeatAck,
  RuntimeRegistrationView,
} from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type {
  DesktopRuntimeIdentitySnapshot,
  RuntimeIdentityPlatform,
} from "../../shared/runtimeIdentity/snapshot.ts";
import type { RuntimeRegistrationSummary } from "./secrets.ts";

type State = DesktopRuntimeIdentitySnapshot["state"];

const STATE_BY_READINESS: Readonly<Record<RegistrationReadiness, State>> = {
  REGISTERING: "REGISTERING",
  READY: "READY",
  OFFLINE: "DEGRADED",
  DRAINING: "DRAINING",
  DRAINED: "STOPPED",
  REAUTH_REQUIRED: "REAUTH_REQUIRED",
  INCOMPATIBLE: "VERSION_INCOMPATIBLE",
  CAPABILITY_MISSING: "DEGRADED",
  REVOKED: "STOPPED",
};

export const heartbeatEligible = (readiness: RegistrationReadiness): boolean =>
  !isTerminalReadiness(readiness) && readiness !== "REAUTH_REQUIRED";

export const heartbeatMetadataFor = (
  readiness: RegistrationReadiness,
  metadata: RuntimeRegistrationMetadata,
): RuntimeRegistrationMetadata => (readiness === "DRAINING" ? { ...metadata, availableSlots: 0 } : metadata);

export function registrationSnapshot(
  platform: RuntimeIdentityPlatform,
  processBootId: string,
  summary: RuntimeRegistrationSummary,
): DesktopRuntimeIdentitySnapshot {
  const { workspaceId, logicalRuntimeId, registrationId, readiness, credentialGeneration, resourceVersion } =
    summary;
  return {
    state: STATE_BY_READINESS[readiness],
    platform,
    processBootId,
    workspaceId,
    logicalRuntimeId,
    registrationId,
    readiness,
    credentialGeneration,
    ...(resourceVersion !== undefined && { resourceVersion }),
  };
}

/** The state that a failure is published as. */
export function ownershipState(code: string): State {
  if (/OWNERSHIP|SCOPE_CONFLICT|PROCESS_CONFLICT/.test(code)) return "OWNERSHIP_CONFLICT";
  if (/REAUTH|SESSION_REQUIRED|AUTH_REQUIRED|TOKEN_INVALID|UNAUTHORIZED|HTTP_401/.test(code)) {
    return "REAUTH_REQUIRED";
  }
  return /INCOMPATIBLE|VERSION/.test(code) ? "VERSION_INCOMPATIBLE" : "FAILED";
}

export function mergeRegistrationView(
  previous: RuntimeRegistrationSummary,
  view: RuntimeRegistrationView,
): RuntimeRegistrationSummary {
  if (
    view.registrationId !== previous.registrationId ||
    view.logicalRuntimeId !== previous.logicalRuntimeId ||
    view.processBootId !== previous.processBootId
  ) {
    throw new Error("RUNTIME_REGISTRATION_VIEW_SCOPE_MISMATCH");
  }
  if (view.credentialGeneration !== previous.credentialGeneration) {
    throw new Error("RUNTIME_REGISTRATION_CREDENTIAL_GENERATION_MISMATCH");
  }
  if (view.resourceVersion < (previous.resourceVersion ?? 0)) {
    throw new Error("RUNTIME_REGISTRATION_RESOURCE_VERSION_REGRESSION");
  }
  return { ...previous, readiness: view.readiness, resourceVersion: view.resourceVersion };
}

export const acknowledges = (ack: RegistrationHeartbeatAck, summary: RuntimeRegistrationSummary): boolean =>
  ack.registrationId === summary.registrationId &&
  ack.logicalRuntimeId === summary.logicalRuntimeId &&
  ack.credentialGeneration === summary.credentialGeneration;

/** A lower version is accepted here: an acknowledgement is the control plane's current state. */
export function mergeHeartbeatAck(
  previous: RuntimeRegistrationSummary,
  ack: RegistrationHeartbeatAck,
): RuntimeRegistrationSummary {
  if (!acknowledges(ack, previous)) throw new Error("RUNTIME_REGISTRATION_HEARTBEAT_SCOPE_MISMATCH");
  return { ...previous, readiness: ack.readiness, resourceVersion: ack.resourceVersion };
}

export function requireResourceVersion({ resourceVersion }: RuntimeRegistrationSummary): number {
  if (resourceVersion === undefined) throw new Error("RUNTIME_REGISTRATION_RESOURCE_VERSION_UNAVAILABLE");
  return resourceVersion;
}
