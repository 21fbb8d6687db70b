/*
 * Stores for each trigger when it is next due, and calls the owners of those whose time has come.
 * Setting a schedule works out its first time; after that, fireDueSchedules has to be called again
 * and again, and takes one batch of due rows at a time. Each row moves on in a transaction of its
 * own, before its owner hears of missed and due times. The misfire policy decides how many of the
 * times that went by are still fired. Parsed expressions and their latest answers are cached for
 * the whole process.
 */
import { MAX_COUNTED_MISSES, type MissedTimes } from "@corvane/client-sdk/schedules/missedTimes.ts";
import { Cron } from "croner";
import { ApiError, type ControlPlane } from "../module.ts";
import { workspaceScopeOf } from "../workspaces/membership.ts";
import { triggerOwners, type Schedule, type Trigger } from "./services.ts";

/**
 * A schedule without a further time has no row, so next_due_at is never null. The primary key
 * allows a trigger one schedule. Rows go with their workspace, but an owner that deletes its own
 * record has to remove the schedule itself.
 */
export const schedulesMigration = `
  CREATE TABLE schedules (
    trigger_type TEXT NOT NULL,
    trigger_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    expression TEXT NOT NULL,
    time_zone TEXT NOT NULL,
    misfire_policy TEXT NOT NULL,
    max_catch_up INTEGER NOT NULL,
    next_due_at INTEGER NOT NULL,
    PRIMARY KEY (trigger_type, trigger_id)
  ) STRICT;
  CREATE INDEX schedules_of_workspace ON schedules (workspace_id);
  CREATE INDEX schedules_by_due_time ON schedules (next_due_at)`;

/** Later than this, a due time counts as missed. */
const GRACE_MS = 60_000;
const MAX_CATCH_UP = 100;
const BATCH_SIZE = 100;

interface StoredSchedule extends Required<Schedule> {
  readonly type: string;
  readonly id: string;
  readonly workspaceId: string;
  readonly nextDueAt: number;
}

const MAX_PARSED = 1000;
const parsed = new Map<string, Cron>();

/** Most schedules are the same few, and parsing one costs more than finding its next time. */
function timesOf({ expression, timeZone }: Pick<Schedule, "expression" | "timeZone">): Cron {
  // The zone belongs to the key, because the same expression means other moments elsewhere. An
  // expression that can't be parsed throws before anything is cached. A full map is emptied as a
  // whole, and the current entry is put back.
  const key = `${timeZone} ${expression}`;
  const times = parsed.get(key) ?? new Cron(expression, { timezone: timeZone });
  if (parsed.size >= MAX_PARSED) parsed.clear();
  parsed.set(key, times);
  return times;
}

/**
 * One answer for each parsed expression, held weakly so that it goes when the expression is
 * dropped from the map above.
 */
const latestNext = new WeakMap<Cron, { readonly after: number; readonly next: number | undefined }>();

/** Those that are due together ask for the same. */
function nextAfter(times: Cron, after: number): number | undefined {
  const latest = latestNext.get(times);
  if (latest?.after === after) return latest.next;
  const next = times.nextRun(new Date(after))?.getTime();
  latestNext.set(times, { after, next });
  return next;
}

/**
 * An expression that can't be parsed and one with no time left end in the same 422.
 */
function firstDueTime(schedule: Schedule, now: number): number {
  try {
    const first = nextAfter(timesOf(schedule), now);
    if (first !== undefined) return first;
  } catch {
    // The parser's messages are for developers.
  }
  throw new ApiError(422, "TRIGGER_SCHEDULE_INVALID");
}

export function setSchedule(
  { sql, now }: ControlPlane,
  { type, id, workspaceId }: Trigger,
  schedule: Schedule | undefined,
): string | undefined {
  if (!schedule) {
    sql.run`DELETE FROM schedules WHERE trigger_type = ${type} AND trigger_id = ${id}`;
    return undefined;
  }
  const { expression, timeZone, misfirePolicy, maxCatchUp = 1, notBefore = 0 } = schedule;
  // Only a row with the same expression and zone is found, so a change of either starts afresh.
  // Otherwise the stored time is kept, even if it is past and not yet fired: a daily 10:30 saved
  // again at 10:31 still fires for today.
  const stored = sql.get`SELECT next_due_at FROM schedules WHERE trigger_type = ${type} AND trigger_id = ${id}
    AND expression = ${expression} AND time_zone = ${timeZone}`;
  const known = stored && Number(stored["next_due_at"]);
  // The search begins after the given moment, so one millisecond less lets a time exactly at
  // notBefore count.
  const after = Math.max(now(), notBefore - 1);
  // The beginning may have been moved, either way.
  const isKept =
    known !== undefined && known >= notBefore && known <= (nextAfter(timesOf(schedule), after) ?? Infinity);
  // The stored time gives way when it lies before notBefore, or when an earlier beginning allows
  // an earlier time. Infinity stands in when there is no further time, so a single time that is
  // due but not fired is kept and not refused.
  const nextDueAt = isKept ? known : firstDueTime(schedule, after);
  sql.run`INSERT OR REPLACE INTO schedules VALUES
    (${type}, ${id}, ${workspaceId}, ${expression}, ${timeZone}, ${misfirePolicy}, ${maxCatchUp}, ${nextDueAt})`;
  return new Date(nextDueAt).toISOString();
}

export function nextDueAt({ sql }: ControlPlane, { type, id }: Trigger): string | undefined {
  const row = sql.get`SELECT next_due_at FROM schedules WHERE trigger_type = ${type} AND trigger_id = ${id}`;
  return row && new Date(Number(row["next_due_at"])).toISOString();
}

