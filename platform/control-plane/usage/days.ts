/// <reference lib="esnext.temporal" />
import { setImmediate as yieldToEventLoop } from "node:timers/promises";
import type { ControlPlane } from "../module.ts";
import { fragment, joinFragments, runStatement, sqlName } from "../storage/fragments.ts";
import { FIGURES } from "./ledger.ts";

const BATCH = 20_000;
const DAY_MS = 86_400_000;
/** Of a workspace. Each has its own sums, and few people choose another than their own. */
const MAX_ZONES = 16;

/** Calls come in the order of time, so that the day of one is mostly that of the next, too. */
function dateReader(): (time: number, zone: string) => string {
  let last = { zone: "", start: 0, end: 0, date: "" };
  return (time, zone) => {
    if (zone === last.zone && time >= last.start && time < last.end) return last.date;
    const day = Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO(zone).startOfDay();
    last = {
      zone,
      start: day.epochMilliseconds,
      end: day.add({ days: 1 }).startOfDay().epochMilliseconds,
      date: day.toPlainDate().toString(),
    };
    return last.date;
  };
}

export function registerLocalDate(plane: ControlPlane): void {
  const dateOf = dateReader();
  plane.database.function("local_date", { deterministic: true }, (time, zone) =>
    dateOf(Number(time), String(zone)),
  );
}

const names = Object.keys(FIGURES).map(sqlName);
const figures = fragment`calls, unpriced_calls, ${joinFragments(names, ", ")}`;
/** A call without tokens was paid for by another measure, whose price isn't known. */
const sums = fragment`count(*),
  sum(unpriced_tokens > 0 OR input_tokens + output_tokens + cache_read_tokens + cache_write_tokens = 0), ${joinFragments(
    names.map((name) => fragment`sum(${name})`),
    ", ",
  )}`;
const additions = joinFragments(
  [sqlName("calls"), sqlName("unpriced_calls"), ...names].map(
    (name) => fragment`${name} = ${name} + excluded.${name}`,
  ),
  ", ",
);

/** Writes only once a day, so that most reports read only. */
function openZone({ sql, now }: ControlPlane, workspaceId: string, zone: string): number {
  const known = sql.get`SELECT id FROM usage_zones
    WHERE workspace_id = ${workspaceId} AND name = ${zone} AND read_at > ${now() - DAY_MS}`;
  if (known) return known["id"] as number;
  const { id } = sql.get`INSERT INTO usage_zones (workspace_id, name, read_at)
      VALUES (${workspaceId}, ${zone}, ${now()})
    ON CONFLICT DO UPDATE SET read_at = excluded.read_at RETURNING id` as { id: number };
  const unused = sql.all`SELECT id FROM usage_zones WHERE workspace_id = ${workspaceId}
    ORDER BY id = ${id} DESC, read_at DESC LIMIT -1 OFFSET ${MAX_ZONES}`;
  for (const { id: old } of unused as unknown as { id: number }[]) {
    sql.run`DELETE FROM usage_days WHERE zone_id = ${old}`;
    sql.run`DELETE FROM usage_zones WHERE id = ${old}`;
  }
  return id;
}

/** Returns whether any are left. */
function addBatch(plane: ControlPlane, workspaceId: string, zoneId: number, zone: string): boolean {
  const { sql } = plane;
  const { last } = sql.get`SELECT last_call_id AS last FROM usage_zones WHERE id = ${zoneId}` as {
    last: number;
  };
  const { next } = sql.get`SELECT max(id) AS next FROM
    (SELECT id FROM model_calls WHERE id > ${last} ORDER BY id LIMIT ${BATCH})` as { next: number | null };
  if (next === null) return false;
  const calls = fragment`FROM model_calls WHERE id > ${last} AND id <= ${next}
    AND +subject_id IN (SELECT id FROM usage_subjects WHERE workspace_id = ${workspaceId})`;
  const date = fragment`local_date(used_at, ${zone})`;
  runStatement(
    plane,
    fragment`INSERT INTO usage_days (zone_id, date, subject_id, ${figures})
      SELECT ${zoneId}, ${date}, subject_id, ${sums} ${calls} GROUP BY 2, 3
      ON CONFLICT DO UPDATE SET ${additions}`,
  );
  runStatement(
    plane,
    fragment`INSERT INTO usage_whole_days (zone_id, date, ${figures})
      SELECT ${zoneId}, ${date}, ${sums} ${calls} GROUP BY 2
      ON CONFLICT DO UPDATE SET ${additions}`,
  );
  sql.run`UPDATE usage_zones SET last_call_id = ${next} WHERE id = ${zoneId}`;
  return sql.get`SELECT 1 FROM model_calls WHERE id > ${next} LIMIT 1` !== undefined;
}

/**
 * Days begin at another time in each zone. The first report in a zone sums up all calls by day, and the later ones
 * add those that have come since. Returns the zone's id, which it has in this workspace only.
 */
export async function sumUpDays(plane: ControlPlane, workspaceId: string, zone: string): Promise<number> {
  for (;;) {
    const { id, isDone } = plane.transaction(() => {
      const zoneId = openZone(plane, workspaceId, zone);
      return { id: zoneId, isDone: !addBatch(plane, workspaceId, zoneId, zone) };
    });
    if (isDone) return id;
    await yieldToEventLoop();
  }
}
