import type { RuntimeToolCapability } from "../../runtimeIdentity/metadata.ts";
import type { RegistrationReadiness } from "../../runtimeIdentity/readiness.ts";
import type {
  ExecutionLocationPolicy,
  IssuedOriginAssertion,
  RegistrationHeartbeatAck,
  RegistrationProofResult,
  RuntimeIdentityChallenge,
  RuntimeRegistrationSnapshotView,
  RuntimeRegistrationView,
} from "../../runtimeIdentity/records.ts";
import {
  assertionRequestSchema,
  challengeRequestSchema,
  deviceProofRequestSchema,
  forceRevokeRequestSchema,
  heartbeatRequestSchema,
  proofRequestSchema,
} from "../../runtimeIdentity/requests.ts";
import { body, entityTag, header, operation } from "../operation.ts";

/** One member's desktop in one workspace. It outlives its registrations, of which each boot makes one. */
export interface LogicalRuntimeRecord {
  readonly logicalRuntimeId: string;
  readonly displayName: string;
  readonly managementMode: "OWNER_MANAGED" | "WORKSPACE_MANAGED";
  /** Of its latest registration, like the fields below. */
  readonly readiness: RegistrationReadiness;
  readonly runnerVersion: string;
  readonly lastHeartbeatAt?: string;
}

export interface RuntimeRegistrationRecord extends RuntimeRegistrationSnapshotView {
  readonly tools: readonly RuntimeToolCapability[];
}

/** With these two a runtime authenticates as its registration, on operations that are otherwise public. */
export const registrationIdHeader = header("X-Corvane-Registration-Id");
export const registrationCredentialHeader = header("X-Corvane-Registration-Credential");

const WORKSPACE = "/v2/tenants/{tenantId}/workspaces/{workspaceId}";
const REGISTRATION = `${WORKSPACE}/runtime-registrations/{registrationId}` as const;
const scope = ["tenantId", "workspaceId"] as const;

export const logicalRuntimeOperations = {
  getExecutionLocationPolicyV2: operation(
    `GET ${WORKSPACE}/execution-location-policy`,
    ...scope,
  ).returns<ExecutionLocationPolicy>(),
  getRuntimeRegistrationSnapshotV2: operation(
    `GET ${REGISTRATION}`,
    ...scope,
    "registrationId",
  ).returns<RuntimeRegistrationRecord>(),
  listOwnLogicalRuntimesV2: operation(`GET ${WORKSPACE}/me/logical-runtimes`, ...scope).returns<
    readonly LogicalRuntimeRecord[]
  >(),
  getOwnDefaultLogicalRuntimeV2: operation(`GET ${WORKSPACE}/me/default-logical-runtime`, ...scope).returns<{
    readonly defaultLogicalRuntimeId?: string;
  }>(),
  /** The caller has just done something on this computer. What starts by itself then goes there by default. */
  noteOwnLogicalRuntimeUseV2: operation(
    `POST ${WORKSPACE}/me/logical-runtimes/{logicalRuntimeId}:note-use`,
    ...scope,
    "logicalRuntimeId",
  ).role("VIEWER"),
};

/**
 * Called only by the runtime identity client, since they carry secrets. Viewers register too: what a
 * member may do is checked by the operation that an assertion accompanies. An API token only sets up devices.
 */
export const registrationOperations = {
  issueRuntimeIdentityChallengeV2: operation(
    `POST ${WORKSPACE}/runtime-identity/challenges`,
    ...scope,
    body(challengeRequestSchema),
  )
    .role("VIEWER")
    .allowPersonalTokens("LOCAL_EXECUTION")
    .returns<RuntimeIdentityChallenge>(),
  proveRuntimeRegistrationV2: operation(
    `POST ${WORKSPACE}/runtime-registrations:prove`,
    ...scope,
    body(proofRequestSchema),
  )
    .role("VIEWER")
    .allowPersonalTokens("LOCAL_EXECUTION")
    .returns<RegistrationProofResult>(),
  heartbeatRuntimeRegistrationV2: operation(
    `POST ${WORKSPACE}/logical-runtimes/{logicalRuntimeId}/registration-heartbeats`,
    ...scope,
    "logicalRuntimeId",
    registrationIdHeader,
    registrationCredentialHeader,
    body(heartbeatRequestSchema),
  )
    .public()
    .returns<RegistrationHeartbeatAck>(),
  drainRuntimeRegistrationV2: operation(`POST ${REGISTRATION}:drain`, ...scope, "registrationId", entityTag)
    .role("VIEWER")
    .returns<RuntimeRegistrationView>(),
  forceRevokeRuntimeRegistrationV2: operation(
    `POST ${REGISTRATION}:force-revoke`,
    ...scope,
    "registrationId",
    entityTag,
    body(forceRevokeRequestSchema),
  )
    .role("VIEWER")
    .returns<RuntimeRegistrationView>(),
  issueOriginAssertionV2: operation(
    `POST ${WORKSPACE}/desktop-execution-origin-assertions`,
    ...scope,
    body(assertionRequestSchema),
  )
    .role("VIEWER")
    .returns<IssuedOriginAssertion>(),
};

const DEVICE = `${WORKSPACE}/devices/{logicalRuntimeId}` as const;
const device = [...scope, "logicalRuntimeId"] as const;

/**
 * Called only by the host program where it runs as a daemon without the desktop. The member has registered
 * the device's key (`proveRuntimeRegistrationV2` with `device`), and by this key alone it registers again.
 */
export const deviceOperations = {
  issueDeviceChallengeV2: operation(`POST ${DEVICE}/challenges`, ...device)
    .public()
    .returns<RuntimeIdentityChallenge>(),
  proveDeviceV2: operation(`POST ${DEVICE}:prove`, ...device, body(deviceProofRequestSchema))
    .public()
    .returns<RegistrationProofResult>(),
  disconnectDeviceV2: operation(
    `DELETE ${DEVICE}`,
    ...device,
    registrationIdHeader,
    registrationCredentialHeader,
  ).public(),
};
