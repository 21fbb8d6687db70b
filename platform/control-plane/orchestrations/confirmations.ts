import { calledOrchestration } from "@corvane/client-sdk/orchestrations/graph.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { serviceKey } from "../services.ts";
import { findAppearance } from "../workspaces/membership.ts";
import { loadGraph, orchestrationTable, versionTable, type StoredOrchestration } from "./store.ts";

/**
 * What starts by itself acts with its owner's rights, so it keeps to the version that the owner has confirmed of each
 * orchestration, called ones included, until they take over another. Members for whom nothing starts by itself have
 * no row here. Without a version, a run has asked for one in vain.
 */
export const CREATE_CONFIRMATIONS = `
  CREATE TABLE orchestration_confirmations (
    orchestration_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    snapshot_id TEXT,
    PRIMARY KEY (orchestration_id, actor_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX orchestration_confirmations_of_workspace ON orchestration_confirmations (workspace_id)`;

export interface Owner extends WorkspaceScope {
  readonly actorId: string;
}

/** Provided by whatever starts orchestrations by itself: those that start in a member's name. */
export const unattendedStarts = serviceKey<(owner: Owner) => readonly string[]>(
  "unattended starts of orchestrations",
);

const confirmationOf = ({ sql }: ControlPlane, { actorId }: Owner, orchestrationId: string) =>
  sql.get`SELECT snapshot_id AS snapshotId FROM orchestration_confirmations
    WHERE orchestration_id = ${orchestrationId} AND actor_id = ${actorId}` as
    | { readonly snapshotId: string | null }
    | undefined;

function write(
  plane: ControlPlane,
  { actorId, workspaceId }: Owner,
  orchestrationId: string,
  snapshotId: string | null,
): void {
  plane.sql.run`INSERT INTO orchestration_confirmations
    VALUES (${orchestrationId}, ${actorId}, ${workspaceId}, ${snapshotId})
    ON CONFLICT DO UPDATE SET snapshot_id = excluded.snapshot_id`;
}

export const calledBy = (plane: ControlPlane, snapshotId: string): string[] =>
  loadGraph(plane, snapshotId).nodes.flatMap((node) => calledOrchestration(node) ?? []);

/** Whoever has a flow start by itself has seen what it does now, and what it calls. Later versions wait for them. */
export function confirmPresent(plane: ControlPlane, owner: Owner, orchestrationId: string): void {
  const active = orchestrationTable.find(plane, owner, orchestrationId)?.activeVersion;
  if (confirmationOf(plane, owner, orchestrationId)?.snapshotId) return;
  if (active) confirmVersion(plane, owner, orchestrationId, active.snapshotId);
  else write(plane, owner, orchestrationId, null);
}

export function confirmCalled(plane: ControlPlane, owner: Owner, snapshotId: string): void {
  for (const called of calledBy(plane, snapshotId)) confirmPresent(plane, owner, called);
}

export function confirmVersion(
  plane: ControlPlane,
  owner: Owner,
  orchestrationId: string,
  snapshotId: string,
): void {
  if (versionTable.get(plane, owner, snapshotId).orchestrationId !== orchestrationId)
    throw new ApiError(404, "ORCHESTRATION_VERSION_NOT_FOUND");
  write(plane, owner, orchestrationId, snapshotId);
  confirmCalled(plane, owner, snapshotId);
}

/** Call it when something of the owner's no longer starts by itself, so that they hear no more of its versions. */
export function pruneConfirmations(plane: ControlPlane, owner: Owner): void {
  const needed = new Set<string>();
  const visit = (orchestrationId: string) => {
    if (needed.has(orchestrationId)) return;
    needed.add(orchestrationId);
    const snapshotId = confirmationOf(plane, owner, orchestrationId)?.snapshotId;
    if (snapshotId) calledBy(plane, snapshotId).forEach(visit);
  };
  for (const startsOf of plane.services(unattendedStarts)) startsOf(owner).forEach(visit);
  plane.sql.run`DELETE FROM orchestration_confirmations
    WHERE workspace_id = ${owner.workspaceId} AND actor_id = ${owner.actorId}
      AND orchestration_id NOT IN (SELECT value FROM json_each(${JSON.stringify([...needed])}))`;
}

