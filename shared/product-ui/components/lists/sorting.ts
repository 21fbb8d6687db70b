/**
 * Decides how a table's rows are ordered: `nextSort` turns a header click into the next state,
 * where undefined means no sorting, and `sortRows` returns a sorted copy by that direction.
 */
export interface Sort {
  readonly columnId: string;
  readonly direction: "ascending" | "descending";
}

/** A header click cycles through ascending, descending and the original order. */
export function nextSort(current: Sort | undefined, columnId: string): Sort | undefined {
  if (current?.columnId !== columnId) return { columnId, direction: "ascending" };
  return current.direction === "ascending" ? { columnId, direction: "descending" } : undefined;
}

/** Rows without a value stand last in both directions. */
export function sortRows<Row>(
  rows: readonly Row[],
  valueOf: (row: Row) => string | number | undefined,
  direction: Sort["direction"],
  compareText: (first: string, second: string) => number,
): Row[] {
  const sign = direction === "ascending" ? 1 : -1;
  return rows.toSorted((firstRow, secondRow) => {
    const [first, second] = [valueOf(firstRow), valueOf(secondRow)];
    // Returned before `sign` applies, so that descending doesn't bring empty rows to the top. Two
    // empty rows give 0 and keep their order, as the sort is stable.
    if (first === undefined || second === undefined)
      return Number(first === undefined) - Number(second === undefined);
    if (typeof first === "number" && typeof second === "number") return sign * (first - second);
    return sign * compareText(String(first), String(second));
  });
}
