import type { TodayReminder, TodayReminderMutation } from "@corvane/client-sdk/todayHome/reminders.ts";
import { localTimeZone } from "@corvane/client-sdk/automations/schedule.ts";
import { reminderMutationOf } from "@corvane/client-sdk/todayHome/reminderText.ts";

const HOUR_MS = 60 * 60_000;

/** Every field that a reminder may have, so that changing how often it comes loses none. */
export interface ReminderDraft {
  readonly title: string;
  readonly recurrence: TodayReminderMutation["recurrence"];
  readonly localTime: string;
  readonly localDate: string;
  readonly weekDay: number;
  readonly timeZone: string;
}

const two = (value: number) => String(value).padStart(2, "0");

const dateText = (date: Date) => `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;

/** Of a reminder as it stands, or of a new one at the next full hour. */
export function reminderDraft(reminder: TodayReminder | undefined, now: number): ReminderDraft {
  const next = new Date(now + HOUR_MS);
  return {
    title: "",
    recurrence: "ONCE",
    localTime: `${two(next.getHours())}:00`,
    localDate: dateText(next),
    weekDay: next.getDay() || 7,
    timeZone: localTimeZone(),
    ...(reminder && reminderMutationOf(reminder)),
  };
}

export function mutationOfDraft(draft: ReminderDraft): TodayReminderMutation {
  const { recurrence, localDate, weekDay, localTime, timeZone } = draft;
  const common = { title: draft.title.trim(), localTime, timeZone };
  if (recurrence === "ONCE") return { ...common, recurrence, localDate };
  return recurrence === "WEEKLY" ? { ...common, recurrence, weekDay } : { ...common, recurrence };
}

export interface ReminderGroups {
  readonly today: readonly TodayReminder[];
  readonly later: readonly TodayReminder[];
  readonly repeating: readonly TodayReminder[];
  /** Those that have come and don't come again. */
  readonly past: readonly TodayReminder[];
}

/** The one whose form is open, and the group in which it was opened. */
export interface EditedReminder {
  readonly id: string;
  readonly group?: keyof ReminderGroups;
}

/**
 * Each reminder stands in one group. They come in the order in which they are due. One that is being edited stays where
 * it is, since a form that moves would lose what was typed.
 */
export function groupReminders(
  reminders: readonly TodayReminder[],
  now: number,
  edited?: EditedReminder,
): ReminderGroups {
  const groups = Map.groupBy(reminders, ({ id, nextFireAt, recurrence }) => {
    if (id === edited?.id && edited.group) return edited.group;
    if (nextFireAt === undefined) return "past";
    if (new Date(nextFireAt).toDateString() === new Date(now).toDateString()) return "today";
    return recurrence === "ONCE" ? "later" : "repeating";
  });
  const of = (name: keyof ReminderGroups) => groups.get(name) ?? [];
  return { today: of("today"), later: of("later"), repeating: of("repeating"), past: of("past") };
}
