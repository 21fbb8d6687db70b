/*
 * Registers the control plane's operations for working folders: leases on them, files copied out
 * of them into the member's own storage, and short-lived preparations. Handlers take the workspace
 * and actor from the authenticated caller and pass over the ids in the request, then leave lease
 * work to `leases.ts`. State sits in two places: leases and preparations are database rows, while
 * running commands are held in memory by the `sandboxCommands` service. A periodic sweep brings
 * the two together by stopping commands whose lease is no longer live. Stopping the module ends
 * the commands but leaves the rows, so leases outlast a restart.
 */
import { hash } from "node:crypto";
import { readFile } from "node:fs/promises";
import path from "node:path";
import {
  MAX_REGISTERED_FILE_BYTES,
  type CloudSandboxPreparation,
} from "@corvane/client-sdk/cloud/sandbox.ts";
import {
  cloudSandboxOperations,
  type AttachmentRegistration,
} from "@corvane/client-sdk/controlPlane/operations/cloudSandbox.ts";
import { isMediaType } from "@corvane/client-sdk/files/paths.ts";
import { isUuidShaped } from "@corvane/client-sdk/validation/values.ts";
import { receiveFile } from "../../files/fileStore.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { runPeriodically } from "../../periodic.ts";
import { provide } from "../../services.ts";
import { hasSandbox, requireSandbox } from "../../workspaces/sandbox.ts";
import { SandboxCommands } from "./commands.ts";
import { locateFile } from "./files.ts";
import {
  acquireLease,
  endLease,
  LEASE_LIFETIME_MS,
  openFolder,
  renewLease,
  requireOwnLease,
  sandboxCommands,
  sweepLeases,
} from "./leases.ts";
import { sandboxProxies } from "./proxies.ts";

/**
 * Bounds how long commands outlive their lease: with a lifetime of five minutes, those of a silent
 * holder are stopped about five and a half minutes after the last renewal at the latest.
 */
const SWEEP_INTERVAL_MS = 30_000;

/**
 * Rows are inserted without column names, so the order of the columns here must match the `VALUES`
 * lists in `prepare` and `acquireLease`. Times are milliseconds since the epoch. `NOCASE` lets an
 * id match in either case.
 */
const createTables = `
  CREATE TABLE sandbox_leases (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL,
    purpose TEXT NOT NULL,
    reference TEXT NOT NULL COLLATE NOCASE,
    tokens TEXT NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE sandbox_preparations (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL,
    id TEXT NOT NULL COLLATE NOCASE,
    expires_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, id)
  ) STRICT`;

/** What runs for somebody ends with their membership, and their folders go with their conversations. */
const forgetFormerMembers = `
  CREATE TABLE abandoned_task_folders (
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    reference TEXT NOT NULL
  ) STRICT;
  CREATE TRIGGER sandbox_of_former_member AFTER DELETE ON memberships BEGIN
    DELETE FROM sandbox_leases WHERE workspace_id = OLD.workspace_id AND actor_id = OLD.actor_id;
    DELETE FROM sandbox_preparations WHERE workspace_id = OLD.workspace_id AND actor_id = OLD.actor_id;
  END`;

/** Makes a file of the sandbox one of the member's own, which all their desktops can read. */
async function registerAttachment(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  leaseId: string,
  { sessionId, path: given, mediaType, size, sha256 }: AttachmentRegistration,
) {
  const lease = requireOwnLease(plane, caller, leaseId);
  if (lease.purpose !== "TASK" || lease.reference !== sessionId)
    throw new ApiError(403, "CLOUD_SANDBOX_SESSION_DENIED");
  if (!isMediaType(mediaType)) throw new ApiError(400, "REQUEST_INVALID");
  const content = await readFile(
    await locateFile(await openFolder(plane, lease), given, MAX_REGISTERED_FILE_BYTES),
  );
  // The caller states the size and digest it saw. A command may have rewritten the file since, and
  // then nothing is stored, so the returned digest describes exactly the bytes that were kept.
  if (content.length !== size || hash("sha256", content) !== sha256)
    throw new ApiError(409, "SANDBOX_FILE_CHANGED");
  const fileName = path.posix.basename(given);
  const owner = { type: "ACTOR", id: caller.actorId };
  const { id } = await receiveFile(plane, caller, owner, { fileName, mediaType, content });
  return { id, sha256 };
}

