/*
 * Keeps the leases by which members hold working folders: it issues, renews, authenticates and
 * ends them, and sweeps up what they leave behind. A lease is a database row with sealed tokens
 * and an expiry, and the processes started under it belong to the `sandboxCommands` service.
 * Ending a lease therefore deletes the row first and stops the processes after. An expired lease
 * no longer authenticates, but its row remains for a while so that its holder can renew it.
 * Folders belong to a member's conversation and not to a lease, and go when the conversation or
 * the workspace is deleted.
 */
import { timingSafeEqual } from "node:crypto";
import { mkdir, readdir, rm } from "node:fs/promises";
import path from "node:path";
import { CLOUD_SANDBOX_LEASE_NOT_FOUND, type CloudSandboxLease } from "@corvane/client-sdk/cloud/sandbox.ts";
import type { LeaseRequest, QueuedLease } from "@corvane/client-sdk/controlPlane/operations/cloudSandbox.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { SANDBOX_TOKEN_PREFIX } from "@corvane/client-sdk/text/redaction.ts";
import { cloudWorkbenchSessionDirectory } from "@corvane/client-sdk/workbench/cloudSessions.ts";
import { memberTimeZone } from "../../account/services.ts";
import { newId } from "../../ids.ts";
import { hashOf, newToken } from "../../login/secrets.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { serviceKey } from "../../services.ts";
import { openSecret, sealSecret } from "../../storage/sealedSecrets.ts";
import { requireMembership } from "../../workspaces/membership.ts";
import { requireSandbox } from "../../workspaces/sandbox.ts";
import type { SandboxCommands } from "./commands.ts";

/** Several heartbeats long, so that a lease survives an outage of the network. */
export const LEASE_LIFETIME_MS = 5 * 60_000;
/** So long after that, its holder may still renew it: somebody has closed the lid while their agent was at work. */
const RETURN_MS = 7 * 24 * 60 * 60_000;
/**
 * Counts live `TASK` leases in one workspace. Leases for other purposes neither count nor wait.
 */
export const MAX_TASK_LEASES_PER_MEMBER = 16;
const QUEUE_WAIT_MS = 60_000;
const QUEUE_RETRY_SECONDS = 2;

export const sandboxCommands = serviceKey<SandboxCommands>("sandbox commands");

export interface Lease {
  readonly id: string;
  readonly workspaceId: string;
  readonly actorId: string;
  readonly purpose: LeaseRequest["purpose"];
  /**
   * Names the conversation when the purpose is `TASK`. The database compares it without regard to
   * case.
   */
  readonly reference: string;
  /** Sealed: a heartbeat returns them again. */
  readonly tokens: string;
  /**
   * In milliseconds since the epoch. The lease is live while this is greater than the current
   * time, so at the exact moment of expiry it has ended.
   */
  readonly expiresAt: number;
}

/** A lease's folder, and the path by which its holder knows it. */
export interface SandboxFolder {
  readonly root: string;
  readonly directory: string;
  /** Its holder's. */
  readonly timeZone: string;
}

const taskFolders = ({ dataRoot }: ControlPlane) => path.join(dataRoot, "sandbox", "tasks");

type FolderOwner = Pick<Lease, "workspaceId" | "actorId" | "reference">;

/** A conversation's next lease finds the files of the one before. */
const folderPath = (plane: ControlPlane, { workspaceId, actorId, reference }: FolderOwner) =>
  path.join(taskFolders(plane), workspaceId, hashOf(`${actorId}/${reference.toLowerCase()}`).slice(0, 32));

export async function openFolder(plane: ControlPlane, lease: Lease): Promise<SandboxFolder> {
  const root = folderPath(plane, lease);
  await mkdir(root, { recursive: true, mode: 0o700 });
  const timeZone = plane.service(memberTimeZone)(lease);
  return { root, directory: cloudWorkbenchSessionDirectory(lease.reference), timeZone };
}

const leaseNotFound = () => new ApiError(404, CLOUD_SANDBOX_LEASE_NOT_FOUND);

/** Also one that has expired, unless another desktop has taken its conversation over since. */
const findHeld = ({ sql }: ControlPlane, id: string) =>
  sql.get`SELECT id, workspace_id AS workspaceId, actor_id AS actorId, purpose, reference, tokens,
      expires_at AS expiresAt
    FROM sandbox_leases WHERE id = ${id}` as Lease | undefined;

/**
 * Live leases only. `findHeld` is for renewal, where an expired one still counts.
 */
