/// <reference lib="esnext.temporal" />
import type {
  TodayReminder,
  TodayReminderMutation,
  TodayReminderPage,
} from "@corvane/client-sdk/todayHome/reminders.ts";
import { newId } from "../ids.ts";
import { ApiError, requireVersion, type ControlPlane } from "../module.ts";
import { fragment, type Row } from "../storage/fragments.ts";
import { pageByNumber, type NumberedPageRequest } from "../storage/paging.ts";
import { announceTodayChange, memberAudience, type TodayMember } from "./changes.ts";

export const remindersMigration = `
  CREATE TABLE today_reminders (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    reminder TEXT NOT NULL,
    version INTEGER NOT NULL,
    next_fire_at INTEGER,
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT;
  CREATE INDEX today_reminders_of_member ON today_reminders (workspace_id, actor_id, next_fire_at);
  CREATE INDEX today_reminders_due ON today_reminders (next_fire_at) WHERE next_fire_at IS NOT NULL`;

/** The first time after `after`; nothing once the reminder is over. A time that the clocks skip moves on by as much. */
export function nextReminderTime(reminder: TodayReminderMutation, after: number): number | undefined {
  const { recurrence, timeZone, localTime: plainTime } = reminder;
  const timeOn = (date: Temporal.PlainDate) =>
    date.toZonedDateTime({ timeZone, plainTime }).epochMilliseconds;
  if (recurrence === "ONCE") {
    const time = timeOn(Temporal.PlainDate.from(reminder.localDate));
    return time > after ? time : undefined;
  }
  const isRightDay = (date: Temporal.PlainDate) =>
    recurrence === "DAILY" || date.dayOfWeek === reminder.weekDay;
  let date = Temporal.Instant.fromEpochMilliseconds(after).toZonedDateTimeISO(timeZone).toPlainDate();
  while (!isRightDay(date) || timeOn(date) <= after) date = date.add({ days: 1 });
  return timeOn(date);
}

function toReminder(row: Row): TodayReminder {
  const nextFireAt = row["next_fire_at"] as number | null;
  return {
    ...(JSON.parse(row["reminder"] as string) as TodayReminderMutation),
    id: row["id"] as string,
    version: row["version"] as number,
    ...(nextFireAt !== null && { nextFireAt: new Date(nextFireAt).toISOString() }),
  };
}

function getReminder(
  { sql }: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  id: string,
): TodayReminder {
  const row = sql.get`SELECT id, reminder, version, next_fire_at FROM today_reminders
    WHERE id = ${id} AND workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  if (!row) throw new ApiError(404, "TODAY_REMINDER_NOT_FOUND");
  return toReminder(row);
}

function requireFutureTime(plane: ControlPlane, reminder: TodayReminderMutation): number {
  const time = nextReminderTime(reminder, plane.now());
  if (time === undefined) throw new ApiError(400, "TODAY_REMINDER_TIME_PAST");
  return time;
}

/** What comes next stands first, and what is over last. */
export function listReminders(
  plane: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  request: NumberedPageRequest,
): TodayReminderPage {
  const { items, ...page } = pageByNumber(
    plane,
    fragment`SELECT id, reminder, version, next_fire_at FROM today_reminders
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}
      ORDER BY next_fire_at IS NULL, next_fire_at, id DESC`,
    request,
  );
  return { ...page, items: items.map(toReminder) };
}

export const createReminder = (
  plane: ControlPlane,
  caller: TodayMember,
  reminder: TodayReminderMutation,
): TodayReminder =>
  plane.transaction(() => {
    const id = newId();
    const { workspaceId, actorId } = caller;
    plane.sql.run`INSERT INTO today_reminders VALUES
      (${id}, ${workspaceId}, ${actorId}, ${JSON.stringify(reminder)}, 1, ${requireFutureTime(plane, reminder)})`;
    announceTodayChange(plane, memberAudience(caller), "reminders");
    return getReminder(plane, caller, id);
  });

export const updateReminder = (
  plane: ControlPlane,
  caller: TodayMember,
  id: string,
  tag: string,
  reminder: TodayReminderMutation,
): TodayReminder =>
  plane.transaction(() => {
    requireVersion(tag, getReminder(plane, caller, id).version);
    plane.sql.run`UPDATE today_reminders SET reminder = ${JSON.stringify(reminder)}, version = version + 1,
      next_fire_at = ${requireFutureTime(plane, reminder)} WHERE id = ${id}`;
    announceTodayChange(plane, memberAudience(caller), "reminders");
    return getReminder(plane, caller, id);
  });

export const deleteReminder = (plane: ControlPlane, caller: TodayMember, id: string, tag: string): void =>
  plane.transaction(() => {
    requireVersion(tag, getReminder(plane, caller, id).version);
    plane.sql.run`DELETE FROM today_reminders WHERE id = ${id}`;
    announceTodayChange(plane, memberAudience(caller), "reminders");
  });
