/*
 * Checks the data of a chart and returns them typed, or undefined where they are refused.
 * `readVisualization` parses the code in up to two ways and hands each result to
 * `parseVisualizationPayload`. That goes from size to schema, then to how rows, columns and
 * encoding agree, and at last to the cells, where each step relies on the one before.
 */
import * as z from "zod/mini";
import { tryParse } from "../validation/parse.ts";
import { boundedString, count, line, list, uniqueBy } from "../validation/schemas.ts";
import { parseGivenJson, parseJson } from "../validation/values.ts";
import { parseTimelineDate } from "./timeline.ts";

export const MAX_VISUALIZATION_BYTES = 64_000;

const visualizationSchema = z.lazy(() =>
  z.object({
    type: z.enum(["bar", "line", "area", "pie", "timeline"]),
    title: line(200),
    columns: list(z.object({ id: line(64), label: z.optional(line(120)) }), 20, 2).check(
      uniqueBy<{ id: string }>(({ id }) => id),
    ),
    rows: list(list(z.nullable(z.union([boundedString(500), z.number()]))), 1000, 1),
    source: z.object({ name: z.optional(line(200)), recordCount: count, excludedRecords: count }),
    /** `x` is the category, `y` the values. A timeline has its start in `x`, its text in `y` and may have an `end`. */
    encoding: z.object({
      x: z.string(),
      y: z.union([z.string(), list(z.string(), 6, 1)]),
      end: z.optional(z.string()),
    }),
  }),
);

/**
 * Tells the shape only. That ids exist and cells fit holds for what `parseVisualizationPayload`
 * has returned.
 */
export type Visualization = z.infer<typeof visualizationSchema>;

/** The cells of one column. */
export function visualizationColumn(
  { columns, rows }: Visualization,
  id: string,
): (string | number | null)[] {
  // An unknown id gives -1 and thus a column of nulls, not an error. Of equal ids the first would
  // win, which is why the schema wants them unique.
  const index = columns.findIndex((column) => column.id === id);
  return rows.map((row) => row[index] ?? null);
}

function hasFittingCells(chart: Visualization): boolean {
  const { x, y, end } = chart.encoding;
  if (chart.type === "timeline") {
    // An end may be null or "present"; a start has no such exception.
    const ends =
      end === undefined
        ? []
        : visualizationColumn(chart, end).filter((cell) => cell !== null && cell !== "present");
    return [...visualizationColumn(chart, x), ...ends].every((cell) => parseTimelineDate(cell));
  }
  // Null is a gap. The text "12" is refused, which sends `readVisualization` to its second way of
  // parsing; -1 fits a bar but no pie.
  const values = [y].flat().flatMap((id) => visualizationColumn(chart, id));
  return values.every(
    (cell) => cell === null || (typeof cell === "number" && (chart.type !== "pie" || cell >= 0)),
  );
}

/**
 * UTF-8 never has fewer bytes than the string has units, so the cheap check comes first. 30,000
 * Chinese characters pass it, but fail the second with 90,000 bytes. For undefined,
 * `JSON.stringify` returns no string, so reading its length throws and the answer is false, as it
 * is for cycles.
 */
function fitsSize(value: unknown): boolean {
  try {
    const json = JSON.stringify(value);
    return (
      json.length <= MAX_VISUALIZATION_BYTES &&
      new TextEncoder().encode(json).length <= MAX_VISUALIZATION_BYTES
    );
  } catch {
    return false;
  }
}

/** Long numbers stay texts, unless they are drawn. */
export const readVisualization = (code: string): Visualization | undefined =>
  parseVisualizationPayload(parseGivenJson(code)) ?? parseVisualizationPayload(parseJson(code));

export function parseVisualizationPayload(value: unknown): Visualization | undefined {
  const chart = fitsSize(value) ? tryParse(visualizationSchema, value) : undefined;
  if (!chart) return undefined;
  const { columns, rows, source, encoding } = chart;
  // With 12 records of which 2 are excluded, there must be 10 rows.
  const isConsistent =
    rows.every((row) => row.length === columns.length) &&
    rows.length === source.recordCount - source.excludedRecords &&
    Object.values(encoding)
      .flat()
      .every((id) => columns.some((column) => column.id === id));
  // The order matters: before the ids are known to exist, a missing column would pass as one of
  // nulls.
  return isConsistent && hasFittingCells(chart) ? chart : undefined;
}
