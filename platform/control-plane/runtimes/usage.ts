/// <reference lib="esnext.temporal" />
import { ApiError, type ControlPlane } from "../module.ts";
import { allRows, fragment } from "../storage/fragments.ts";
import { callsOf } from "../usage/services.ts";

const HOUR_MS = 3_600_000;

interface HourRow {
  /** Since 1970. */
  readonly hour: number;
  readonly model: string;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly cacheReadTokens: number;
  readonly cacheWriteTokens: number;
  readonly elapsedMillis: number;
  readonly cost: number;
  readonly unpricedTokens: number;
}

/**
 * Both ends must be instants that Temporal can parse. Whatever it rejects, in either time or in
 * the zone, comes out as the same 400.
 */
function readWindow(from: string, to: string, timeZone: string) {
  try {
    const [start, end] = [Temporal.Instant.from(from), Temporal.Instant.from(to)];
    // The result is dropped. The conversion is made because it throws on an unknown time zone,
    // which gives a 400 here instead of a failure once the rows are mapped.
    start.toZonedDateTimeISO(timeZone);
    return { start: start.epochMilliseconds, end: end.epochMilliseconds };
  } catch {
    throw new ApiError(400, "REQUEST_INVALID");
  }
}

/** Of the executions' model calls. */
export function runtimeUsage(
  plane: ControlPlane,
  runtimeId: string,
  ...[from, to, timeZone]: [from: string, to: string, timeZone: string]
) {
  const { start, end } = readWindow(from, to, timeZone);
  // GROUP BY 1, 2 means the hour and the model, so a model that was used in three hours gives
  // three rows.
  const rows = allRows(
    plane,
    fragment`SELECT used_at / ${HOUR_MS} AS hour, model, sum(input_tokens) AS inputTokens,
        sum(output_tokens) AS outputTokens, sum(cache_read_tokens) AS cacheReadTokens,
        sum(cache_write_tokens) AS cacheWriteTokens, sum(elapsed_ms) AS elapsedMillis, sum(cost) AS cost,
        sum(unpriced_tokens) AS unpricedTokens
      FROM ${callsOf("runtime", runtimeId, start, end)} GROUP BY 1, 2 ORDER BY 1`,
  ) as unknown as HourRow[];
  const toolHours = rows.map(({ hour, ...used }) => {
    // An hour of 2 becomes 7,200,000 ms, which is 02:00 UTC; in a zone at +05:30 the local hour is
    // 7.
    const local = Temporal.Instant.fromEpochMilliseconds(hour * HOUR_MS).toZonedDateTimeISO(timeZone);
    // The offset tells apart the two passes through the same local hour when clocks are set back.
    return {
      ...used,
      provider: "CV_AGENT",
      localDate: local.toPlainDate().toString(),
      localHour: local.hour,
      offset: local.offset,
      costComplete: used.unpricedTokens === 0,
    };
  });
  // The running total is the start value of the inner reduce. Rows with 10 and 5, then 20 and 1
  // tokens go 0, 10, 15, 35, 36. Without rows the sum is 0.
  const sum = (
    ...keys: (
      | "inputTokens"
      | "outputTokens"
      | "cacheReadTokens"
      | "cacheWriteTokens"
      | "elapsedMillis"
      | "cost"
      | "unpricedTokens"
    )[]
  ) => toolHours.reduce((total, hour) => keys.reduce((subtotal, key) => subtotal + hour[key], total), 0);
  return {
    runtimeId,
    totalTokens: sum("inputTokens", "outputTokens", "cacheReadTokens", "cacheWriteTokens"),
    elapsedMillis: sum("elapsedMillis"),
    cost: sum("cost"),
    unpricedTokens: sum("unpricedTokens"),
    costComplete: sum("unpricedTokens") === 0,
    unpricedModels: [...new Set(toolHours.filter((hour) => !hour.costComplete).map(({ model }) => model))],
    toolHours,
  };
}
