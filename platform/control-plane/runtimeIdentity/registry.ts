/*
 * Keeps members' computers in SQL as long-lived logical runtimes with successive registrations,
 * and answers which are current, reachable and properly authenticated. Registrations are read
 * through a view that joins both tables, and toRegistration turns its rows into records, working
 * out there whether a computer has gone silent. Credential checks, lease counts and events build
 * on those records, so they see the derived readiness and not just the stored one. Statements go
 * through the plane handed in, whose clock also decides what counts as silent.
 */
import { isTerminalReadiness } from "@corvane/client-sdk/runtimeIdentity/readiness.ts";
import { appendEvent } from "../events/eventLog.ts";
import { hashOf } from "../login/secrets.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { requireMembership } from "../workspaces/membership.ts";
import { activeLeaseCounters, type RuntimeRegistration, type RuntimeRegistry } from "./services.ts";

/** Three missed heartbeats. */
const OFFLINE_AFTER_MS = 90_000;

/**
 * A logical runtime is one key of one member in one workspace; registrations gather under it, and
 * latest_registration_id names the current one. Deleting a membership deletes its runtimes, which
 * in turn deletes their registrations. The view renames columns to the field names of
 * RuntimeRegistration, because rows are cast to that type without mapping, and it leaves out
 * credential_hash, so records built from it don't carry the hash.
 */
export const registryMigration = `
  CREATE TABLE logical_runtimes (
    id TEXT PRIMARY KEY,
    tenant_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    display_name TEXT NOT NULL,
    machine_identity_id TEXT NOT NULL,
    machine_installation_id TEXT NOT NULL,
    scoped_key_id TEXT NOT NULL,
    public_key TEXT NOT NULL,
    key_algorithm TEXT NOT NULL,
    latest_registration_id TEXT,
    event_version INTEGER NOT NULL DEFAULT 0,
    UNIQUE (workspace_id, actor_id, scoped_key_id),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT;
  CREATE TABLE runtime_registrations (
    id TEXT PRIMARY KEY,
    logical_runtime_id TEXT NOT NULL REFERENCES logical_runtimes ON DELETE CASCADE,
    process_boot_id TEXT NOT NULL,
    credential_hash TEXT NOT NULL,
    credential_generation INTEGER NOT NULL DEFAULT 1,
    readiness TEXT NOT NULL DEFAULT 'REGISTERING',
    version INTEGER NOT NULL DEFAULT 1,
    capability_revision INTEGER NOT NULL DEFAULT 0,
    capability_attestation TEXT NOT NULL,
    platform_code TEXT NOT NULL,
    runner_version TEXT NOT NULL,
    agentic_runtime_version TEXT NOT NULL,
    total_slots INTEGER NOT NULL,
    available_slots INTEGER NOT NULL DEFAULT 0,
    tools TEXT NOT NULL DEFAULT '[]',
    registered_at INTEGER NOT NULL,
    last_heartbeat_at INTEGER,
    draining_at INTEGER,
    revoked_at INTEGER
  ) STRICT;
  CREATE INDEX runtime_registrations_of_runtime ON runtime_registrations (logical_runtime_id);
  CREATE VIEW runtime_registration_records AS SELECT
    registration.id AS registrationId, runtime.id AS logicalRuntimeId, tenant_id AS tenantId,
    workspace_id AS workspaceId, actor_id AS actorId, display_name AS displayName,
    machine_installation_id AS machineInstallationId, process_boot_id AS processBootId,
    credential_generation AS credentialGeneration, readiness, version AS resourceVersion,
    capability_revision AS capabilityRevision, capability_attestation AS capabilityAttestation,
    platform_code AS platformCode, runner_version AS runnerVersion,
    agentic_runtime_version AS agenticRuntimeVersion, total_slots AS totalSlots,
    available_slots AS availableSlots, tools, registered_at AS registeredAt,
    last_heartbeat_at AS lastHeartbeatAt, draining_at AS drainingAt, revoked_at AS revokedAt
  FROM runtime_registrations AS registration JOIN logical_runtimes AS runtime ON runtime.id = logical_runtime_id`;

/** A device may register by its key alone, while it is "ALLOWED". A desktop's runtime has none. */
export const devicesMigration = `
  ALTER TABLE logical_runtimes ADD COLUMN device TEXT CHECK (device IN ('ALLOWED', 'ENDED'))`;

/**
 * Null until noteUse first writes it; defaultOf counts null as 0, the oldest possible use.
 */