/** Call it when an orchestration is purged. */
export function removeConfirmationsOf({ sql }: ControlPlane, orchestrationId: string): void {
  sql.run`DELETE FROM orchestration_confirmations WHERE orchestration_id = ${orchestrationId}`;
}

/** Whether it may still start by itself, so that it has to be kept. */
export const isVersionConfirmed = (
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceScope,
  id: string,
): boolean =>
  sql.get`SELECT 1 FROM orchestration_confirmations
    WHERE workspace_id = ${workspaceId} AND snapshot_id = ${id}` !== undefined;

function tell(
  plane: ControlPlane,
  scope: WorkspaceScope,
  { id, name, activeVersion }: StoredOrchestration,
  recipientIds: readonly string[],
): void {
  if (!activeVersion) return;
  const { publishedBy, number } = versionTable.get(plane, scope, activeVersion.snapshotId);
  const member = findAppearance(plane, scope.workspaceId, publishedBy)?.displayName ?? "";
  plane.service(notifier).notify({
    workspaceId: scope.workspaceId,
    recipientIds,
    kind: "EXECUTION",
    source: "AUTOMATION",
    title: (translate) => translate("orchestration.confirmation.title", { name }),
    body: (translate) =>
      [
        translate("orchestration.confirmation.published", { version: number, member }),
        translate("orchestration.confirmation.hint"),
      ].join(" "),
    target: { type: "ORCHESTRATION", id },
    key: `orchestration-version:${activeVersion.snapshotId}`,
    completed: true,
  });
}

/** Call it when another version becomes the active one. Owners needn't confirm what they have published. */
export function announceVersion(
  plane: ControlPlane,
  changedBy: Owner,
  orchestration: StoredOrchestration,
): void {
  const { id, activeVersion } = orchestration;
  if (!activeVersion) return;
  const { snapshotId, number } = activeVersion;
  const { publishedBy } = versionTable.get(plane, changedBy, snapshotId);
  const rows = plane.sql.all`SELECT actor_id AS actorId, snapshot_id AS known FROM orchestration_confirmations
    WHERE orchestration_id = ${id} AND snapshot_id IS NOT ${snapshotId}`;
  const waiting: string[] = [];
  for (const { actorId, known } of rows as unknown as { actorId: string; known: string | null }[]) {
    const isNewer = number > (known === null ? 0 : (versionTable.find(plane, changedBy, known)?.number ?? 0));
    // Going back to an old version of theirs is somebody's decision, too.
    if (actorId === changedBy.actorId || (actorId === publishedBy && isNewer))
      confirmVersion(plane, { ...changedBy, actorId }, id, snapshotId);
    else waiting.push(actorId);
  }
  tell(plane, changedBy, orchestration, waiting);
}

/** The version that may start by itself in the owner's name, if there is one. */
export function confirmedVersion(
  plane: ControlPlane,
  owner: Owner,
  { id, activeVersion }: StoredOrchestration,
): string | undefined {
  const confirmed = confirmationOf(plane, owner, id)?.snapshotId;
  if (confirmed || !activeVersion) return confirmed ?? undefined;
  const { publishedBy } = versionTable.get(plane, owner, activeVersion.snapshotId);
  return publishedBy === owner.actorId ? activeVersion.snapshotId : undefined;
}

/** For a call whose target nobody could have known before. */
export function askToConfirm(plane: ControlPlane, owner: Owner, orchestration: StoredOrchestration): void {
  write(plane, owner, orchestration.id, null);
  tell(plane, owner, orchestration, [owner.actorId]);
}

/** Of the version that runs in place of the active one where something starts by itself for the reader; 0 for none. */
export function keptVersionNumber(
  plane: ControlPlane,
  reader: Owner,
  { id, activeVersion }: StoredOrchestration,
): number | undefined {
  const confirmation = confirmationOf(plane, reader, id);
  if (!confirmation || !activeVersion || confirmation.snapshotId === activeVersion.snapshotId)
    return undefined;
  const { snapshotId } = confirmation;
  return snapshotId === null ? 0 : (versionTable.find(plane, reader, snapshotId)?.number ?? 0);
}
