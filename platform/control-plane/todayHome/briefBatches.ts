/*
 * Keeps the finished brief editions of a member, separately for each locale, and takes withdrawn
 * sources out of them. Saving lets the newer of two versions with one id win and then trims the
 * list to the newest ones. A withdrawal finds the rows that mention a source, and rewrites or
 * deletes them. Both run in a transaction and announce a change of the "briefs" area.
 */
import { MAX_BRIEF_BATCHES, readTodayBriefBatches } from "@corvane/client-sdk/todayHome/briefBatches.ts";
import { withoutTodayBriefSources } from "@corvane/client-sdk/todayHome/brief/edition/stored.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { forgetCheckpoints } from "./briefs/executions.ts";
import { announceTodayChange, memberAudience, type TodayMember } from "./changes.ts";
import type { BriefSourceWithdrawal } from "./services.ts";

export const briefBatchesMigration = `
  CREATE TABLE today_brief_batches (
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    locale TEXT NOT NULL,
    id TEXT NOT NULL,
    generated_at INTEGER NOT NULL,
    batch TEXT NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, locale, id),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

export const listBriefBatches = (
  { sql }: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  locale: string,
): string[] =>
  sql.all`SELECT batch FROM today_brief_batches
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND locale = ${locale}
    ORDER BY generated_at DESC`.map((row) => row["batch"] as string);

/** Of one edition that two desktops have composed, the newer one stays. */
export function saveBriefBatch(plane: ControlPlane, caller: TodayMember, locale: string, text: string): void {
  // The reader takes a JSON list, so the brackets make one of a single edition. A text like "a,b"
  // would become two, which the next line refuses.
  const [batch, ...others] = readTodayBriefBatches(`[${text}]`);
  if (!batch || others.length > 0) throw new ApiError(400, "TODAY_BRIEF_BATCH_INVALID");
  const { workspaceId, actorId } = caller;
  // A clock that runs ahead must not keep later ones out.
  const generatedAt = Math.min(Date.parse(batch.generatedAt), plane.now());
  plane.transaction(() => {
    // An equal time replaces the row too, so saving the same edition again works. An older one
    // leaves the row alone and reports 0 changes, and then nothing is trimmed or announced.
    const { changes } = plane.sql.run`INSERT INTO today_brief_batches
      VALUES (${workspaceId}, ${actorId}, ${locale}, ${batch.id}, ${generatedAt}, ${text})
      ON CONFLICT DO UPDATE SET generated_at = excluded.generated_at, batch = excluded.batch
        WHERE excluded.generated_at >= generated_at`;
    if (changes === 0) return;
    // Counted within one locale, so many English editions don't push out others. The row just
    // saved goes as well if it is older than the ones that are kept.
    plane.sql.run`DELETE FROM today_brief_batches
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND locale = ${locale} AND id NOT IN (
        SELECT id FROM today_brief_batches
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND locale = ${locale}
        ORDER BY generated_at DESC LIMIT ${MAX_BRIEF_BATCHES})`;
    announceTodayChange(plane, memberAudience(caller), "briefs");
  });
}

/** Made out of a member's workspaces, as what they withdraw may be quoted in each. */
export const createBriefSourceWithdrawal =
  (plane: ControlPlane) =>
  (
    { tenantId, actorId, workspaceId }: BriefSourceWithdrawal["member"],
    change: BriefSourceWithdrawal["change"],
  ): void =>
    plane.transaction(() => {
      const { sql } = plane;
      const mentions = JSON.stringify(change.mentions);
      // The text search only preselects rows; what is really cited is decided below on the parsed
      // edition. Without a workspaceId, ifnull compares the column with itself and every workspace
      // of the tenant counts.
      const rows = sql.all`SELECT rowid AS position, workspace_id AS workspaceId, batch FROM today_brief_batches
        WHERE actor_id = ${actorId} AND workspace_id IN (SELECT id FROM workspaces WHERE tenant_id = ${tenantId})
          AND ifnull(${workspaceId ?? null}, workspace_id) = workspace_id
          AND EXISTS (SELECT 1 FROM json_each(${mentions}) WHERE instr(batch, value) > 0)`;
      const changed = new Set<string>();
      for (const { position, workspaceId: of, batch: text } of rows) {
        const [batch] = readTodayBriefBatches(`[${text as string}]`);
        const next = batch && withoutTodayBriefSources(batch, change.withdrawnOf);
        // Getting the same object back means that nothing was cited. A row that can't be read has
        // no next version and is deleted, like one of which nothing is left.
        if (batch && next === batch) continue;
        changed.add(of as string);
        if (next)
          sql.run`UPDATE today_brief_batches SET batch = ${JSON.stringify(next)} WHERE rowid = ${position as number}`;
        else sql.run`DELETE FROM today_brief_batches WHERE rowid = ${position as number}`;
      }
      // A page may be showing what is finished of an edition that is still being written.
      for (const of of forgetCheckpoints(plane, { tenantId, actorId, workspaceId }, change.mentions))
        changed.add(of);
      // A set, as one workspace may have lost several editions and some checkpoints but needs one
      // announcement.
      for (const of of changed)
        announceTodayChange(plane, { tenantId, workspaceId: of, targetUserId: actorId }, "briefs");
    });
