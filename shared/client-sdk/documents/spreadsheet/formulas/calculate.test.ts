/*
 * Checks the formula calculator against stored LibreOffice results, against bills whose totals are
 * known in whole cents, and against names and tables. Each test builds sheets as rows of cells,
 * calculates them in one call and reads the values back by position.
 */
import { expect, test } from "vitest";
import { calculateFormulas } from "./calculate.ts";
import { readTable } from "./tables.ts";
import libreOffice from "./libreOfficeResults.json" with { type: "json" };

/** LibreOffice 7.4 has calculated the results, with the cells in column A. It gives 1 for TRUE. */
test("formulas have the results that they have in LibreOffice", () => {
  const cells = libreOffice.cells.map((cell) =>
    typeof cell === "number" ? { value: cell } : cell === "" ? {} : { formula: cell.slice(1) },
  );
  // Column A holds the inputs and column B one formula per row. Rows are made from the formulas,
  // so there must be at least as many of them as cells, or the last inputs would be missing.
  const rows = Object.keys(libreOffice.results).map((formula, at) => [cells[at] ?? {}, { formula }]);
  const [calculated = []] = calculateFormulas([{ name: "Sheet", rows }]);
  const results = calculated.map(([, cell]) => [
    cell?.formula,
    typeof cell?.value === "boolean" ? Number(cell.value) : cell?.value,
  ]);
  expect(Object.fromEntries(results)).toEqual(libreOffice.results);
});

test("the bills that add up say so", () => {
  // Totals are added as whole cents, then divided, while SUM adds fractions that binary numbers
  // can't hold exactly. The first bill has 1662.99 and 1900.56 against 3563.55. Bills that don't
  // match are collected, so a failure lists their amounts.
  const wrong = Array.from({ length: 300 }, (_, at) => {
    const cents = Array.from(
      { length: 2 + (at % 9) },
      (__, line) => ((at + 3) * (line + 7) * 7919) % 250_000,
    );
    const total = cents.reduce((one, other) => one + other, 0);
    const column = [...cents, total].map((each) => [{ value: each / 100 }]);
    const formula = `IF(SUM(A1:A${cents.length})=A${column.length},"OK","MISMATCH")`;
    const [calculated] = calculateFormulas([{ name: "Bill", rows: [...column, [{ formula }]] }]);
    return calculated?.at(-1)?.[0]?.value === "OK" ? [] : [cents];
  }).flat();
  expect(wrong).toEqual([]);
});

test("formulas know what somebody has named", () => {
  // "Price" is 10 in general but 20 on the sheet "Own", and "Gross" follows it there: 15 against
  // 30. A name that refers to itself and one with a relative reference get no value.
  const names = [
    { name: "Price", meaning: "Data!$A$1" },
    { name: "Price", sheet: "Own", meaning: "Data!$A$2" },
    { name: "Prices", meaning: "Data!$A$1:$A$2" },
    { name: "Gross", meaning: "Price*1.5" },
    { name: "Endless", meaning: "Endless+1" },
    { name: "Above", meaning: "Data!A1" },
  ];
  // Row 1 is the header and row 4 the totals, so the column's sum covers only 2 and 3.
  const table =
    '<table displayName="List" ref="A1:B4" totalsRowCount="1"><tableColumn name="Item"/><tableColumn name="Net (€)"/></table>';
  // The order matters: `[#This Row]` stands third and therefore reads row 3 of the table, which
  // holds 3.
  const known = ["price*2", "SUM(Prices)", "List[[#This Row],[Net (€)]]", "Gross", "SUM(List[Net (€)])"];
  const formulas = [...known, "Endless", "Above", "Unknown"];
  const rows = formulas.map((formula) => [{ formula }]);
  const sheets = [
    { name: "Data", rows: [10, 20, 30, 40].map((value) => [{ value }, { value: value / 10 }]) },
    { name: "Bill", rows },
    { name: "Own", rows },
  ];
  const tables = [readTable(table, "Data")].flatMap((each) => each ?? []);
  const [, ...results] = calculateFormulas(sheets, { names, tables }).map((sheet) =>
    sheet.map(([cell]) => cell?.value),
  );
  const unknown = Array<undefined>(3).fill(undefined);
  expect(results).toEqual([
    [20, 30, 3, 15, 5, ...unknown],
    [40, 30, 3, 30, 5, ...unknown],
  ]);
});
