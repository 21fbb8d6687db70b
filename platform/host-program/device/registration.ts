/**
 * This computer as a device of one member: it registers with the platform by its own key, and does what a
 * desktop's worker does. The member's login is only needed to set it up.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync, hash, randomUUID, sign } from "node:crypto";
import { existsSync } from "node:fs";
import { hostname } from "node:os";
import { setTimeout as delay } from "node:timers/promises";
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  deviceOperations,
  registrationOperations,
} from "@corvane/client-sdk/controlPlane/operations/runtimeIdentity.ts";
import { workspaceOperations } from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { PROGRAM_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import {
  capabilityAttestationText,
  PROTOCOL_VERSION,
} from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import type { RuntimeToolCapability } from "@corvane/client-sdk/runtimeIdentity/metadata.ts";
import type {
  RegistrationProofResult,
  RuntimeIdentityChallenge,
} from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { isCount, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { HOST_PROGRAM_VERSION } from "../version.ts";
import { healthAfter } from "../worker/claimLoop.ts";
import { backOff, type RunnerRegistration } from "../worker/runner.ts";
import { codeOf, type StatusFiles } from "../worker/statusFiles.ts";
import type { DeviceProfile } from "./profile.ts";

/** As many as a desktop announces: agents and tenant limit what runs at once, not the computer. */
const TOTAL_SLOTS = 1024;
/**
 * The pause between heartbeats, also after one that failed, unless the failure told a newer
 * resource version.
 */
const HEARTBEAT_MS = 30_000;
/**
 * Limits how long a setup waits for the former device's platform, which may be out of reach.
 */
const FORMER_DEVICE_TIMEOUT_MS = 10_000;

const { getWorkspaceV1 } = workspaceOperations;

/**
 * A client is made for each address, since a former profile may name another server than the new
 * one.
 */
const platformAt = (baseUrl: string) =>
  createOperationClient(
    { getWorkspaceV1, ...registrationOperations, ...deviceOperations },
    { baseUrl, surface: "host-program", clientVersion: HOST_PROGRAM_VERSION },
  );

/**
 * In the order in which the device operations take their leading arguments.
 */
const pathOf = ({ tenantId, workspaceId, runnerId }: DeviceProfile) =>
  [tenantId, workspaceId, runnerId] as const;

/**
 * Looks at the file system on each call, so a heartbeat reports an agent runtime that has vanished
 * or come back since the last one. Without a path in the environment `tools` is empty, and the
 * attestation is that of an empty list. The attestation is a hash over `tools`, so the two have to
 * come from the same call when they are sent together.
 */
function describeProgram() {
  const executablePath = process.env[PROGRAM_VARIABLES.agentRuntimePath] ?? "";
  const tools: RuntimeToolCapability[] = executablePath
    ? [
        {
          protocolFamily: "CV_AGENT",
          health: existsSync(executablePath) ? "HEALTHY" : "UNAVAILABLE",
          executablePath,
          version: HOST_PROGRAM_VERSION,
          models: [],
        },
      ]
    : [];
  const build = {
    runnerVersion: HOST_PROGRAM_VERSION,
    totalSlots: TOTAL_SLOTS,
    binaryHashes: {},
    capabilityAttestation: hash("sha256", capabilityAttestationText(tools)),
  };
  return { build, tools };
}

type Identity = Pick<DeviceProfile, "machineInstallationId" | "processBootId" | "privateKey">;

/**
 * Shows that this computer holds the private key by signing the text that the platform put in its
 * challenge. Only the public half goes along. Setup calls this before a profile exists, so it
 * takes just the three fields of `Identity`.
 */
function proofOf(
  { machineInstallationId, processBootId, privateKey }: Identity,
  { challengeId, nonce, signingPayload }: RuntimeIdentityChallenge,
) {
  const key = createPrivateKey({ key: Buffer.from(privateKey, "base64url"), type: "pkcs8", format: "der" });
  // Ed25519 does its own hashing, which is why `sign` gets null for the digest.
  return {
    challengeId,
    nonce,
    publicKey: publicKeyOf(key).toString("base64url"),
    keyAlgorithm: "ED25519",
    signature: sign(null, Buffer.from(signingPayload), key).toString("base64url"),
    machineInstallationId,
    processBootId,
    // Also what a run on Linux reports.
    platformCode: process.platform === "win32" ? "WINDOWS" : "MACOS",
    protocolVersion: PROTOCOL_VERSION,
    // The desktop on this computer is listed under the plain name.
    displayName: `${hostname().slice(0, 100)} (daemon)`,
    ...describeProgram().build,
  } as const;
}

/**
 * Given a private key, `createPublicKey` derives the public half. Setup hashes these bytes for
 * `scopedKeyId` and the proof sends them in base64url, so both have to use this one encoding.
 */
const publicKeyOf = (key: Parameters<typeof createPublicKey>[0]) =>
  createPublicKey(key).export({ type: "spki", format: "der" });

