/*
 * Turns what a caller knows about one read of a source into a checked coverage entry. The input's
 * flags are folded into a single status, the remaining fields pass through as they are, and the
 * schema has the last word, so a malformed entry throws instead of being returned.
 */
import * as z from "zod/mini";
import { tryParse } from "../../validation/parse.ts";
import { boundedString, count, list, timestamp } from "../../validation/schemas.ts";
import { present } from "../../validation/values.ts";
import type { TodayBriefSourceCoverage, TodayBriefSourceScope } from "./materials.ts";

const name = boundedString(200, 1);

/**
 * Built at first use. Keys that aren't listed are refused, so a new field of the input needs a
 * line here too, or entries that carry it throw.
 */
const coverageSchema = z.lazy(() =>
  z.strictObject({
    id: name,
    source: name,
    observedAt: timestamp,
    status: z.enum(["unconfigured", "failed", "available", "empty"]),
    returnedCount: count,
    totalCount: z.optional(count),
    scope: z.optional(
      z.strictObject({
        kind: name,
        selection: z.optional(name),
        page: z.optional(count),
        pageSize: z.optional(count),
        limit: z.optional(count),
        perItemLimit: z.optional(count),
        folderKinds: z.optional(list(name, 20)),
        otherSkipped: z.optional(z.boolean()),
        queryKey: z.optional(name),
      }),
    ),
    individualUnknown: z.optional(z.literal(true)),
  }),
);

export interface TodayBriefCoverageInput {
  readonly id: string;
  readonly source: string;
  readonly observedAt: string;
  readonly configured?: boolean;
  readonly failed?: boolean;
  readonly returnedCount: number;
  readonly totalCount?: number | undefined;
  readonly scope?: TodayBriefSourceScope;
  /** False where the entry says which single items were read. */
  readonly individualUnknown?: boolean;
}

/** Tells a source that had nothing to say from one that could not be read, or that the member hasn't set up. */
export function createTodayBriefSourceCoverage({
  configured,
  failed,
  individualUnknown,
  returnedCount,
  ...entry
}: TodayBriefCoverageInput): TodayBriefSourceCoverage {
  const isConfigured = configured !== false;
  const answered = returnedCount > 0 ? "available" : "empty";
  // An unconfigured source outranks a failed one: configured false, failed true and 5 returned
  // give "unconfigured" with a count of 0. A failed source keeps its count. Leaving
  // individualUnknown out means true.
  const coverage = present({
    ...entry,
    status: isConfigured ? (failed ? "failed" : answered) : "unconfigured",
    returnedCount: isConfigured ? returnedCount : 0,
    individualUnknown: individualUnknown === false ? undefined : true,
  });
  const parsed = tryParse(coverageSchema, coverage);
  if (!parsed) throw new Error("TODAY_BRIEF_SOURCE_COVERAGE_INVALID");
  return present(parsed) as TodayBriefSourceCoverage;
}