function findLease(plane: ControlPlane, id: string): Lease | undefined {
  const lease = findHeld(plane, id);
  return lease && lease.expiresAt > plane.now() ? lease : undefined;
}

export function requireOwnLease(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  id: string,
  lease = findLease(plane, id),
) {
  // A missing lease and somebody else's get the same answer, so the reply does not reveal that an
  // id exists. With no lease the first comparison already fails.
  if (lease?.workspaceId !== workspaceId || lease.actorId !== actorId) throw leaseNotFound();
  return lease;
}

/**
 * The name `sandbox/${id}` must stay the same as the one `acquireLease` seals under.
 */
const tokensOf = (plane: ControlPlane, { id, tokens }: Lease) =>
  JSON.parse(openSecret(plane, `sandbox/${id}`, tokens)) as Record<"access" | "desktop", string>;

/** A lease's tokens act as their member, so they end with the membership and not with a sign-in. */
export function authenticateLease(
  plane: ControlPlane,
  id: string,
  kind: "access" | "desktop",
  token: string,
) {
  const lease = findLease(plane, id);
  if (!lease) throw leaseNotFound();
  // `timingSafeEqual` throws on buffers of different lengths. Comparing hashes gives it equal
  // lengths, whatever length of token was sent.
  if (!timingSafeEqual(Buffer.from(hashOf(token)), Buffer.from(hashOf(tokensOf(plane, lease)[kind]))))
    throw new ApiError(401, "CLOUD_SANDBOX_TOKEN_INVALID");
  // Checked on each use, so a member who has been removed or has lost the required role is refused
  // even while the lease is live.
  requireMembership(plane, lease, lease.workspaceId, "MEMBER");
  requireSandbox(plane, lease.workspaceId);
  if (kind === "access" && lease.purpose !== "TASK")
    throw new ApiError(403, "CLOUD_SANDBOX_TASK_LEASE_REQUIRED");
  return lease;
}

function describeLease(plane: ControlPlane, lease: Lease, baseUrl: string): CloudSandboxLease {
  const { id, purpose, reference, expiresAt } = lease;
  const { access, desktop } = tokensOf(plane, lease);
  // `requestId` is the reference, as in a queued answer, so a client can match both to its
  // request. Only a `TASK` lease has a working directory.
  return {
    state: "READY",
    desktopState: "READY",
    requestId: reference,
    leaseId: id,
    instanceId: "local",
    baseUrl,
    accessToken: access,
    desktopUrl: `/v1/desktop/${id}/${desktop}/index.html`,
    mcpPath: `/v1/access/${id}/mcp`,
    expiresAt: new Date(expiresAt).toISOString(),
    retryAfterSeconds: 0,
    ...(purpose === "TASK" && { workingDirectory: cloudWorkbenchSessionDirectory(reference) }),
  };
}

/** Its token stops working at once, and what it left running ends. */
export function endLease(plane: ControlPlane, id: string): Promise<void> {
  // The row goes before the processes are stopped, so that no request can authenticate with this
  // lease while that is still under way.
  plane.sql.run`DELETE FROM sandbox_leases WHERE id = ${id}`;
  return plane.service(sandboxCommands).stopLease(id);
}

/** Whoever takes a conversation over takes its sandbox: two agents never work on one order. */
export function endTaskLeases(plane: ControlPlane, { workspaceId, actorId, reference }: FolderOwner) {
  // Expired leases are included on purpose: their holder could still renew them, and would then
  // share the conversation with its new holder.
  const held = plane.sql.all`SELECT id FROM sandbox_leases
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND purpose = 'TASK' AND reference = ${reference}`;
  return Promise.all(held.map(({ id }) => endLease(plane, id as string)));
}

/** Whether a desktop that works in this conversation is in touch. */
export const holdsTaskLease = (
  { sql, now }: ControlPlane,
  { workspaceId, actorId }: WorkbenchOwnerScope,
  sessionId: string,
): boolean =>
  sql.get`SELECT 1 FROM sandbox_leases WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}
    AND purpose = 'TASK' AND reference = ${sessionId} AND expires_at > ${now()}` !== undefined;

