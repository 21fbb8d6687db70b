/*
 * Turns Markdown, or rows of texts, into the bytes of an Excel workbook and a remark on its
 * formulas. The notation of numbers is settled once from the whole input, so that all sheets read
 * them alike. Markdown is split into sheets at its headings. Within a sheet, lines that start with
 * a pipe become table rows, and the blocks between them are tried as separated values before they
 * fall back to one cell a line. Formulas are then checked, calculated and put into their stored
 * form, in this order, and the calculated cells decide column widths and merges.
 */
import {
  writeWorkbook,
  type WorkbookCell,
  type WorkbookSheet,
} from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { columnName } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { format } from "numfmt";
import { parseCsv } from "../csv.ts";
import { holdsCode, notationOf, readCell, type DecimalMark, type Notation } from "./cellValues.ts";
import {
  calculateFormulas,
  type SourceSheet,
} from "@corvane/client-sdk/documents/spreadsheet/formulas/calculate.ts";
import { remarkOn } from "./remarks.ts";
import { formulaChecker } from "@corvane/client-sdk/documents/spreadsheet/formulas/syntax.ts";
import { storedFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/names.ts";

const MAX_NAME_LENGTH = 31;
/**
 * Counted in characters. A table cell with more than the maximum wraps instead of widening its
 * column.
 */
const [MIN_WIDTH, MAX_WIDTH] = [8, 60];
/** Of a bold letter, beside others. */
const BOLD_WIDTH = 1.2;

/** Chinese, Japanese and Korean letters take the room of two. */
const widthOf = (text: string) => text.length + (text.match(/[\u1100-\uFFEF]/g)?.length ?? 0);

/**
 * Takes images as well as links, and drops "mailto:" and a quoted title. An address may hold one
 * level of parentheses: "[Plan](a_(b).html)" becomes "Plan (a_(b).html)".
 */
const LINK = /!?\[([^[\]]*)\]\(\s*<?(?:mailto:)?((?:[^\s()<>]|\([^\s()<>]*\))+)>?(?:\s+"[^"]*")?\s*\)/g;

/** A cell holds plain text. "2**3**4" has no bold 3. */
const plainText = (text: string): string =>
  text.startsWith("=")
    ? text
    : text
        .replace(LINK, (_link, label: string, address: string) =>
          address.includes(label) ? address : `${label} (${address})`,
        )
        .replace(
          /`[^`]+`|(?<![\w*])\*\*(?=[^\s*])([^*]+)(?<=\S)\*\*(?![\w*])/g,
          (whole, bold?: string) => bold ?? whole,
        )
        .replace(/(?<!`)`([^`]+)`(?!`)/g, "$1")
        // "Ann <ann@a.de>" is how mail programs want it.
        .replace(/<(https?:\/\/[^\s<>]+)>|^<([\w.+-]+@[^\s<>]+)>$/g, "$1$2");

/** Formulas hold what Markdown would take for emphasis, so only marks around a whole cell count. */
function readTableCell(source: string, isHeader: boolean, notation: Notation, header = ""): WorkbookCell {
  // Escaped pipes can lose their backslash only here, after the line has been split into cells.
  const text = source
    .trim()
    .replaceAll("\\|", "|")
    .replace(/<br\s*\/?>/gi, "\n");
  // The marks go before the value is read, so "**12**" can still become a number, in bold. "**a**
  // and **b**" doesn't match, and is left to the plain text below.
  const [, strong] = /^\*\*([^*]+)\*\*$/.exec(text) ?? [];
  const isBold = isHeader || strong !== undefined;
  const content = strong ?? text;
  // A header stays text even if it looks like a number, such as "2024".
  const cell = isHeader ? { value: content } : readCell(content, notation, holdsCode(header, content));
  // Markdown is removed only from what was read as unchanged text. Numbers and formulas keep what
  // they were read as.
  const isText = cell.value === content && cell.formula === undefined;
  return {
    ...cell,
    ...(isText && { value: plainText(content) }),
    isBold,
    isFramed: true,
    isWrapped: text.includes("\n") || widthOf(text) > MAX_WIDTH,
  };
}