export const usesMigration = "ALTER TABLE logical_runtimes ADD COLUMN last_used_at INTEGER";

/**
 * Before the first heartbeat the registration time counts, so a new registration gets the same 90
 * seconds as one that was just heard.
 */
export const lastSeenAt = (registration: RuntimeRegistration): number =>
  registration.lastHeartbeatAt ?? registration.registeredAt;

/**
 * The limit itself still counts as heard: last seen at 10,000, a runtime is silent from 100,001
 * on.
 */
const isSilent = ({ now }: ControlPlane, registration: RuntimeRegistration): boolean =>
  now() - lastSeenAt(registration) > OFFLINE_AFTER_MS;

function toRegistration(plane: ControlPlane, row: Record<string, unknown>): RuntimeRegistration {
  const stored = { ...row, tools: JSON.parse(row["tools"] as string) as unknown } as RuntimeRegistration;
  // A drain shows until it ends: the desktop must not take it for a registration that can come back.
  const canReturn = stored.readiness !== "DRAINING" && !isTerminalReadiness(stored.readiness);
  // OFFLINE is put on a copy and not stored by this read, so a later heartbeat brings the stored
  // readiness back into view. A READY runtime last seen 91 seconds ago reads OFFLINE, while a
  // DRAINING one of the same age stays DRAINING.
  return isSilent(plane, stored) && canReturn ? { ...stored, readiness: "OFFLINE" } : stored;
}

function findRegistration(plane: ControlPlane, id: string): RuntimeRegistration | undefined {
  const row = plane.sql.get`SELECT * FROM runtime_registration_records WHERE registrationId = ${id}`;
  return row && toRegistration(plane, row);
}

/** On this code a desktop discards its record and proves a new registration. */
export const registrationNotFound = () => new ApiError(404, "RUNTIME_REGISTRATION_NOT_FOUND");

export function requireRegistration(plane: ControlPlane, id: string): RuntimeRegistration {
  const registration = findRegistration(plane, id);
  if (!registration) throw registrationNotFound();
  return registration;
}

export function latestRegistration(
  plane: ControlPlane,
  logicalRuntimeId: string,
): RuntimeRegistration | undefined {
  const row = plane.sql
    .get`SELECT latest_registration_id AS id FROM logical_runtimes WHERE id = ${logicalRuntimeId}`;
  // The id is null while no registration has been made current; comparing with NULL matches no
  // row, so the result is undefined, as for an unknown runtime.
  return row && findRegistration(plane, row["id"] as string);
}

/** Lets ended registrations pass, so that a heartbeat can learn of the end. */
export function requireCredential(plane: ControlPlane, id: string, credential: string): RuntimeRegistration {
  if (id === "" || credential === "") throw new ApiError(401, "AUTHENTICATION_REQUIRED");
  // Comes before the credential check, so an id that is gone answers 404, which sends the desktop
  // to register again, and not 401.
  const registration = requireRegistration(plane, id);
  // Only the hash is stored, so the presented credential is hashed and compared within the query.
  const matches = plane.sql
    .get`SELECT 1 FROM runtime_registrations WHERE id = ${id} AND credential_hash = ${hashOf(credential)}`;
  if (!matches) throw new ApiError(401, "RUNTIME_REGISTRATION_UNAUTHORIZED");
  // Looked up on each call, so disabling an account shuts out its registrations without changing
  // them.
  if (!plane.sql.get`SELECT 1 FROM accounts WHERE id = ${registration.actorId} AND disabled = 0`) {
    throw new ApiError(401, "RUNTIME_REGISTRATION_REAUTH_REQUIRED");
  }
  requireMembership(plane, registration, registration.workspaceId);
  return registration;
}

/**
 * Sums what each registered counter reports; an ended registration counts 0 without asking them.
 * Silence is computed anew because readiness doesn't tell it: a silent draining runtime still
 * reads DRAINING.
 */
export function countActiveLeases(plane: ControlPlane, registration: RuntimeRegistration): number {
  const { registrationId, readiness } = registration;
  if (isTerminalReadiness(readiness)) return 0;
  const isAway = isSilent(plane, registration);
  return plane.services(activeLeaseCounters).reduce((sum, count) => sum + count(registrationId, isAway), 0);
}

