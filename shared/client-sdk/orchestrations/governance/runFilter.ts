/*
 * Checks single values of a run filter and turns a whole filter into a request. `runFilterRequest`
 * checks nothing itself, so dates have to pass `isValidRunFilterValue` first: text such as "abc"
 * would make `toISOString` throw a RangeError.
 */
import { isCalendarDate } from "../../usage/reportQuery.ts";
import { isOneOf, isUuid } from "../../validation/values.ts";
import {
  ORCHESTRATION_RUN_MODES,
  ORCHESTRATION_RUN_SOURCES,
  type OrchestrationListFilter,
} from "../productRecords.ts";

const MAX_LENGTH = 200;
const PAGE_SIZES: readonly number[] = [10, 20, 50, 100];

const choices: Readonly<Record<string, readonly string[]>> = {
  source: ["", ...ORCHESTRATION_RUN_SOURCES],
  mode: ["", ...ORCHESTRATION_RUN_MODES],
};

export function isValidRunFilterValue(key: string, value: string | number): boolean {
  if (typeof value === "number") {
    // Rules out 0, negative numbers, fractions and NaN under whichever key.
    const isCount = Number.isSafeInteger(value) && value > 0;
    return isCount && (!key.toLowerCase().endsWith("pagesize") || PAGE_SIZES.includes(value));
  }
  if (value.length > MAX_LENGTH) return false;
  if (Object.hasOwn(choices, key)) return isOneOf(value, choices[key] ?? []);
  if (key === "from" || key === "to") return value === "" || isCalendarDate(value);
  if (key === "actorId" || key === "definitionId") return value === "" || isUuid(value);
  // Other keys, such as `query`, are bound by their length alone.
  return true;
}

/** Midnight where the user is. */
function dayStart(text: string, daysLater = 0): string {
  const [year = 0, month = 1, day = 1] = text.split("-").map(Number);
  // The constructor carries days over, so "2024-12-31" and one day later is 1 January 2025. Adding
  // 24 hours instead would miss midnight when the clocks change.
  return new Date(year, month - 1, day + daysLater).toISOString();
}

/** Whole days of the user's time zone become moments. */
export function runFilterRequest({
  from,
  to,
  ...rest
}: Readonly<Partial<Record<keyof OrchestrationListFilter, string>>>): OrchestrationListFilter {
  const { actorId, definitionId, source, mode } = rest;
  // Empty and missing values are left out, so they don't restrict the runs.
  return {
    ...(from && { from: dayStart(from) }),
    ...(to && { to: dayStart(to, 1) }),
    ...(Object.fromEntries(
      Object.entries({ actorId, definitionId, source, mode }).filter(([, value]) => value),
    ) as OrchestrationListFilter),
  };
}