/** Rows of texts, the header first. */
const tableOf = (rows: readonly (readonly string[])[], notation = notationOf(rows)) =>
  rows.map((cells, at) =>
    cells.map((cell, column) => readTableCell(cell, at === 0, notation, rows[0]?.[column])),
  );

/**
 * Only the outer pipes go, so empty cells between others keep their column. "| a | b\|c |" gives
 * two cells, the second still with its backslash.
 */
const cellsOf = (line: string) =>
  line
    .trim()
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(/(?<!\\)\|/);

const isDivider = (line = "") =>
  /^\s*\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/.test(line) && line.includes("-");

const isTableLine = (line = "") => line.trim().startsWith("|");

/** Many write a table as they would for a CSV file, perhaps below a title. Sentences have a space after a comma. */
function separatedRows(lines: readonly string[], notation: Notation): WorkbookCell[][] | undefined {
  const text = lines.join("\n");
  // The start is the first row with more than one field, or -1 if the separator parts nothing.
  // With "Item;Price" above "Tea;1,50", the semicolon starts at 0 and the comma at 1, so the
  // semicolon is tried first.
  const readings = ["\t", ",", ";"].map((separator) => {
    const rows = parseCsv(text, separator);
    return { rows, start: rows.findIndex(({ length }) => length > 1) };
  });
  // The header has no numbers, whose commas part nothing.
  for (const { rows, start } of readings.toSorted((one, other) => one.start - other.start)) {
    const [table, count = 0] = [rows.slice(start), rows[start]?.length];
    const isSentences = count === 2 && table.every(([, second]) => second?.startsWith(" "));
    // A table needs at least two rows, all with as many fields as its header. One row of another
    // length rejects this separator, and the next is tried.
    if (start >= 0 && table.length > 1 && !isSentences && table.every(({ length }) => length === count))
      return [
        ...rows.slice(0, start).map(([title = ""]) => [{ value: plainText(title.trim()) }]),
        ...tableOf(table, notation),
      ];
  }
  return undefined;
}

/**
 * The last header seen stays in force for the rows below it, since a column's heading helps to
 * decide whether its values are codes. A row counts as a header only if a divider follows it.
 */
function rowsOf(lines: readonly string[], notation: Notation): WorkbookCell[][] {
  const rows: WorkbookCell[][] = [];
  let headers: readonly string[] = [];
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at] ?? "";
    if (isTableLine(line)) {
      if (isDivider(line)) continue;
      const [cells, isHeader] = [cellsOf(line), isDivider(lines[at + 1])];
      if (isHeader) headers = cells;
      rows.push(cells.map((cell, column) => readTableCell(cell, isHeader, notation, headers[column])));
      continue;
    }
    const end = lines.findIndex((each, index) => index > at && isTableLine(each));
    const block = lines.slice(at, end < 0 ? lines.length : end);
    rows.push(
      ...(separatedRows(block, notation) ?? block.map((text) => [{ value: plainText(text.trim()) }])),
    );
    // The loop adds the last one itself: a block of 4 lines from 3 on leaves 6 here, and the next
    // line read is 7.
    at += block.length - 1;
  }
  return rows;
}

/**
 * Numbers are measured as they are shown: 0.5 as "0%" is "50%", so 3 and 2 of padding make 5. Ten
 * bold letters make 14.
 */
function lengthOf({ value = "", format: pattern = "General", isWrapped, isBold }: WorkbookCell): number {
  if (isWrapped) return MAX_WIDTH;
  const width = widthOf(typeof value === "number" ? format(pattern, value) : String(value));
  return Math.ceil(width * (isBold ? BOLD_WIDTH : 1)) + 2;
}

function toSheet({ name, rows }: SourceSheet): WorkbookSheet {
  // Rows of a single cell are titles or prose, and would otherwise stretch the first column.
  const tableRows = rows.filter(({ length }) => length > 1);
  const count = Math.max(1, ...rows.map(({ length }) => length));
  const columns = Array.from({ length: count }, (_, at) => {
    const longest = tableRows.reduce((width, cells) => Math.max(width, lengthOf(cells[at] ?? {})), MIN_WIDTH);
    return { width: Math.min(MAX_WIDTH, longest) };
  });
  // Three columns of 8 are 24 wide: a title of 22 letters needs 24 with its padding and is merged,
  // one of 23 is not.
  const wholeWidth = columns.reduce((sum, { width }) => sum + width, 0);
  // A title runs on over the table's columns. A merged cell would cut off what is longer.
  const merges = rows.flatMap((cells, at) =>
    cells.length === 1 && count > 1 && lengthOf(cells[0] ?? {}) <= wholeWidth
      ? [`A${at + 1}:${columnName(count)}${at + 1}`]
      : [],
  );
  return { name, columns, rows, merges };
}

