/*
 * Checks reminders and pages of them, and infers their types from the same schemas. A stored
 * reminder is read twice from one value: first its schedule, where `recurrence` decides whether a
 * date or a weekday is required, then its id, version and next time. Every failure throws the same
 * code.
 */
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { compact, count, emptyAsAbsent, integer, line, timestamp, uuid } from "../validation/schemas.ts";
import { localTime, namedTimeZone } from "./settings.ts";

/** Monday is day 1. The time is that of the clocks in the zone, also after they change. */
export const reminderMutationSchema = z.lazy(() => {
  const common = { title: line(200), timeZone: namedTimeZone, localTime };
  return z.discriminatedUnion("recurrence", [
    z.object({ ...common, recurrence: z.literal("ONCE"), localDate: z.iso.date() }),
    z.object({ ...common, recurrence: z.literal("DAILY") }),
    z.object({ ...common, recurrence: z.literal("WEEKLY"), weekDay: integer(1, 7) }),
  ]);
});

/**
 * Each of the two readings drops the keys it doesn't know, so joining their results gives the
 * whole reminder and nothing else.
 */
const storedFields = z.lazy(() =>
  compact(z.object({ id: uuid, version: count, nextFireAt: emptyAsAbsent(timestamp) })),
);

const pageSchema = z.lazy(() =>
  z.object({ items: z.array(z.unknown()), page: count, pageSize: count, total: count }),
);

const INVALID = "TODAY_REMINDER_INVALID";

export type TodayReminderMutation = z.infer<typeof reminderMutationSchema>;
export type TodayReminder = ReturnType<typeof parseTodayReminder>;
export type TodayReminderPage = ReturnType<typeof parseTodayReminderPage>;

export const parseTodayReminderMutation = (value: unknown): TodayReminderMutation =>
  parse(reminderMutationSchema, value, INVALID);

/** A reminder without `nextFireAt` is over. */
export const parseTodayReminder = (value: unknown) => ({
  ...parseTodayReminderMutation(value),
  ...parse(storedFields, value, INVALID),
});

export function parseTodayReminderPage(value: unknown) {
  const { items, ...page } = parse(pageSchema, value, INVALID);
  // One invalid reminder throws, and with it the whole page is refused.
  return { ...page, items: items.map(parseTodayReminder) };
}
