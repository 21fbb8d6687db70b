import {
  matchesImportFilter,
  resolveImportFilter,
  type ImportInput,
  type ImportPreview,
  type ImportRowResult,
} from "@corvane/client-sdk/memberships/imports.ts";

export type ImportStep = "preview" | "commit";

/** Counts the rows without errors that have one of these actions. */
export const countActions = (rows: readonly ImportRowResult[], ...actions: readonly string[]): number =>
  rows.filter(({ status, action }) => status !== "ERROR" && actions.includes(action)).length;

/** The counts of all rows, with the page of them that was asked for. */
export function toImportPreview<Row extends ImportRowResult>(
  { mode, sourceDigest, previewQuery }: ImportInput<string, unknown>,
  rows: readonly Row[],
): ImportPreview<Row> {
  const errorRows = rows.filter(({ status }) => status === "ERROR").length;
  const summary = {
    mode,
    sourceDigest,
    totalRows: rows.length,
    validRows: rows.length - errorRows,
    errorRows,
    updateRows: countActions(rows, "UPDATE", "UPDATE_MEMBER", "UPDATE_INVITATION"),
    skipRows: countActions(rows, "SKIP"),
  };
  if (!previewQuery) return { ...summary, rows };
  const { pageSize } = previewQuery;
  const filter = resolveImportFilter(previewQuery.filter, errorRows);
  const matching = rows.filter((row) => matchesImportFilter(row, filter));
  const page = Math.min(previewQuery.page, Math.max(1, Math.ceil(matching.length / pageSize)));
  return {
    ...summary,
    rows: matching.slice((page - 1) * pageSize, page * pageSize),
    paging: { page, pageSize, total: matching.length, filter },
  };
}

/** Returns a test for whether a value occurs more than once. Empty values never do. */
export function repeatedAmong(
  values: readonly (string | undefined)[],
): (value: string | undefined) => boolean {
  const groups = Map.groupBy(values, (value) => value);
  return (value) => Boolean(value) && (groups.get(value)?.length ?? 0) > 1;
}