/** Events are about the logical runtime, so their versions go on counting across its registrations. */
export function appendRuntimeEvent(
  plane: ControlPlane,
  registration: RuntimeRegistration,
  eventType: string,
): void {
  const { logicalRuntimeId: runtimeId, readiness } = registration;
  // Raising and reading the counter in one statement gives each event its own version. The
  // runtime's row must still exist, or there is no version to read.
  const row = plane.sql.get`UPDATE logical_runtimes SET event_version = event_version + 1
    WHERE id = ${runtimeId} RETURNING event_version`;
  appendEvent(plane, registration, {
    aggregateType: "runtime",
    aggregateId: runtimeId,
    aggregateVersion: row?.["event_version"] as number,
    eventType,
    payload: { runtimeId, readiness },
  });
}

/** The same computer has a runtime in each workspace. */
export function noteUse(
  { sql, now }: ControlPlane,
  { actorId, machineInstallationId }: RuntimeRegistration,
): void {
  sql.run`UPDATE logical_runtimes SET last_used_at = ${now()}
    WHERE actor_id = ${actorId} AND machine_installation_id = ${machineInstallationId}`;
}

export function createRuntimeRegistry(plane: ControlPlane): RuntimeRegistry {
  const isReady = ({ readiness }: RuntimeRegistration) => Number(readiness === "READY");
  // Joining on the latest registration gives at most one record per runtime. Without an actorId,
  // coalesce compares the column with itself and lets every member's runtimes through. Sorting
  // happens here and not in SQL because OFFLINE exists only after toRegistration. READY ones come
  // first, then the most recently seen: READY seen 40 seconds ago precedes DRAINING seen 5 seconds
  // ago.
  const list: RuntimeRegistry["list"] = (workspaceId, actorId) =>
    plane.sql.all`SELECT record.* FROM logical_runtimes
      JOIN runtime_registration_records AS record ON registrationId = latest_registration_id
      WHERE workspace_id = ${workspaceId} AND actor_id = coalesce(${actorId ?? null}, actor_id)`
      .map((row) => toRegistration(plane, row))
      .toSorted((one, other) => isReady(other) - isReady(one) || lastSeenAt(other) - lastSeenAt(one));
  return {
    authenticate(registrationId, credential) {
      const registration = requireCredential(plane, registrationId, credential);
      // requireCredential accepts ended registrations, so this check is what keeps them out of
      // ordinary calls.
      if (isTerminalReadiness(registration.readiness)) throw new ApiError(401, "RUNTIME_REGISTRATION_ENDED");
      return registration;
    },
    find: (registrationId) => findRegistration(plane, registrationId),
    latest: (logicalRuntimeId) => latestRegistration(plane, logicalRuntimeId),
    list,
    // Prefers a ready runtime, then the one used last. The sort is stable, so runtimes with equal
    // use keep the order of list, most recently seen first. If none is ready it still returns one,
    // and undefined only when the member has none.
    defaultOf(workspaceId, actorId) {
      const uses = plane.sql.all`SELECT id, last_used_at FROM logical_runtimes
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
      const usedAt = new Map(uses.map((row) => [row["id"], Number(row["last_used_at"])]));
      const lastUse = ({ logicalRuntimeId }: RuntimeRegistration) => usedAt.get(logicalRuntimeId) ?? 0;
      const byUse = (one: RuntimeRegistration, other: RuntimeRegistration) =>
        isReady(other) - isReady(one) || lastUse(other) - lastUse(one);
      return list(workspaceId, actorId).toSorted(byUse)[0];
    },
    // Tells whether the same member's computer registered in another workspace after it was last
    // heard here. The later of the two times counts: with 5,000 and 7,000, a registration
    // elsewhere at 6,000 doesn't matter, but one at 8,000 does.
    hasMovedOn: (registration, heardAt) =>
      plane.sql.get`SELECT 1 FROM runtime_registration_records
        WHERE actorId = ${registration.actorId} AND machineInstallationId = ${registration.machineInstallationId}
          AND workspaceId <> ${registration.workspaceId} AND registeredAt > ${Math.max(lastSeenAt(registration), heardAt)}` !==
      undefined,
    remove: (logicalRuntimeId) =>
      plane.transaction(() => {
        // The event must come before the delete, since its version counter and the registration it
        // describes go with the row. A runtime without a latest registration is deleted without an
        // event.
        const latest = latestRegistration(plane, logicalRuntimeId);
        if (latest) appendRuntimeEvent(plane, latest, "RUNTIME_DELETED");
        plane.sql.run`DELETE FROM logical_runtimes WHERE id = ${logicalRuntimeId}`;
      }),
  };
}