export async function acquireLease(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  { purpose, taskReference: reference }: LeaseRequest,
): Promise<CloudSandboxLease | QueuedLease> {
  requireSandbox(plane, workspaceId);
  const baseUrl = await plane.origin;
  const { sql } = plane;
  const now = plane.now();
  // Its rows are deleted before the call returns; only stopping the processes takes longer. A
  // member with 16 live leases who takes over one of those conversations is thus counted with 15
  // and gets the lease. From here to the insert there must be no `await`: two requests could
  // otherwise both count 15 and both insert.
  const superseded = purpose === "TASK" && endTaskLeases(plane, { workspaceId, actorId, reference });
  const held = sql.get`SELECT count(*) AS leases FROM sandbox_leases
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND purpose = 'TASK' AND expires_at > ${now}`;
  if (purpose === "TASK" && Number(held?.["leases"]) >= MAX_TASK_LEASES_PER_MEMBER) {
    const expiresAt = new Date(now + QUEUE_WAIT_MS).toISOString();
    // Nothing is stored for a queued request and no place is kept. The client asks again, and
    // whoever asks first after a lease ends gets it.
    return { state: "QUEUED", requestId: reference, expiresAt, retryAfterSeconds: QUEUE_RETRY_SECONDS };
  }
  const id = newId();
  const secrets = JSON.stringify({ access: newToken(SANDBOX_TOKEN_PREFIX), desktop: newToken("") });
  const tokens = sealSecret(plane, `sandbox/${id}`, secrets);
  const expiresAt = now + LEASE_LIFETIME_MS;
  sql.run`INSERT INTO sandbox_leases
    VALUES (${id}, ${workspaceId}, ${actorId}, ${purpose}, ${reference}, ${tokens}, ${expiresAt})`;
  // The answer waits until the former holder's commands have stopped, so the new one does not
  // start beside them in the same folder.
  await superseded;
  return describeLease(plane, { id, workspaceId, actorId, purpose, reference, tokens, expiresAt }, baseUrl);
}

export async function renewLease(plane: ControlPlane, caller: WorkspaceCaller, id: string) {
  // Passing `findHeld` replaces the default lookup, so an expired lease is accepted as long as its
  // row exists. Its tokens and folder are unchanged, but a sweep may have stopped its commands in
  // the meantime.
  const held = requireOwnLease(plane, caller, id, findHeld(plane, id));
  const lease = { ...held, expiresAt: plane.now() + LEASE_LIFETIME_MS };
  plane.sql.run`UPDATE sandbox_leases SET expires_at = ${lease.expiresAt} WHERE id = ${id}`;
  return describeLease(plane, lease, await plane.origin);
}

/** For a conversation that was deleted. */
export async function removeTaskFolder(plane: ControlPlane, owner: FolderOwner): Promise<void> {
  // Commands are stopped first, since one still running could write into the folder while it is
  // being removed.
  await endTaskLeases(plane, owner);
  await rm(folderPath(plane, owner), { recursive: true, force: true });
}

/** Ends what expired leases have left running, and clears away after deleted workspaces and closed accounts. */
export async function sweepLeases(plane: ControlPlane): Promise<void> {
  const { sql, now } = plane;
  // Rows stay for `RETURN_MS` beyond their expiry, seven days in which `renewLease` can revive
  // them.
  sql.run`DELETE FROM sandbox_leases WHERE expires_at <= ${now() - RETURN_MS}`;
  sql.run`DELETE FROM sandbox_preparations WHERE expires_at <= ${now()}`;
  const commands = plane.service(sandboxCommands);
  // Goes by expiry and not by the row: commands end at the first sweep after a lease expires,
  // although it may still be renewed. Leases whose rows vanished with a membership or a workspace
  // are caught here too.
  await Promise.all(
    commands.leaseIds.filter((id) => !findLease(plane, id)).map((id) => commands.stopLease(id)),
  );
  const abandoned = sql.all`SELECT workspace_id AS workspaceId, actor_id AS actorId, reference
    FROM abandoned_task_folders` as unknown as readonly FolderOwner[];
  for (const owner of abandoned) {
    await removeTaskFolder(plane, owner);
    // Forgotten only once the folder is gone. If removing it fails, the row remains and a later
    // sweep tries again.
    sql.run`DELETE FROM abandoned_task_folders WHERE workspace_id = ${owner.workspaceId}
      AND actor_id = ${owner.actorId} AND reference = ${owner.reference}`;
  }
  // The folders at this level are named by workspace id, as `folderPath` builds them. Before the
  // first lease has opened a folder there may be nothing to read, which counts as an empty list.
  for (const workspaceId of await readdir(taskFolders(plane)).catch(() => [])) {
    if (sql.get`SELECT 1 FROM workspaces WHERE id = ${workspaceId}`) continue;
    await rm(path.join(taskFolders(plane), workspaceId), { recursive: true, force: true });
  }
}