/** The due times to fire for, oldest first. */
function timesToFire(schedule: StoredSchedule, times: Cron, now: number, isOnlyOne: boolean): Date[] {
  const { misfirePolicy, maxCatchUp, nextDueAt: firstDueAt } = schedule;
  const limit = misfirePolicy === "CATCH_UP" ? Math.min(Math.max(maxCatchUp, 1), MAX_CATCH_UP) : 1;
  // SKIP accepts only times of the last minute; with 0 the other policies accept however old a
  // time.
  const earliest = misfirePolicy === "SKIP" ? now - GRACE_MS : 0;
  if (isOnlyOne) return firstDueAt >= earliest ? [new Date(firstDueAt)] : [];
  const found: Date[] = [];
  // Walks backwards from now, so the limit keeps the latest times, and unshift puts them in order.
  // Hourly from 08:00, at 11:30 with a limit of 2, it finds 11:00 and then 10:00 and returns
  // 10:00, 11:00.
  let before = new Date(now + 1);
  while (found.length < limit) {
    const [time] = times.previousRuns(1, before) ?? [];
    // Times before the stored one are already dealt with or older than the schedule, so the walk
    // ends there.
    if (!time || time.getTime() < Math.max(firstDueAt, earliest)) break;
    found.unshift(time);
    before = time;
  }
  return found;
}

/** Those before the ones that are fired for. */
function missedTimes(
  { nextDueAt: first }: StoredSchedule,
  times: Cron,
  now: number,
  [fired]: readonly Date[],
): MissedTimes | undefined {
  // When nothing is fired, everything up to now counts as missed. In the hourly example the end is
  // 10:00, which leaves 08:00 and 09:00, a count of 2.
  const end = fired?.getTime() ?? now + 1;
  if (first >= end) return undefined;
  let count = 1;
  for (let time = nextAfter(times, first); time !== undefined && time < end; time = nextAfter(times, time))
    if (++count === MAX_COUNTED_MISSES) break;
  // Looked up from the end and not taken from the loop, so it is right even when the count stopped
  // at its maximum.
  const last = (count > 1 && times.previousRuns(1, new Date(end))?.[0]) || new Date(first);
  return { first: new Date(first).toISOString(), last: last.toISOString(), count };
}

/** Moving on to the next due time commits together with what the owner records. */
function fire(plane: ControlPlane, schedule: StoredSchedule, now: number): void {
  const { type, id, workspaceId } = schedule;
  const trigger = { ...workspaceScopeOf(plane, workspaceId), type, id };
  const times = timesOf(schedule);
  const following = nextAfter(times, schedule.nextDueAt);
  // If the time after the stored one is still ahead, or there is none, just one is due and no
  // search backwards is needed. Otherwise the next time is sought from now, which leaps over the
  // backlog.
  const isOnlyOne = following === undefined || following > now;
  const next = isOnlyOne ? following : nextAfter(times, now);
  // This comes before the owner is called, so the owner can read the following time, and a
  // schedule that it sets or removes isn't overwritten afterwards.
  const { changes } =
    next === undefined
      ? plane.sql.run`DELETE FROM schedules
          WHERE trigger_type = ${type} AND trigger_id = ${id} AND next_due_at = ${schedule.nextDueAt}`
      : plane.sql.run`UPDATE schedules SET next_due_at = ${next}
          WHERE trigger_type = ${type} AND trigger_id = ${id} AND next_due_at = ${schedule.nextDueAt}`;
  // Another trigger of the batch has changed or removed it.
  if (changes === 0) return;
  const owner = plane.services(triggerOwners).find((each) => each.type === type);
  // A failure of the owner is logged and stops here. The schedule still moves on and the other
  // times get their turn, but the failed one isn't tried again.
  const tryTo = (act: () => void) => {
    try {
      plane.transaction(act);
    } catch (failure) {
      console.error(`[control-plane] The ${type} ${id} failed to start at its due time.`, failure);
    }
  };
  const due = timesToFire(schedule, times, now, isOnlyOne);
  // Counted only for an owner that has a use for it, and reported before the later times are
  // fired.
  const missed = owner?.miss && missedTimes(schedule, times, now, due);
  if (missed) tryTo(() => owner.miss?.(trigger, missed));
  for (const time of due) tryTo(() => owner?.fire(trigger, { kind: "SCHEDULE", dueAt: time.toISOString() }));
}

/** Returns whether more may be due. Many are due on the hour, and requests get their turn between the batches. */
export function fireDueSchedules(plane: ControlPlane): boolean {
  // One moment for the whole batch, so schedules with the same expression can share the cached
  // answer.
  const now = plane.now();
  const due = plane.sql.all`SELECT trigger_type AS type, trigger_id AS id, workspace_id AS workspaceId,
      expression, time_zone AS timeZone, misfire_policy AS misfirePolicy, max_catch_up AS maxCatchUp,
      next_due_at AS nextDueAt
    FROM schedules WHERE next_due_at <= ${now} ORDER BY next_due_at LIMIT ${BATCH_SIZE}`;
  // A full batch may have left rows behind; if exactly 100 were due, the next call simply finds
  // none.
  let hasMore = due.length === BATCH_SIZE;
  for (const schedule of due as unknown as StoredSchedule[]) {
    try {
      plane.transaction(() => fire(plane, schedule, now));
    } catch (failure) {
      console.error("[control-plane] A schedule could not be moved on; it is tried again.", failure);
      // The failed row is still due and would head the next batch, so asking for another at once
      // could go round in circles.
      hasMore = false;
    }
  }
  return hasMore;
}
