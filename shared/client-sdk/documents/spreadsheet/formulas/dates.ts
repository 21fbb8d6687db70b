/*
 * Counts full months once, derives years and leftover months from them, and measures leftover days
 * from a start moved close to the end.
 */
import { CellError, dateOf, dayNumber } from "./values.ts";

/** DATEDIF: the full years, months or days between two dates, or what is left of them beside the larger ones. */
export function dateDifference(start: number, end: number, unit: string): number {
  const [from, to] = [dateOf(start), dateOf(end)];
  if (Math.floor(start) > Math.floor(end)) throw new CellError("#NUM!");
  // From 2023-11-20 to 2025-02-05 this is 24 + 2 - 11 - 1 = 14, as the last month isn't full. "Y"
  // is then 1, "YM" 2, and "MD" counts 16 days from 2025-01-20.
  const months = (to.year - from.year) * 12 + to.month - from.month - (to.day < from.day ? 1 : 0);
  const since = (year: number, month: number) => Math.floor(end) - dayNumber(year, month, from.day);
  switch (unit.toUpperCase()) {
    case "Y":
      return Math.floor(months / 12);
    case "M":
      return months;
    case "D":
      return Math.floor(end) - Math.floor(start);
    case "YM":
      return months % 12;
    case "MD":
      return since(to.year, to.day < from.day ? to.month - 1 : to.month);
    case "YD": {
      const isBefore = to.month < from.month || (to.month === from.month && to.day < from.day);
      return since(isBefore ? to.year - 1 : to.year, from.month);
    }
    default:
      throw new CellError("#NUM!");
  }
}