/** A folder needs no warming up, so a preparation is ready at once. */
function prepare(plane: ControlPlane, caller: WorkspaceCaller, id: string): CloudSandboxPreparation {
  if (!isUuidShaped(id)) throw new ApiError(400, "REQUEST_INVALID");
  requireSandbox(plane, caller.workspaceId);
  const expiry = plane.now() + LEASE_LIFETIME_MS;
  // The same id again replaces its row and so extends it, which is how
  // `keepCloudSandboxPreparationV1` renews a preparation.
  plane.sql.run`INSERT OR REPLACE INTO sandbox_preparations
    VALUES (${caller.workspaceId}, ${caller.actorId}, ${id}, ${expiry})`;
  const expiresAt = new Date(expiry).toISOString();
  return { state: "READY", preparationId: id, requestId: `prepare-${id}`, expiresAt, retryAfterSeconds: 0 };
}

/**
 * Tells whether a preparation was still valid. An expired one counts as missing, and its row stays
 * until the next sweep.
 */
const removePreparation = (
  { sql, now }: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  id: string,
) =>
  sql.run`DELETE FROM sandbox_preparations
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND id = ${id} AND expires_at > ${now()}`
    .changes > 0;

/**
 * Lends members folders to work in, with a shell. It isolates nothing: commands run as this process's user, so
 * `requireSandbox` guards every way here.
 */
export const cloudSandbox = controlPlaneModule({
  name: "cloudSandbox",
  operations: cloudSandboxOperations,
  migrations: { "create-leases": createTables, "forget-former-members": forgetFormerMembers },
  provides: [provide(sandboxCommands, () => new SandboxCommands())],
  rawRoutes: sandboxProxies,
  // Leases whose expiry lies within one lifetime of the latest expiry get a full new lifetime. If
  // the latest is 12:05, one of 12:01 is extended and one of 11:58 stays expired. This has to
  // precede the first sweep, which would otherwise stop treating them as live.
  start(plane) {
    // Nobody could renew a lease while the control plane was down. Those that had expired before are older.
    plane.sql.run`UPDATE sandbox_leases SET expires_at = ${plane.now() + LEASE_LIFETIME_MS}
      WHERE expires_at > (SELECT max(expires_at) FROM sandbox_leases) - ${LEASE_LIFETIME_MS}`;
    const stopSweeping = runPeriodically(SWEEP_INTERVAL_MS, () => sweepLeases(plane));
    return async () => {
      // The sweep ends first, so that it does not work on the same leases as the shutdown below.
      await stopSweeping();
      const commands = plane.service(sandboxCommands);
      await Promise.all(commands.leaseIds.map((id) => commands.stopLease(id)));
    };
  },
  handlers: (plane) => ({
    getCloudSandboxCapabilityV1: ({ role, workspaceId }) => ({
      enabled: true,
      available: role !== "VIEWER" && hasSandbox(plane, workspaceId),
      compatibility: "MANAGED_V1",
    }),
    acquireCloudSandboxLeaseV1: (caller, _tenantId, _workspaceId, request) =>
      acquireLease(plane, caller, request),
    renewCloudSandboxLeaseV1: (caller, _tenantId, _workspaceId, id) => renewLease(plane, caller, id),
    // Needs a live lease: releasing one that has expired answers that it was not found.
    releaseCloudSandboxLeaseV1: (caller, _tenantId, _workspaceId, id) =>
      endLease(plane, requireOwnLease(plane, caller, id).id),
    registerCloudSandboxAttachmentV1: (caller, _tenantId, _workspaceId, id, registration) =>
      registerAttachment(plane, caller, id, registration),
    prepareCloudSandboxV1: (caller, _tenantId, _workspaceId, id) => prepare(plane, caller, id),
    keepCloudSandboxPreparationV1(caller, _tenantId, _workspaceId, id) {
      if (!removePreparation(plane, caller, id))
        throw new ApiError(409, "CLOUD_SANDBOX_PREPARATION_STATE_CONFLICT");
      return prepare(plane, caller, id);
    },
    // Releasing a preparation that is missing or has expired is no error, unlike keeping one.
    releaseCloudSandboxPreparationV1: (caller, _tenantId, _workspaceId, id) =>
      void removePreparation(plane, caller, id),
  }),
});
