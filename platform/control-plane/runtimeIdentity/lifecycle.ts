import { hash } from "node:crypto";
import { capabilityAttestationText } from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import { isTerminalReadiness } from "@corvane/client-sdk/runtimeIdentity/readiness.ts";
import type { RegistrationProofResult } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type {
  MemberProofRequest,
  RegistrationHeartbeatRequest,
  RegistrationProofRequest,
} from "@corvane/client-sdk/runtimeIdentity/requests.ts";
import { newId } from "../ids.ts";
import { hashOf, newToken } from "../login/secrets.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { requireSignature, type Challenges } from "./challenges.ts";
import {
  appendRuntimeEvent,
  countActiveLeases,
  latestRegistration,
  requireRegistration,
} from "./registry.ts";
import type { RuntimeOwner, RuntimeRegistration } from "./services.ts";

/** A registration is REGISTERING by proof, READY by heartbeats, then DRAINING and DRAINED, or REVOKED. */

export const VERSION_CONFLICT = "RUNTIME_REGISTRATION_VERSION_CONFLICT";

/** Reads a registration back after a write. A heartbeat that changes nothing of note logs no event. */
function afterWrite(
  plane: ControlPlane,
  registrationId: string,
  before?: RuntimeRegistration,
): RuntimeRegistration {
  const after = requireRegistration(plane, registrationId);
  if (
    after.readiness !== before?.readiness ||
    after.availableSlots !== before.availableSlots ||
    after.capabilityRevision !== before.capabilityRevision
  ) {
    appendRuntimeEvent(plane, after, "RUNTIME_REGISTRATION_CHANGED");
  }
  return after;
}

/** The key makes the logical runtime: the same key is the same desktop. */
function upsertLogicalRuntime(
  { sql }: ControlPlane,
  caller: RuntimeOwner,
  proof: RegistrationProofRequest,
  scopedKeyId: string,
) {
  const runtime = sql.get`INSERT INTO logical_runtimes (id, tenant_id, workspace_id, actor_id, display_name,
      machine_identity_id, machine_installation_id, scoped_key_id, public_key, key_algorithm)
    VALUES (${newId()}, ${caller.tenantId}, ${caller.workspaceId}, ${caller.actorId}, ${proof.displayName},
      ${newId()}, ${proof.machineInstallationId}, ${scopedKeyId}, ${proof.publicKey}, ${proof.keyAlgorithm})
    ON CONFLICT (workspace_id, actor_id, scoped_key_id) DO UPDATE SET display_name = excluded.display_name
      WHERE machine_installation_id = excluded.machine_installation_id
    RETURNING id AS logicalRuntimeId, machine_identity_id AS machineIdentityId`;
  // The key was copied to another installation.
  if (!runtime) throw new ApiError(409, "RUNTIME_IDENTITY_OWNERSHIP_CONFLICT");
  return runtime as { logicalRuntimeId: string; machineIdentityId: string };
}

/** A device that is set up again stays the same computer, and whoever has a copy of its old key is locked out. */
function replaceDeviceKey(
  { sql }: ControlPlane,
  { workspaceId, actorId }: RuntimeOwner,
  { device, publicKey, keyAlgorithm, machineInstallationId }: MemberProofRequest,
  scopedKeyId: string,
): void {
  sql.run`UPDATE logical_runtimes SET scoped_key_id = ${scopedKeyId}, public_key = ${publicKey},
      key_algorithm = ${keyAlgorithm}, machine_installation_id = ${machineInstallationId}
    WHERE id = ${device?.replaces ?? ""} AND workspace_id = ${workspaceId} AND actor_id = ${actorId}
      AND device IS NOT NULL`;
}

/** The id under which this boot registers. Any other live registration of the runtime ends. */
function claimRegistrationId(plane: ControlPlane, logicalRuntimeId: string, processBootId: string): string {
  const previous = latestRegistration(plane, logicalRuntimeId);
  if (!previous) return newId();
  if (!isTerminalReadiness(previous.readiness)) {
    // A repeated proof of the same boot only re-keys.
    if (previous.processBootId === processBootId && previous.readiness !== "DRAINING")
      return previous.registrationId;
    if (countActiveLeases(plane, previous) > 0)
      throw new ApiError(409, "RUNTIME_REGISTRATION_DRAIN_REQUIRED");
    revoke(plane, previous);
  }
  // The previous process may still have to learn of its end. Each start adds a registration, so older ones go.
  plane.sql.run`DELETE FROM runtime_registrations
    WHERE logical_runtime_id = ${logicalRuntimeId} AND id <> ${previous.registrationId}`;
  return newId();
}

