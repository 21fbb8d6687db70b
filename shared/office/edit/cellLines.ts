import { columnNumber } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import type { StoredCell } from "@corvane/client-sdk/documents/spreadsheet/cells.ts";
import { filledFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/references.ts";

/** A row of a workbook as agents read and write it, such as "A3: Tea | B3: ¥12.50 (=C3*2)". */
export interface CellLine {
  readonly row: number;
  /** By column. */
  readonly cells: ReadonlyMap<number, string>;
  /** Without the cells' names, which change with every new row. */
  readonly words: string;
}

const CELL_NAME = /(?:^| \| )([A-Z]{1,3})(\d{1,7}):(?= |$)/g;

/** Nothing for a passage that doesn't name its cells. */
export function cellLines(passage: string): CellLine[] | undefined {
  const lines: CellLine[] = [];
  for (const given of passage.split(/\r\n?|\n/)) {
    const line = given.trim().replace(/ \(hidden row\)$/, "");
    if (line === "") continue;
    const names = Array.from(line.matchAll(CELL_NAME));
    if (names[0]?.index !== 0) return undefined;
    const cells = names.map(({ 0: name, 1: letters = "", 2: row, index }, at) => ({
      column: columnNumber(letters),
      row: Number(row),
      text: line.slice(index + name.length, names[at + 1]?.index).trim(),
    }));
    for (const [row, own] of Map.groupBy(cells, (cell) => cell.row))
      lines.push({
        row,
        cells: new Map(own.map(({ column, text }) => [column, text])),
        words: own.map(({ text }) => text).join(" | "),
      });
  }
  return lines;
}

const WITH_FORMULA = /^(?:.* )?\((?:\S+ )?(=.+)\)$/s;
const WITH_EXACT = /^(.*) \((-?\d[\d.eE+-]*)\)$/s;
const FILLED = /, filled to ([A-Z]{1,3}\d+)$/;

/** What an agent means by the text that it gives a cell. */
export interface CellText {
  /** As it would be typed. */
  readonly text: string;
  readonly formula?: string;
  /** The last cell that the formula is filled to. */
  readonly filledTo?: string | undefined;
}

/** Whether "\n" is a line end, as agents read it, and no part of a path. */
function hasLineEnds(text: string, stored = ""): boolean {
  if (stored.includes(String.raw`\n`)) return stored.includes("\n");
  return stored.includes("\n") || !/(?:^|[\s"(])(?:[a-z]:|\\)\\/i.test(text);
}

/** `old` is what was read in the cell, and `stored` what it holds. */
export function readCellText(given: string, old = "", stored?: StoredCell): CellText {
  // Words may end with brackets of their own, as in "Smith (2019)".
  const isWords = stored?.type === "text" && stored.formula === undefined;
  const inBrackets = isWords && WITH_FORMULA.test(old) ? undefined : WITH_FORMULA.exec(given)?.[1];
  const found = given.startsWith("=") ? given : inBrackets;
  if (found !== undefined) {
    const formula = found.replace(FILLED, "");
    return { text: formula, formula, filledTo: FILLED.exec(found)?.[1] };
  }
  const [, shown = given, exact] = WITH_EXACT.exec(given) ?? [];
  const [, , inOld] = WITH_EXACT.exec(old) ?? [];
  // Some formats show -5 as "(5)".
  const isNegative = Number(stored?.value) < 0;
  const oldExact = isWords || Number(inOld) < 0 !== isNegative ? undefined : inOld;
  // What is stored beside the text that was read belongs to that.
  const text = oldExact === undefined ? given : exact === undefined || exact === oldExact ? shown : exact;
  const words = text.replace(/^~~(.*)~~$/s, "$1");
  return { text: hasLineEnds(words, stored?.value) ? words.replaceAll(String.raw`\n`, "\n") : words };
}

/** A formula that was written for one row, as another has it. */
export const formulaInRow = (formula: string, from: number, to: number): string =>
  from === to ? formula : filledFormula(formula, { row: from, column: 1 }, { row: to, column: 1 });

/** What agents read where a cell goes on with the one above. */
export const isAsAbove = (text: string): boolean => text.endsWith("(merged, as above)");
