import {
  writeWorkbook,
  type WorkbookCell,
  type WorkbookSheet,
} from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { columnName } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { format } from "numfmt";
import { readCell } from "./cellValues.ts";
import { calculateFormulas } from "./formulas.ts";

const MAX_NAME_LENGTH = 31;
const [MIN_WIDTH, MAX_WIDTH] = [8, 60];

/** Chinese, Japanese and Korean letters take the room of two. */
const widthOf = (text: string) => text.length + (text.match(/[\u1100-\uFFEF]/g)?.length ?? 0);

/** Formulas hold what Markdown would take for emphasis, so only marks around a whole cell count. */
function readTableCell(source: string, isHeader: boolean): WorkbookCell {
  const text = source
    .trim()
    .replaceAll("\\|", "|")
    .replace(/<br\s*\/?>/gi, "\n");
  const [, strong] = /^\*\*([^*]+)\*\*$/.exec(text) ?? [];
  const isBold = isHeader || strong !== undefined;
  const cell = isHeader ? { value: strong ?? text } : readCell(strong ?? text);
  return { ...cell, isBold, isFramed: true, isWrapped: text.includes("\n") || widthOf(text) > MAX_WIDTH };
}

const cellsOf = (line: string) =>
  line
    .trim()
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(/(?<!\\)\|/);

const isDivider = (line = "") =>
  /^\s*\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/.test(line) && line.includes("-");

function rowsOf(lines: readonly string[]): WorkbookCell[][] {
  return lines.flatMap((line, at) => {
    if (!line.trim().startsWith("|")) return [[{ value: line.trim() }]];
    return isDivider(line)
      ? []
      : [cellsOf(line).map((cell) => readTableCell(cell, isDivider(lines[at + 1])))];
  });
}

function lengthOf({ value = "", format: pattern = "General", isWrapped }: WorkbookCell): number {
  if (isWrapped) return MAX_WIDTH;
  return widthOf(typeof value === "number" ? format(pattern, value) : value) + 2;
}

function toSheet(name: string, source: readonly (readonly WorkbookCell[])[]): WorkbookSheet {
  const rows = calculateFormulas(source);
  const tableRows = rows.filter(({ length }) => length > 1);
  const count = Math.max(1, ...rows.map(({ length }) => length));
  const columns = Array.from({ length: count }, (_, at) => {
    const longest = tableRows.reduce((width, cells) => Math.max(width, lengthOf(cells[at] ?? {})), MIN_WIDTH);
    return { width: Math.min(MAX_WIDTH, longest) };
  });
  const wholeWidth = columns.reduce((sum, { width }) => sum + width, 0);
  // A title runs on over the table's columns. A merged cell would cut off what is longer.
  const merges = rows.flatMap((cells, at) =>
    cells.length === 1 && count > 1 && lengthOf(cells[0] ?? {}) <= wholeWidth
      ? [`A${at + 1}:${columnName(count)}${at + 1}`]
      : [],
  );
  return { name, columns, rows, merges };
}

/** Rows of texts, the header first. */
export const workbookFromRows = (rows: readonly (readonly string[])[]): Promise<Uint8Array> =>
  writeWorkbook([
    toSheet(
      "Sheet1",
      rows.map((cells, at) => cells.map((cell) => readTableCell(cell, at === 0))),
    ),
  ]);

/** A sheet for each heading, or a single one. Excel refuses some names, and the same one twice. */
export function workbookFromMarkdown(markdown: string): Promise<Uint8Array> {
  const sheets: { readonly name: string; readonly lines: string[] }[] = [];
  const add = (wanted: string) => {
    let name = wanted.slice(0, MAX_NAME_LENGTH);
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
      const name = heading
        .replace(/[[\]:*?/\\]/g, " ")
        .replace(/^'+|'+$/g, "")
        .trim();
      lines = add(name || "Sheet");
      // Formulas count rows, so a line is one, and what only parts them is none.
    } else if (line.trim() !== "") (lines ??= add("Sheet1")).push(line);
  }
  if (!lines) add("Sheet1");
  return writeWorkbook(sheets.map(({ name, lines: own }) => toSheet(name, rowsOf(own))));
}
