import { randomUUID } from "node:crypto";
import type { TodayBriefEditionKind } from "@corvane/client-sdk/todayHome/briefBatches.ts";
import type { TodayBriefNotice } from "@corvane/client-sdk/todayHome/brief/editions.ts";
import type { ControlPlane } from "../../module.ts";
import type { TodayMember } from "../changes.ts";
import { isQuietHour, readCompanionPolicy } from "../settings.ts";

export const noticesMigration = `
  CREATE TABLE today_brief_notices (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    local_date TEXT NOT NULL,
    lease_token TEXT,
    lease_until INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    UNIQUE (workspace_id, actor_id, kind),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

const LEASE_MS = 60_000;
/** Later, the edition is no news. */
const NEWS_MS = 6 * 60 * 60_000;

/** A newer edition of the same kind replaces one that nobody has announced. */
export function addNotice(
  { sql, now }: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  { kind, localDate }: { readonly kind: TodayBriefEditionKind; readonly localDate: string },
): void {
  if (kind === "welcome") return;
  sql.run`INSERT OR REPLACE INTO today_brief_notices
    VALUES (${randomUUID()}, ${workspaceId}, ${actorId}, ${kind}, ${localDate}, NULL, 0, ${now()})`;
}

/** What the member's choice of notices is called that this one belongs to. */
const CATEGORY = "brief";

/** Nothing in quiet hours. Other desktops don't see a notice until its lease has ended. */
export const claimBriefNotice = (
  plane: ControlPlane,
  { tenantId, workspaceId, actorId }: TodayMember,
): TodayBriefNotice | Record<string, never> =>
  plane.transaction((): TodayBriefNotice | Record<string, never> => {
    const { sql } = plane;
    const now = plane.now();
    const leaseToken = randomUUID();
    sql.run`DELETE FROM today_brief_notices WHERE created_at < ${now - NEWS_MS}`;
    const policy = readCompanionPolicy(plane, { tenantId, workspaceId, actorId });
    if (!policy.categories.includes(CATEGORY) || isQuietHour(policy, now)) return {};
    const row = sql.get`UPDATE today_brief_notices SET lease_token = ${leaseToken}, lease_until = ${now + LEASE_MS}
      WHERE id = (SELECT id FROM today_brief_notices
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND lease_until <= ${now}
        ORDER BY created_at DESC LIMIT 1)
      RETURNING id, kind, local_date AS localDate`;
    if (!row) return {};
    const { id, kind, localDate } = row as unknown as Pick<TodayBriefNotice, "id" | "kind" | "localDate">;
    return { id, kind, localDate, leaseToken, leaseUntil: new Date(now + LEASE_MS).toISOString() };
  });

/** One that wasn't shown can be claimed again once the lease has ended. */
export function acknowledgeBriefNotice(
  { sql }: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  id: string,
  { leaseToken, delivered }: { readonly leaseToken: string; readonly delivered: boolean },
): void {
  if (!delivered) return;
  sql.run`DELETE FROM today_brief_notices WHERE id = ${id} AND lease_token = ${leaseToken}
    AND workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
}
