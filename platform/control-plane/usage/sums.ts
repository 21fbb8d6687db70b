/*
 * Reads a workspace's usage in a range of days and defines how it is added up. selectUsage brings
 * the daily sums up to date and returns queries that share a time zone and a range. Their rows
 * have the shape of Sums, which addUp can add further and figuresOf turns into the figures of a
 * report. entityOf tells which agent, project or model a subject counts for.
 */
import type { UsageCost, UsageFigures } from "@corvane/client-sdk/usage/report.ts";
import type { UsageAttribution } from "@corvane/client-sdk/usage/reportQuery.ts";
import type { ControlPlane } from "../module.ts";
import { allRows, fragment, joinFragments, sqlName, type Fragment } from "../storage/fragments.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { sumUpDays } from "./days.ts";
import { SUBJECT_COLUMNS, type Subject } from "./ledger.ts";
import { PRICE_CURRENCY } from "./services.ts";

/**
 * Its keys make up the type Sums and the fields that addUp goes through. They must match the
 * aliases in the query below, or a sum turns into NaN.
 */
const NOTHING = {
  calls: 0,
  unpricedCalls: 0,
  inputTokens: 0,
  outputTokens: 0,
  cacheReadTokens: 0,
  cacheWriteTokens: 0,
  unpricedTokens: 0,
  elapsedMillis: 0,
  cost: 0,
  cacheSavings: 0,
};

export type Sums = Readonly<typeof NOTHING>;

const FIELDS = Object.keys(NOTHING) as (keyof Sums)[];

const sums = fragment`sum(calls) AS calls, sum(unpriced_calls) AS unpricedCalls, sum(input_tokens) AS inputTokens,
  sum(output_tokens) AS outputTokens, sum(cache_read_tokens) AS cacheReadTokens,
  sum(cache_write_tokens) AS cacheWriteTokens, sum(unpriced_tokens) AS unpricedTokens,
  sum(elapsed_ms) AS elapsedMillis, sum(cost) AS cost, sum(cache_savings) AS cacheSavings`;

/**
 * Without any parts the result is all zeros, which serves as a day without usage.
 */
export function addUp(all: Iterable<Sums>): Sums {
  // A copy, since the loop writes to it and NOTHING is shared.
  const total = { ...NOTHING };
  for (const each of all) for (const name of FIELDS) total[name] += each[name];
  return total;
}

export const totalTokens = (used: Sums): number =>
  used.inputTokens + used.outputTokens + used.cacheReadTokens + used.cacheWriteTokens;

/** Rounded, since sums of fractions end in noise. */
export const costOf = ({ calls, unpricedCalls, cost }: Sums): UsageCost => ({
  amounts: calls > unpricedCalls ? [{ value: Number(cost.toFixed(10)), currency: PRICE_CURRENCY }] : [],
  unpricedRecords: unpricedCalls,
});

/**
 * costOf gives no amount, rather than 0, if no call had a price. The same goes for a day without
 * calls.
 */
export const figuresOf = (used: Sums): UsageFigures => ({
  calls: used.calls,
  inputTokens: used.inputTokens,
  outputTokens: used.outputTokens,
  cacheReadTokens: used.cacheReadTokens,
  cacheWriteTokens: used.cacheWriteTokens,
  totalTokens: totalTokens(used),
  unpricedTokens: used.unpricedTokens,
  elapsedMillis: used.elapsedMillis,
  cost: costOf(used),
});

export type SubjectSums = Sums & Subject;

/** Whom or what a subject's usage is attributed to. */
export const entityOf: Readonly<Record<UsageAttribution, (subject: Subject) => string>> = {
  ORIGIN: ({ actor_id: id }) => id,
  AGENT: ({ worker_id: id }) => id,
  PROJECT: ({ project_id: id }) => id,
  RUNTIME: ({ runtime_id: id }) => id,
  // The provider belongs to the id, as two of them may offer a model of the same name.
  MODEL: ({ provider, model }) => `${provider}/${model}`,
};

/**
 * Dates such as 2026-05-04, the first included and the last not. They are compared as text, which
 * works because that notation sorts by time.
 */
export interface Range {
  readonly from: string;
  readonly to: string;
  readonly zone: string;
}

/**
 * In the order of the table's UNIQUE constraint, whose index can then deliver the groups already
 * sorted.
 */
const subject = joinFragments(SUBJECT_COLUMNS.map(sqlName), ", ");

/**
 * A workspace's usage in a range of days, by day and by subject. Each is grouped in the order of an index, which
 * spares the database to sort what may be a hundred thousand rows.
 */
export async function selectUsage(
  plane: ControlPlane,
  { workspaceId }: WorkspaceScope,
  { from, to, zone }: Range,
) {
  // Must be done before any query, as they read nothing but the daily sums. The id stands for a
  // zone of this one workspace, so a condition on it keeps out the days of others; byMonthAndModel
  // relies on that alone.
  const zoneId = await sumUpDays(plane, workspaceId, zone);
  const isInRange = fragment`zone_id = ${zoneId} AND date >= ${from} AND date < ${to}`;
  return {
    /** `filter` is a condition on `usage_subjects`. */
    byDay(filter?: Fragment) {
      // Whole days no longer know their subjects, so a filter needs the larger table. Either text
      // stops where a condition is due, and the range completes it.
      const source = filter
        ? fragment`usage_days INDEXED BY usage_days_by_date
            WHERE subject_id IN (SELECT id FROM usage_subjects WHERE workspace_id = ${workspaceId} AND ${filter}) AND`
        : fragment`usage_whole_days WHERE`;
      const days = allRows(plane, fragment`SELECT date, ${sums} FROM ${source} ${isInRange} GROUP BY date`);
      return days as unknown as (Sums & { readonly date: string })[];
    },
    // In SQLite, CROSS JOIN fixes the order of the tables. The subjects are read first, in the
    // order of their index, which is also that of the groups.
    bySubject: (filter = fragment`TRUE`) =>
      allRows(
        plane,
        fragment`SELECT ${subject}, ${sums}
          FROM usage_subjects CROSS JOIN usage_days ON subject_id = usage_subjects.id
          WHERE workspace_id = ${workspaceId} AND ${filter} AND ${isInRange} GROUP BY ${subject}`,
      ) as unknown as SubjectSums[],
    // The first seven characters of a date are its month: 2026-05-04 counts for 2026-05. The
    // numbers in GROUP BY mean the first three columns.
    byMonthAndModel: () =>
      allRows(
        plane,
        fragment`SELECT substr(date, 1, 7) AS month, provider, model, ${sums}
          FROM usage_days JOIN usage_subjects ON subject_id = usage_subjects.id
          WHERE ${isInRange} GROUP BY 1, 2, 3`,
      ) as unknown as (Sums & Readonly<Record<"month" | "provider" | "model", string>>)[],
  };
}
