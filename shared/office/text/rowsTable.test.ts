/*
 * Checks which values rowsTable turns into Markdown.
 */
import { expect, test } from "vitest";
import { rowsTable } from "./rowsTable.ts";

test("rows are a table only if nothing else is lost", () => {
  // The sum is 0.30000000000000004, but the cell has to read 0.3.
  const rows = [{ bill: 0.1 + 0.2 }];
  const table = "| bill |\n| --- |\n| 0.3 |";
  expect([rows, { columns: ["bill"], rows }, { total: 1200, rows }].map(rowsTable)).toEqual([
    table,
    table,
    undefined,
  ]);
});
