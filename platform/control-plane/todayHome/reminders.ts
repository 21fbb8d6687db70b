/*
 * Keeps members' reminders and turns their due times into notifications. The reminder is stored as
 * JSON in a table here, while its timing belongs to the triggers service under the same id;
 * next_fire_at is a copy of the next time, by which lists are sorted. Creating and updating set
 * both in one transaction. When a time comes, the service calls back through the trigger owner,
 * which refreshes the copy and notifies the member.
 */
import type {
  TodayReminder,
  TodayReminderMutation,
  TodayReminderPage,
} from "@corvane/client-sdk/todayHome/reminders.ts";
import { newId } from "../ids.ts";
import { ApiError, requireVersion, type ControlPlane } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { fragment, type Row } from "../storage/fragments.ts";
import { pageByNumber, type NumberedPageRequest } from "../storage/paging.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import {
  triggers,
  type Occasion,
  type Schedule,
  type Trigger,
  type TriggerOwner,
} from "../triggers/services.ts";
import { announceTodayChange, memberAudience, type TodayMember } from "./changes.ts";

const TRIGGER_TYPE = "today_reminder";
const LATE_MS = 5 * 60_000;

/**
 * next_fire_at holds milliseconds, and null once no time is left. The cascade removes reminders
 * along with the membership but doesn't reach their triggers; fireReminder removes those when they
 * come due.
 */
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
  CREATE INDEX today_reminders_of_member ON today_reminders (workspace_id, actor_id, next_fire_at)`;

/** One reminder for all the times that pass while the control plane isn't running. */
const scheduleOf = (reminder: TodayReminderMutation): Schedule => ({
  expression: expressionOf(reminder),
  timeZone: reminder.timeZone,
  misfirePolicy: "FIRE_ONCE",
});

/**
 * A one-time reminder becomes a local date and time without an offset, such as
 * 2026-05-04T10:30:00, which counts in the reminder's zone. Others become a cron expression: 08:05
 * each day gives "5 8 * * *", as Number drops the leading zeros, and a weekly one has its week day
 * in the last field.
 */
function expressionOf(reminder: TodayReminderMutation): string {
  const { recurrence, localTime } = reminder;
  if (recurrence === "ONCE") return `${reminder.localDate}T${localTime}:00`;
  const [hour, minute] = localTime.split(":").map(Number);
  return `${minute} ${hour} * * ${recurrence === "WEEKLY" ? reminder.weekDay : "*"}`;
}

const triggerOf = ({ tenantId, workspaceId }: WorkspaceScope, id: string): Trigger => ({
  tenantId,
  workspaceId,
  type: TRIGGER_TYPE,
  id,
});

/**
 * The columns are spread after the JSON, so they win over keys of the same name in it. A reminder
 * that is over has no nextFireAt at all, rather than null.
 */
function toReminder(row: Row): TodayReminder {
  const nextFireAt = row["next_fire_at"] as number | null;
  return {
    ...(JSON.parse(row["reminder"] as string) as TodayReminderMutation),
    id: row["id"] as string,
    version: row["version"] as number,
    ...(nextFireAt !== null && { nextFireAt: new Date(nextFireAt).toISOString() }),
  };
}

/**
 * Updating and deleting rely on this for access: another member's reminder gives the same 404 as
 * an unknown id, and the statements that follow match on the id alone.
 */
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

/**
 * Sets the trigger's schedule and returns its next time in milliseconds, for next_fire_at. A
 * one-time reminder that is over can't be saved again without a later time, even if only its title
 * changes.
 */
function schedule(plane: ControlPlane, caller: TodayMember, id: string, reminder: TodayReminderMutation) {
  try {
    const next = plane.service(triggers).setSchedule(triggerOf(caller, id), scheduleOf(reminder));
    return next === undefined ? null : Date.parse(next);
  } catch (failure) {
    // The reminder itself is valid, so its only time must be over.
    if (!(failure instanceof ApiError)) throw failure;
    throw new ApiError(400, "TODAY_REMINDER_TIME_PAST");
  }
}

/** What comes next stands first, and what is over last. */
export function listReminders(
  plane: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  request: NumberedPageRequest,
): TodayReminderPage {
  // The first sort key is 0 or 1 and puts nulls last, where SQLite would have them first. The id
  // settles ties, so the order is the same from page to page.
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
    // The schedule is set while the parameters are evaluated, so a time that is over throws before
    // the row is written. The values follow the column order of the migration, and 1 is the first
    // version.
    plane.sql.run`INSERT INTO today_reminders VALUES
      (${id}, ${workspaceId}, ${actorId}, ${JSON.stringify(reminder)}, 1, ${schedule(plane, caller, id, reminder)})`;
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
    // The version goes up with each update, so a tag from before it no longer matches. The
    // schedule is set again even when only the title has changed, which keeps next_fire_at in step
    // with the trigger.
    plane.sql.run`UPDATE today_reminders SET reminder = ${JSON.stringify(reminder)}, version = version + 1,
      next_fire_at = ${schedule(plane, caller, id, reminder)} WHERE id = ${id}`;
    announceTodayChange(plane, memberAudience(caller), "reminders");
    return getReminder(plane, caller, id);
  });

export const deleteReminder = (plane: ControlPlane, caller: TodayMember, id: string, tag: string): void =>
  plane.transaction(() => {
    requireVersion(tag, getReminder(plane, caller, id).version);
    plane.sql.run`DELETE FROM today_reminders WHERE id = ${id}`;
    // Nothing in the database ties the trigger to the row, so it is removed here, in the same
    // transaction.
    plane.service(triggers).remove(triggerOf(caller, id));
    announceTodayChange(plane, memberAudience(caller), "reminders");
  });

/** Runs in the transaction that ticks the due time off, so each one makes one notification. */
function fireReminder(plane: ControlPlane, trigger: Trigger, occasion: Occasion): void {
  const service = plane.service(triggers);
  // The trigger doesn't say whose it is, so the row is found by its id alone and supplies the
  // recipient.
  const row = plane.sql.get`SELECT id, actor_id, reminder FROM today_reminders WHERE id = ${trigger.id}`;
  // It went with its member.
  if (!row) return service.remove(trigger);
  // The schedule has moved on before this is called, so this is the time after the one being
  // fired, or undefined after the last.
  const next = service.nextDueAt(trigger);
  plane.sql.run`UPDATE today_reminders SET next_fire_at = ${next ? Date.parse(next) : null}
    WHERE id = ${trigger.id}`;
  const { tenantId, workspaceId, id } = trigger;
  const actorId = row["actor_id"] as string;
  const { title, timeZone } = JSON.parse(row["reminder"] as string) as TodayReminderMutation;
  // An occasion of another kind counts as due now, so it is never late and gets no body.
  const dueAt = occasion.kind === "SCHEDULE" ? Date.parse(occasion.dueAt) : plane.now();
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [actorId],
    kind: "SUBSCRIPTION",
    source: "REMINDER",
    title,
    // "Ann calls in ten minutes" may be over by now.
    ...(plane.now() - dueAt >= LATE_MS && {
      // Names the due time in the reminder's own zone. One due at 10:30 has no body when it fires
      // at 10:34, and has one from 10:35 on.
      body: (_translate, format) => format.date(dueAt, { dateStyle: "full", timeStyle: "short", timeZone }),
    }),
    target: { type: "TODAY_REMINDER", id },
    context: { desktopEligible: true },
    completed: true,
  });
  announceTodayChange(plane, memberAudience({ tenantId, workspaceId, actorId }), "reminders");
}

export const createReminderTrigger = (plane: ControlPlane): TriggerOwner => ({
  type: TRIGGER_TYPE,
  fire: (trigger, occasion) => fireReminder(plane, trigger, occasion),
});
