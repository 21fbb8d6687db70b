import { columnName, columnNumber, type CellPosition } from "../references.ts";

const CELL = String.raw`(\$?)([A-Z]{1,3})(\$?)(\d{1,7})`;
/** Cells, perhaps of a named sheet, or whole rows; or else what only looks like them, in texts and names. */
const REFERENCE = new RegExp(
  [
    String.raw`"[^"]*"|\[(?:[^[\]]|\[[^\]]*\])*\]`,
    String.raw`(?<![\p{L}\p{N}_.$\]!])((?:'(?:[^']|'')+'|[\p{L}_][\p{L}\p{N}_.]*)!)?(?:${CELL}(?::${CELL})?|(\$?)(\d{1,7}):(\$?)(\d{1,7}))(?![\p{L}\p{N}_(!.])`,
    String.raw`'(?:[^']|'')*'!?`,
  ].join("|"),
  "giu",
);

interface Corner {
  /** Neither is there for a whole row. */
  readonly columnLock?: string;
  readonly column?: string;
  readonly rowLock: string;
  readonly row: number;
}

export interface FormulaReference {
  /** As it is named, without quotes. Nothing for the formula's own. */
  readonly sheet: string | undefined;
  readonly first: Corner;
  readonly last: Corner | undefined;
}

const DELETED = "#REF!";

const cornerText = ({ columnLock = "", column = "", rowLock, row }: Corner) =>
  `${columnLock}${column}${rowLock}${row}`;

/** Replaces what a formula takes from cells. Nothing stands for cells that are gone. */
export function replaceReferences(
  formula: string,
  replace: (reference: FormulaReference) => Pick<FormulaReference, "first" | "last"> | undefined,
): string {
  return formula.replace(REFERENCE, (found: string, ...groups: (string | undefined)[]) => {
    const [prefix, columnLock, column, rowLock, row, ...others] = groups;
    const [lastColumnLock, lastColumn, lastRowLock, lastRow, ...rows] = others;
    const corner = (lock = "", number = "", letters?: string, letterLock = ""): Corner => ({
      ...(letters && { columnLock: letterLock, column: letters }),
      rowLock: lock,
      row: Number(number),
    });
    if (row === undefined && rows[1] === undefined) return found;
    const isRows = row === undefined;
    const first = isRows ? corner(rows[0], rows[1]) : corner(rowLock, row, column, columnLock);
    const last = isRows
      ? corner(rows[2], rows[3])
      : lastRow === undefined
        ? undefined
        : corner(lastRowLock, lastRow, lastColumn, lastColumnLock);
    const sheet = prefix?.slice(0, -1).replace(/^'|'$/g, "").replaceAll("''", "'");
    const replaced = replace({ sheet, first, last });
    if (!replaced) return `${prefix ?? ""}${DELETED}`;
    return `${prefix ?? ""}${[replaced.first, replaced.last].flatMap((each) => (each ? cornerText(each) : [])).join(":")}`;
  });
}

/** Whether it takes its values from the same cells wherever it stands. */
export function isFixed(formula: string): boolean {
  let isSo = true;
  replaceReferences(formula, ({ first, last }) => {
    for (const { column, columnLock, rowLock } of last ? [first, last] : [first])
      isSo &&= rowLock !== "" && (column === undefined || columnLock !== "");
    return { first, last };
  });
  return isSo;
}

/** A formula as it is when its cell is filled to another. */
export function filledFormula(formula: string, from: CellPosition, to: CellPosition): string {
  const moved = (corner: Corner): Corner => ({
    ...corner,
    ...(corner.column &&
      !corner.columnLock && {
        column: columnName(columnNumber(corner.column) + to.column - from.column),
      }),
    row: corner.rowLock ? corner.row : corner.row + to.row - from.row,
  });
  return replaceReferences(formula, ({ first, last }) => {
    const corners = [first, ...(last ? [last] : [])].map(moved);
    const isOutside = corners.some(({ row, column }) => row < 1 || column === "");
    return isOutside ? undefined : { first: corners[0] as Corner, last: corners[1] };
  });
}

/** A formula whose row has moved, with all that it names there. Nothing if it also counts from other rows. */
export function inRow(formula: string, ownSheet: string, from: number, to: number): string | undefined {
  let isOwn = true;
  const moved = replaceReferences(formula, ({ sheet = ownSheet, first, last }) => {
    const follow = (corner: Corner): Corner => {
      if (corner.rowLock || sheet.toLowerCase() !== ownSheet.toLowerCase()) return corner;
      isOwn &&= corner.row === from;
      return { ...corner, row: to };
    };
    // As in "SUM(B$2:B5)", which sums up all until there.
    if (last && (first.rowLock === "") !== (last.rowLock === "")) isOwn = false;
    return { first: follow(first), last: last && follow(last) };
  });
  return isOwn ? moved : undefined;
}

/** Whether it counts on from one of these rows, as a balance does. A total counts all of them, in whatever order they are. */
export function countsOnFrom(formula: string, ownSheet: string, rows: ReadonlySet<number>): boolean {
  let isSo = false;
  replaceReferences(formula, ({ sheet = ownSheet, first, last }) => {
    const isBalance = last
      ? (first.rowLock === "") !== (last.rowLock === "")
      : first.rowLock === "" && rows.has(first.row);
    isSo ||= isBalance && sheet.toLowerCase() === ownSheet.toLowerCase();
    return { first, last };
  });
  return isSo;
}

/** Rows that are added below a row of a sheet, or with a negative count, those below it that are deleted. */
export interface RowChange {
  readonly sheet: string;
  readonly after: number;
  readonly count: number;
}

/** Nothing for a row that is deleted. */
export function movedRow(row: number, { after, count }: RowChange): number | undefined {
  if (row <= after) return row;
  return count < 0 && row <= after - count ? undefined : row + count;
}

/**
 * A formula after such a change, wherever it stands. With `doesGrow`, a range that ends above new rows takes them in, as
 * a total or a chart should.
 */
export function withMovedRows(formula: string, ownSheet: string, change: RowChange, doesGrow = true): string {
  const { after, count } = change;
  const changed = change.sheet.toLowerCase();
  return replaceReferences(formula, ({ sheet = ownSheet, first, last }) => {
    if (sheet.toLowerCase() !== changed) return { first, last };
    const start = movedRow(first.row, change);
    if (!last) return start === undefined ? undefined : { first: { ...first, row: start }, last };
    const grows = doesGrow && count > 0 && last.row === after && first.row < after;
    const from = start ?? after + 1;
    const to = grows ? after + count : (movedRow(last.row, change) ?? after);
    return to < from ? undefined : { first: { ...first, row: from }, last: { ...last, row: to } };
  });
}