/** `former` is the profile that this computer had until now. */
export async function setUpDevice(
  place: Pick<DeviceProfile, "serverUrl" | "workspaceId" | "desktopManaged">,
  accessToken: string,
  former: DeviceProfile | undefined,
): Promise<DeviceProfile> {
  // Gets a challenge and proves a new key under the member's access token, then returns the
  // profile without storing it; that is left to the caller. If a step before the former device's
  // farewell fails, the former profile is still valid.
  const { serverUrl, workspaceId } = place;
  const platform = platformAt(serverUrl);
  // The caller knows only the workspace; the tenant, which the later paths need, comes from the
  // platform.
  const { tenantId } = await platform.getWorkspaceV1(workspaceId, accessToken);
  const key = generateKeyPairSync("ed25519").privateKey;
  // The two ids outlast a new setup, while the key is new each time.
  const identity: Identity = {
    machineInstallationId: former?.machineInstallationId ?? randomUUID(),
    processBootId: former?.processBootId ?? randomUUID(),
    privateKey: key.export({ type: "pkcs8", format: "der" }).toString("base64url"),
  };
  const request = { scopedKeyId: hash("sha256", publicKeyOf(key)), intendedAction: "REGISTER" } as const;
  const challenge = await platform.issueRuntimeIdentityChallengeV2(
    tenantId,
    workspaceId,
    request,
    accessToken,
  );
  const { logicalRuntimeId: runnerId } = await platform.proveRuntimeRegistrationV2(
    tenantId,
    workspaceId,
    { ...proofOf(identity, challenge), device: former ? { replaces: former.runnerId } : {} },
    accessToken,
  );
  // That of another member, workspace or platform: without its key nobody could disconnect it from here.
  if (former && former.runnerId !== runnerId)
    await disconnectDevice(former, AbortSignal.timeout(FORMER_DEVICE_TIMEOUT_MS)).catch(() => undefined);
  return { schemaVersion: 1, runnerId, tenantId, ...place, ...identity };
}

export async function registerDevice(
  device: DeviceProfile,
  signal: AbortSignal | undefined,
): Promise<RegistrationProofResult> {
  // Needs no login: the device's key answers the challenge. Each call asks for a new challenge,
  // and the credential it returns is not in the profile, so a run and a disconnect both start
  // here.
  const platform = platformAt(device.serverUrl);
  const challenge = await platform.issueDeviceChallengeV2(...pathOf(device), { signal });
  return platform.proveDeviceV2(...pathOf(device), proofOf(device, challenge), { signal });
}

const isRefused = (failure: unknown) => failureField(failure, "status") === 401;

/** A device that the platform no longer knows is disconnected already. */
export async function disconnectDevice(device: DeviceProfile, signal: AbortSignal): Promise<void> {
  try {
    // Disconnecting takes a registration id and its credential, so the device has to register once
    // more first.
    const { registrationId, credential } = await registerDevice(device, signal);
    const platform = platformAt(device.serverUrl);
    await platform.disconnectDeviceV2(...pathOf(device), registrationId, credential, { signal });
  } catch (failure) {
    // Other failures, such as a timeout, reach the caller, so that `disconnect` in the daemon's
    // commands stops before it removes the profile and can be repeated.
    if (!isRefused(failure)) throw failure;
  }
}

/** The platform takes a device for offline when it hears nothing for a while. */
async function keepRegistered(
  device: DeviceProfile,
  { registrationId, credential, credentialGeneration, resourceVersion }: RegistrationProofResult,
  signal: AbortSignal,
): Promise<void> {
  const platform = platformAt(device.serverUrl);
  const { machineInstallationId, processBootId } = device;
  // Each heartbeat names the resource version it expects and takes the next one from the answer,
  // so they are sent strictly one after another.
  for (let expectedResourceVersion = resourceVersion; !signal.aborted;) {
    const { build, tools } = describeProgram();
    try {
      const accepted = await platform.heartbeatRuntimeRegistrationV2(
        ...pathOf(device),
        registrationId,
        credential,
        {
          machineInstallationId,
          processBootId,
          credentialGeneration,
          expectedResourceVersion,
          protocolVersion: PROTOCOL_VERSION,
          availableSlots: TOTAL_SLOTS,
          tools,
          ...build,
        },
        { signal },
      );
      expectedResourceVersion = accepted.resourceVersion;
    } catch (failure) {
      // The response to an earlier one was lost. All other failures show in the claims, too.
      const current = valueAt(failure, "details", "resourceVersion");
      // If version 5 was accepted but its answer lost, the next heartbeat sends 5 again and fails
      // with, say, 6 in the details; 6 is then sent at once. A failure that names the same
      // version, or none, waits like a success, so it can't make the loop spin.
      if (isCount(current) && current !== expectedResourceVersion) {
        expectedResourceVersion = current;
        continue;
      }
    }
    // An abort rejects the delay; with that swallowed, the loop's condition ends it quietly.
    await delay(HEARTBEAT_MS, undefined, { signal }).catch(() => undefined);
  }
}

/** Registers for this run, however long the platform is out of reach, and keeps the registration alive. */
export async function joinAsDevice(
  device: DeviceProfile,
  { log, reportHealth }: StatusFiles,
  signal: AbortSignal,
): Promise<RunnerRegistration> {
  // Ends only by a registration or by the signal. The count starts at 1 for the first failure and
  // goes to both the health report and `backOff`.
  for (let failures = 1; ; failures += 1) {
    try {
      const registration = await registerDevice(device, signal);
      // Not awaited: the heartbeats go on beside the worker until the signal aborts.
      void keepRegistered(device, registration, signal);
      return { ...device, ...registration, totalSlots: TOTAL_SLOTS };
    } catch (failure) {
      // A shutdown also makes the request fail. It is thrown on here, before it could be logged
      // and reported as a failed registration.
      signal.throwIfAborted();
      log("registration-failed", { code: codeOf(failure) });
      reportHealth(healthAfter(failure, false), failures);
      await backOff(failure, failures, signal);
    }
  }
}