export function prove(
  plane: ControlPlane,
  challenges: Challenges,
  caller: RuntimeOwner,
  proof: MemberProofRequest,
): RegistrationProofResult {
  const { scopedKeyId, signingPayload } = challenges.take(caller, proof, "REGISTER");
  if (hash("sha256", Buffer.from(proof.publicKey, "base64url")) !== scopedKeyId) {
    throw new ApiError(403, "RUNTIME_IDENTITY_KEY_MISMATCH");
  }
  requireSignature(proof, signingPayload, proof.signature);
  const credential = newToken("");
  return plane.transaction(() => {
    if (proof.device) replaceDeviceKey(plane, caller, proof, scopedKeyId);
    const { logicalRuntimeId, machineIdentityId } = upsertLogicalRuntime(plane, caller, proof, scopedKeyId);
    if (proof.device)
      plane.sql.run`UPDATE logical_runtimes SET device = 'ALLOWED' WHERE id = ${logicalRuntimeId}`;
    const registrationId = claimRegistrationId(plane, logicalRuntimeId, proof.processBootId);
    plane.sql.run`INSERT INTO runtime_registrations (id, logical_runtime_id, process_boot_id, credential_hash,
        capability_attestation, platform_code, runner_version, agentic_runtime_version, total_slots, registered_at)
      VALUES (${registrationId}, ${logicalRuntimeId}, ${proof.processBootId}, ${hashOf(credential)},
        ${proof.capabilityAttestation}, ${proof.platformCode}, ${proof.runnerVersion},
        ${proof.agenticRuntimeVersion}, ${proof.totalSlots}, ${plane.now()})
      ON CONFLICT (id) DO UPDATE SET credential_hash = excluded.credential_hash,
        credential_generation = credential_generation + 1, version = version + 1, readiness = 'REGISTERING',
        available_slots = 0, registered_at = excluded.registered_at, last_heartbeat_at = NULL`;
    plane.sql
      .run`UPDATE logical_runtimes SET latest_registration_id = ${registrationId} WHERE id = ${logicalRuntimeId}`;
    const { processBootId, credentialGeneration, readiness, resourceVersion, registeredAt } = afterWrite(
      plane,
      registrationId,
    );
    return {
      logicalRuntimeId,
      registrationId,
      machineIdentityId,
      processBootId,
      credentialGeneration,
      readiness,
      registeredAt: new Date(registeredAt).toISOString(),
      resourceVersion,
      credential,
    };
  });
}

export function heartbeat(
  plane: ControlPlane,
  before: RuntimeRegistration,
  beat: RegistrationHeartbeatRequest,
): RuntimeRegistration {
  if (
    beat.machineInstallationId !== before.machineInstallationId ||
    beat.processBootId !== before.processBootId ||
    beat.credentialGeneration !== before.credentialGeneration
  ) {
    throw new ApiError(403, "RUNTIME_REGISTRATION_PROCESS_CONFLICT");
  }
  const { resourceVersion } = before;
  if (beat.expectedResourceVersion !== resourceVersion)
    throw new ApiError(409, VERSION_CONFLICT, { resourceVersion });
  if (hash("sha256", capabilityAttestationText(beat.tools)) !== beat.capabilityAttestation) {
    throw new ApiError(422, "RUNTIME_REGISTRATION_CAPABILITY_ATTESTATION_MISMATCH");
  }
  if (isTerminalReadiness(before.readiness)) return before;
  const canRun = beat.tools.some(
    ({ protocolFamily, health }) => protocolFamily === "CV_AGENT" && health !== "UNAVAILABLE",
  );
  // Only a drain request ends a drain: the desktop treats any other response to these heartbeats as a
  // failure.
  const readiness = before.readiness === "DRAINING" ? "DRAINING" : canRun ? "READY" : "CAPABILITY_MISSING";
  const tools = JSON.stringify(beat.tools);
  return plane.transaction(() => {
    plane.sql.run`UPDATE runtime_registrations SET readiness = ${readiness}, version = version + 1,
        capability_revision = capability_revision + (tools <> ${tools}), tools = ${tools},
        capability_attestation = ${beat.capabilityAttestation}, runner_version = ${beat.runnerVersion},
        agentic_runtime_version = ${beat.agenticRuntimeVersion}, total_slots = ${beat.totalSlots},
        available_slots = ${readiness === "READY" ? beat.availableSlots : 0}, last_heartbeat_at = ${plane.now()}
      WHERE id = ${before.registrationId}`;
    return afterWrite(plane, before.registrationId, before);
  });
}

/** Closes the registration to new claims, and ends it once no lease is active. */
export function drain(plane: ControlPlane, before: RuntimeRegistration): RuntimeRegistration {
  const readiness = countActiveLeases(plane, before) > 0 ? "DRAINING" : "DRAINED";
  if (isTerminalReadiness(before.readiness) || readiness === before.readiness) return before;
  return plane.transaction(() => {
    plane.sql.run`UPDATE runtime_registrations SET readiness = ${readiness}, version = version + 1,
        available_slots = 0, draining_at = coalesce(draining_at, ${plane.now()})
      WHERE id = ${before.registrationId}`;
    return afterWrite(plane, before.registrationId, before);
  });
}

/** Ends the registration at once. Its leases run out, since its credential no longer renews them. */
export function revoke(plane: ControlPlane, before: RuntimeRegistration): RuntimeRegistration {
  if (isTerminalReadiness(before.readiness)) return before;
  return plane.transaction(() => {
    plane.sql.run`UPDATE runtime_registrations SET readiness = 'REVOKED', version = version + 1,
        available_slots = 0, revoked_at = ${plane.now()}
      WHERE id = ${before.registrationId}`;
    return afterWrite(plane, before.registrationId, before);
  });
}

/** The device's key no longer registers it. Its runtime stays, since agents and queued work may refer to it. */
export function endDevice(plane: ControlPlane, latest: RuntimeRegistration): void {
  const { changes } = plane.sql.run`UPDATE logical_runtimes SET device = 'ENDED'
    WHERE id = ${latest.logicalRuntimeId} AND device = 'ALLOWED'`;
  if (changes > 0) revoke(plane, latest);
}

/** Whoever was signed in as this account may have set one up. */
export function endDevices(plane: ControlPlane, actorId: string): void {
  const devices = plane.sql
    .all`SELECT id FROM logical_runtimes WHERE actor_id = ${actorId} AND device = 'ALLOWED'`;
  for (const { id } of devices) {
    const latest = latestRegistration(plane, id as string);
    if (latest) endDevice(plane, latest);
  }
}
