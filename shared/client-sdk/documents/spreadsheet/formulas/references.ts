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

export interface Corner {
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

/** Whether each row has it for itself, such as a price for its number of pieces. */
export function isOfItsRow(formula: string, row: number): boolean {
  let isSo = /\bROW\(\)|\[#This Row\]/i.test(formula);
  replaceReferences(formula, ({ sheet, first, last }) => {
    isSo ||= sheet === undefined && [first, last].some((each) => each?.row === row && each.rowLock === "");
    return { first, last };
  });
  return isSo;
}

/**
 * A formula that the rows of a list have, so not a total. Either it names its own row, or it is that of a row beside it, filled.
 * Empty for any other one.
 */
export function listFormula(formulaAt: (row: number) => string, row: number): string {
  const formula = formulaAt(row);
  if (formula === "" || isOfItsRow(formula, row)) return formula;
  const isFilled = [row - 1, row + 1].some((from) => {
    const beside = formulaAt(from);
    return beside !== "" && filledFormula(beside, { row: from, column: 1 }, { row, column: 1 }) === formula;
  });
  return isFilled ? formula : "";
}

/** Whether a list's formula counts on from other rows, as a balance does. */
export const countsOn = (formula: string, ownSheet: string, row: number): boolean =>
  inRow(formula, ownSheet, row, row) === undefined;

/** The rows from which to which a formula counts cells of its own sheet. */
export function rowRanges(formula: string): (readonly [first: number, last: number])[] {
  const ranges: (readonly [number, number])[] = [];
  replaceReferences(formula, ({ sheet, first, last }) => {
    if (sheet === undefined && last) ranges.push([first.row, last.row]);
    return { first, last };
  });
  return ranges;
}

/** Rows that are added below a row of a sheet, or with a negative count, those below it that are deleted. */
export interface RowChange {
  readonly sheet: string;
  readonly after: number;
  readonly count: number;
  /** Whether they are added at the start of a list. Whatever counts that from its first row takes them in. */
  readonly isStart?: boolean;
}

/** Nothing for a row that is deleted. */
export function movedRow(row: number, { after, count }: RowChange): number | undefined {
  if (row <= after) return row;
  return count < 0 && row <= after - count ? undefined : row + count;
}

type Corners = Pick<FormulaReference, "first" | "last">;

/** Nothing where all of the cells are deleted. */
function movedCorners({ first, last }: Corners, change: RowChange, doesGrow: boolean): Corners | undefined {
  const { after, count, isStart = false } = change;
  const start = movedRow(first.row, change);
  if (!last) return start === undefined ? undefined : { first: { ...first, row: start }, last };
  const isOneRow = first.row === last.row && (first.column === undefined || first.column !== last.column);
  const takesIn = count > 0 && !isOneRow;
  const grows = takesIn && last.row === after && (doesGrow || last.rowLock !== "");
  const from = takesIn && isStart && first.row === after + 1 ? first.row : (start ?? after + 1);
  const to = grows ? after + count : (movedRow(last.row, change) ?? after);
  return to < from ? undefined : { first: { ...first, row: from }, last: { ...last, row: to } };
}

/**
 * A formula after such a change, wherever it stands. With `doesGrow`, a range that ends above new rows takes them in, as
 * a total or a chart should. Without, only one whose end is fixed does.
 */
export function withMovedRows(formula: string, ownSheet: string, change: RowChange, doesGrow = true): string {
  const changed = change.sheet.toLowerCase();
  return replaceReferences(formula, ({ sheet = ownSheet, ...corners }) =>
    sheet.toLowerCase() === changed ? movedCorners(corners, change, doesGrow) : corners,
  );
}

/** A formula that stays where it is and counts on from the row above, whichever that is now. Only fixed rows move. */
export function withMovedLocks(formula: string, ownSheet: string, change: RowChange): string {
  const changed = change.sheet.toLowerCase();
  return replaceReferences(formula, ({ sheet = ownSheet, first, last }) => {
    const moved = sheet.toLowerCase() === changed ? movedCorners({ first, last }, change, true) : undefined;
    return {
      first: first.rowLock && moved ? moved.first : first,
      last: last?.rowLock && moved ? moved.last : last,
    };
  });
}
