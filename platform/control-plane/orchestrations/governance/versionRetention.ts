/*
 * Purges published versions beyond the number that the workspace policy keeps. A pass over the
 * workspace picks the orchestrations that hold more than that and prunes each in a transaction,
 * skipping the first versions in descending order and whatever is still needed.
 */
import type { OrchestrationWorkspacePolicy } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import type { ControlPlane } from "../../module.ts";
import { serviceKey } from "../../services.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import { deleteGraph, orchestrationTable, versionTable, type StoredOrchestration } from "../store.ts";
import { isVersionConfirmed } from "../confirmations.ts";
import { triggerTable } from "./store.ts";

/** Provided by whoever still reads the graphs of published versions, such as the runs of them. */
export const publishedVersionUse =
  serviceKey<(scope: WorkspaceScope, snapshotId: string) => boolean>("published version use");

/** Deletes what the policy keeps no longer, but never what runs now or will. */
export function pruneVersionsOf(
  plane: ControlPlane,
  scope: WorkspaceScope,
  { id: orchestrationId, activeVersion }: StoredOrchestration,
  { publishedVersionRetention }: Pick<OrchestrationWorkspacePolicy, "publishedVersionRetention">,
): void {
  const where = { orchestrationId };
  // With a retention of 3 and five versions, the last two of the descending list are candidates.
  // The active version is taken out after the slice, so it can survive in addition to the three.
  const old = versionTable
    .list(plane, scope, { where, descending: true })
    .slice(publishedVersionRetention)
    .filter(({ id }) => id !== activeVersion?.snapshotId);
  if (old.length === 0) return;
  // Loaded once for all candidates, and only when there are some.
  const bound = new Set(triggerTable.list(plane, scope, { where }).map(({ snapshotId }) => snapshotId));
  for (const { id } of old) {
    const isNeeded =
      bound.has(id) ||
      isVersionConfirmed(plane, scope, id) ||
      plane.services(publishedVersionUse).some((isUsed) => isUsed(scope, id));
    if (isNeeded) continue;
    // The graph is stored under the version's id, so both must go together or the graph would be
    // left without its version.
    versionTable.remove(plane, scope, { id, tag: null, eventType: "OrchestrationVersionPurged" });
    deleteGraph(plane, id);
  }
}

export function pruneVersions(
  plane: ControlPlane,
  scope: WorkspaceScope,
  policy: OrchestrationWorkspacePolicy,
): void {
  // Exactly as many versions as the policy keeps is not too many: at a retention of 3, only
  // orchestrations with four or more are returned.
  const crowded = plane.sql.all`SELECT data ->> '$.orchestrationId' AS id FROM orchestration_versions
    WHERE workspace_id = ${scope.workspaceId}
    GROUP BY data ->> '$.orchestrationId' HAVING count(*) > ${policy.publishedVersionRetention}`;
  for (const { id } of crowded) {
    const orchestration = orchestrationTable.find(plane, scope, id as string);
    if (orchestration) plane.transaction(() => pruneVersionsOf(plane, scope, orchestration, policy));
  }
}