/** Excel refuses some characters, and long names. */
const sheetNameOf = (heading: string): string =>
  heading
    .replace(/[[\]:*?/\\]/g, " ")
    .replace(/^'+|'+$/g, "")
    .trim()
    .slice(0, MAX_NAME_LENGTH);

/** The file, and for the agent what formulas leave out. */
async function writeSheets(
  given: readonly SourceSheet[],
  notation: Notation,
): Promise<{ readonly bytes: Uint8Array; readonly remark: string }> {
  const check = formulaChecker(
    given.map(({ name }) => name),
    sheetNameOf,
  );
  // A formula that fails the check is written as text with its "=", so the reader still sees it.
  // One that already has a value is left alone.
  const checked = ({ formula, ...cell }: WorkbookCell): WorkbookCell => {
    if (formula === undefined || cell.value !== undefined) return { formula, ...cell };
    const mended = check(formula);
    return mended === undefined ? { ...cell, value: `=${formula}` } : { ...cell, formula: mended };
  };
  // All sheets are calculated together, and the results get their names back by position, so the
  // order must stay the same.
  const sheets = given.map(({ name, rows }) => ({ name, rows: rows.map((cells) => cells.map(checked)) }));
  const calculated = calculateFormulas(sheets).map((rows, at) => ({ name: sheets[at]?.name ?? "", rows }));
  const stored = calculated.map(({ name, rows }) => ({
    name,
    rows: rows.map((cells) =>
      cells.map((cell) =>
        cell.formula === undefined ? cell : { ...cell, formula: storedFormula(cell.formula) },
      ),
    ),
  }));
  return { bytes: await writeWorkbook(stored.map(toSheet)), remark: remarkOn(calculated, notation) };
}

export function workbookFromRows(rows: readonly (readonly string[])[], decimals?: DecimalMark) {
  const notation = notationOf(rows, decimals);
  return writeSheets([{ name: "Sheet1", rows: tableOf(rows, notation) }], notation);
}

/**
 * Serves only to settle the notation. Commas don't split here, as they may belong to a number.
 */
const cellsIn = (markdown: string) => markdown.split("\n").map((line) => line.split(/[|\t;]/));

/** A sheet for each heading, or a single one. Excel refuses some names, and the same one twice. */
export function workbookFromMarkdown(markdown: string, decimals?: DecimalMark) {
  const sheets: { readonly name: string; readonly lines: string[] }[] = [];
  const add = (wanted: string) => {
    // Names are compared without case, as Excel does: "plan" after "Plan" becomes "plan 2".
    // Cutting to 26 letters leaves room for a space and four digits within the limit of 31.
    let name = wanted;
    for (let copy = 2; sheets.some((sheet) => sheet.name.toLowerCase() === name.toLowerCase()); copy += 1)
      name = `${wanted.slice(0, MAX_NAME_LENGTH - 5)} ${copy}`;
    const lines: string[] = [];
    sheets.push({ name, lines });
    return lines;
  };
  let lines: string[] | undefined;
  for (const line of markdown.split(/\r?\n/)) {
    const [, heading] = /^#{1,6}\s+(.+?)\s*#*$/.exec(line) ?? [];
    if (heading !== undefined) {
      lines = add(sheetNameOf(heading) || "Sheet");
      // Formulas count rows, so a line is one, and what only parts them is none.
    } else if (line.trim() !== "") (lines ??= add("Sheet1")).push(line);
  }
  // A workbook needs at least one sheet, even for blank input.
  if (!lines) add("Sheet1");
  const notation = notationOf(cellsIn(markdown), decimals);
  return writeSheets(
    sheets.map(({ name, lines: own }) => ({ name, rows: rowsOf(own, notation) })),
    notation,
  );
}
