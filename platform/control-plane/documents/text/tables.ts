import { separatorOf } from "@corvane/office/csv.ts";

/** Where tables stand in a text, so that each part of a long one can have its columns' names. */
export interface Table {
  readonly start: number;
  /** Where its rows begin, below its head. */
  readonly body: number;
  readonly end: number;
  /** Of a table that goes on from the page before. */
  readonly head?: string;
}

const TABLE = /^\|.*\n\|(?: *:?-{3,}:? *\|)+ *\n(?:\|.*(?:\n|$))*/gm;

const markdownTables = (text: string): readonly Table[] =>
  Array.from(text.matchAll(TABLE), ({ 0: table, index: start }) => ({
    start,
    body: start + table.indexOf("\n", table.indexOf("\n") + 1) + 1,
    end: start + table.length,
  }));

interface Row {
  readonly start: number;
  readonly end: number;
  readonly cells: readonly string[];
  /** Gaps may also stand between the columns of a newspaper. */
  readonly hasGaps: boolean;
}

/** As in a heading across a page, or a cell that needs several lines. */
const MAX_LINES_BETWEEN = 3;
const MAX_NAME_LENGTH = 40;
const YEAR = /^(?:Q[1-4] )?(?:19|20)\d\d$/;

function isHead({ cells, hasGaps }: Row, rows: readonly Row[]): boolean {
  const areNames = cells.every(
    (cell) => cell.length <= MAX_NAME_LENGTH && !cell.endsWith(":") && (!/\d/.test(cell) || YEAR.test(cell)),
  );
  const count = rows.filter(({ cells: others }) => others.some((cell) => /\d/.test(cell))).length;
  return areNames && ((cells.length > 2 && !hasGaps) || count > rows.length / 2);
}

/** Those of PDFs, web pages and plain texts, which only gaps, tabs or single lines part. */
function* looseTables(text: string): Generator<Table> {
  let rows: Row[] = [];
  let last: { readonly head: string; readonly columns: number } | undefined;
  let between = 0;
  function* finished(): Generator<Table> {
    const [first, end] = [rows[0], rows.at(-1)?.end ?? 0];
    const at = rows.slice(0, MAX_LINES_BETWEEN).findIndex((row) => isHead(row, rows));
    const [head, body] = [rows[at], rows[at + 1]];
    if (head && body) {
      last = { head: text.slice(head.start, body.start), columns: head.cells.length };
      yield { start: head.start, body: body.start, end };
    } else if (first && last && rows.every(({ cells }) => cells.length <= (last?.columns ?? 0)))
      yield { start: first.start, body: first.start, end, head: last.head };
    else if (first) last = undefined;
    rows = [];
  }
  for (let start = 0, end; start < text.length; start = end) {
    end = text.indexOf("\n", start) + 1 || text.length;
    const line = text.slice(start, end).trim();
    const cells = line.startsWith("|") ? [] : line.split(/ \| |\t+| {2,}/);
    if (cells.length > 1) {
      rows.push({ start, end, cells, hasGaps: !/ \| |\t/.test(line) });
      between = 0;
      continue;
    }
    between += 1;
    if (line === "") yield* finished();
    if (between > MAX_LINES_BETWEEN) {
      yield* finished();
      last = undefined;
    }
  }
  yield* finished();
}

export const tablesIn = (text: string): readonly Table[] =>
  [...markdownTables(text), ...looseTables(text)].toSorted((one, other) => one.start - other.start);

/** Enough to see what parts the cells. */
const LIST_START = 1000;

/** All of a ".csv" file below what may stand above its header. */
export function listIn(text: string): readonly Table[] {
  const lines = text.slice(0, LIST_START).split("\n");
  const separator = separatorOf(text);
  const isRow = (line: string) => line.split(separator).filter((cell) => cell.trim()).length > 1;
  const start = lines
    .slice(0, Math.max(0, lines.findIndex(isRow)))
    .join("\n")
    .replace(/.$/s, "$&\n").length;
  return [{ start, body: text.indexOf("\n", start) + 1 || text.length, end: text.length }];
}
