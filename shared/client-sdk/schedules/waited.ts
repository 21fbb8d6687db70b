import { dayForModels, timesForModels } from "./day.ts";

/** A shorter wait changes nothing that people write, unless the day is another one. */
const WAITED_MS = 10 * 60_000;

/** The system's formatter takes long to load, and its own time zone needs none. */
const dayIn = (time: number, timeZone: string | undefined): string =>
  timeZone === undefined ? new Date(time).toDateString() : dayForModels(time, timeZone);

/** Whether what was written then means another "tomorrow", or another "in an hour", than if it were written now. */
export const hasWaited = (writtenAt: number, now: number, timeZone?: string): boolean =>
  now - writtenAt >= WAITED_MS || dayIn(writtenAt, timeZone) !== dayIn(now, timeZone);

/** Tells an agent when a request was written that has waited, such as for its writer's computer. Nothing for any other. */
export function waitedNote(writtenAt: number | undefined, now: number, timeZone?: string): string {
  if (writtenAt === undefined || !hasWaited(writtenAt, now, timeZone)) return "";
  const timeOf = timesForModels(timeZone);
  return `(The request was written on ${timeOf(writtenAt)}, and could only be read now, on ${timeOf(now)}. Its "today", "tomorrow", "in an hour" and the like count from when it was written.)`;
}
