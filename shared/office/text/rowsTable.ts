import { cellText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isRecord, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { markdownTable } from "./blocks.ts";

const isRow = (value: unknown) =>
  isRecord(value) && Object.values(value).every((each) => typeof each !== "object" || each === null);

/** What stands beside the rows, such as a total, would be missing from the table. */
const holdsOnlyRows = (value: unknown) =>
  isRecord(value) && Object.keys(value).every((key) => key === "columns" || key === "rows");

/** The rows of a database or a search are a table for people. Undefined for all else. */
export function rowsTable(value: unknown): string | undefined {
  const rows = holdsOnlyRows(value) ? valueAt(value, "rows") : value;
  if (!Array.isArray(rows) || rows.length === 0 || !rows.every(isRow)) return undefined;
  const columns = [...new Set(rows.flatMap((row: object) => Object.keys(row)))];
  const cellsOf = (row: unknown) =>
    columns.map((column) => cellText(valueAt(row, column)).replace(/\s*\n\s*/g, " "));
  return markdownTable([columns, ...rows.map(cellsOf)]);
}
