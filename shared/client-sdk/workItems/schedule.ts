const SCHEDULE = /^(\d{4}-\d\d-\d\d)(?:(T\d\d:\d\d)(?::00)?)?$/;

/** A start or due date as "2027-03-01T09:30", without a zone; such values sort like time. */
export function normalizeWorkItemSchedule(text: string | undefined, endOfDay = false): string | undefined {
  const trimmed = text?.trim();
  if (!trimmed) return undefined;
  const [, date = "", time = endOfDay ? "T23:59" : "T00:00"] = SCHEDULE.exec(trimmed) ?? [];
  const value = date + time;
  // The parser rolls 30 February over into March.
  if (new Date(`${value}:00Z`).toJSON()?.slice(0, 16) !== value) throw new Error("WORK_ITEM_DATE_INVALID");
  return value;
}
