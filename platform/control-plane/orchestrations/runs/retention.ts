import type {
  CleanupResult,
  OrchestrationWorkspacePolicy,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { deleteFile, findFile } from "../../files/fileStore.ts";
import { isFileInUse } from "../../files/owners.ts";
import type { ControlPlane } from "../../module.ts";
import { allRows, fragment, runStatement } from "../../storage/fragments.ts";
import type { WorkspaceScope } from "../../storage/records.ts";

const DAY_MS = 24 * 60 * 60_000;

/** Deletes finished runs that the policy keeps no longer; debug runs go earlier. */
export function deleteExpiredRuns(
  plane: ControlPlane,
  { workspaceId }: WorkspaceScope,
  { runRetentionDays, debugRetentionDays, snapshotRetentionDays }: OrchestrationWorkspacePolicy,
): Partial<CleanupResult> {
  const before = (days: number) => new Date(plane.now() - days * DAY_MS).toISOString();
  const expired = fragment`workspace_id = ${workspaceId} AND is_live = 0 AND record ->> 'updatedAt' <
    iif(record ->> 'source' = 'DEBUG', ${before(debugRetentionDays)}, ${before(runRetentionDays)})`;
  return plane.transaction(() => {
    // What nodes took and gave goes earlier than the fact that they ran.
    const cleared = runStatement(
      plane,
      fragment`DELETE FROM orchestration_node_runs WHERE run_id IN (SELECT id FROM orchestration_runs
        WHERE workspace_id = ${workspaceId} AND is_live = 0 AND record ->> 'updatedAt' < ${before(snapshotRetentionDays)})`,
    );
    // A run of a graph that wasn't published has a copy of it.
    runStatement(
      plane,
      fragment`DELETE FROM orchestration_graphs WHERE id IN (SELECT id FROM orchestration_runs WHERE ${expired})`,
    );
    // Where somebody has asked for a long result, its file stays.
    const results = allRows(
      plane,
      fragment`SELECT record ->> 'resultFileId' AS id FROM orchestration_runs
        WHERE ${expired} AND record ->> 'resultFileId' IS NOT NULL`,
    );
    for (const { id } of results) {
      const file = findFile(plane, id as string);
      if (file && !isFileInUse(plane, file)) deleteFile(plane, file);
    }
    const purged = runStatement(plane, fragment`DELETE FROM orchestration_runs WHERE ${expired}`);
    return { purgedRuns: Number(purged.changes), clearedAttemptSnapshots: Number(cleared.changes) };
  });
}
