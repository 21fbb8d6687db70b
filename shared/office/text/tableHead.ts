/** A cell of a table, with what it says. */
export interface PlacedCell {
  readonly column: number;
  readonly text: string;
  /** Of one that is merged with those beside it. */
  readonly lastColumn?: number;
}

const COLUMN_NAME = /\p{L}|^(?:19|20)\d\d$/u;
const areNames = (cells: readonly PlacedCell[]) => cells.every(({ text }) => COLUMN_NAME.test(text));
/** So many of a table's rows tell what its head is. */
export const HEAD_ROWS = 8;
/** Longer ones can't stand above each part of a long table, where the first line alone may. */
const MAX_NAMES_LENGTH = 490;

/** Whether there are numbers in a column and nothing else, or one among others. */
export function hasNumbers(
  rows: readonly (readonly PlacedCell[])[],
  place: PlacedCell,
  quantity: "every" | "some" = "every",
): boolean {
  const cells = rows.flatMap((row) => row.filter(({ column }) => column === place.column));
  return cells.length > 0 && cells[quantity](({ text }) => !/\p{L}/u.test(text));
}

/**
 * "Plan" and "Actual" below "Q1" are "Q1 Plan" and "Q1 Actual": a table's text has one line that names its columns.
 * Returns that line, and how many rows it stands for. The rows come without cells that are merged with those above.
 */
export function joinHeads<Cell extends PlacedCell>([head = [], ...rows]: readonly (readonly Cell[])[]): {
  readonly cells: readonly Cell[];
  readonly count: number;
} {
  const whole = { cells: head, count: 1 };
  if (rows.length < 2 || !head.some(({ lastColumn }) => lastColumn !== undefined)) return whole;
  const { cells: below, count } = joinHeads(rows);
  const over = (place: Cell) =>
    head.find(({ column, lastColumn = column }) => column <= place.column && place.column <= lastColumn);
  const parts = Map.groupBy(below, over);
  const isOfNumbers = (cell: Cell) => hasNumbers(rows.slice(count), cell);
  const isHead =
    [...parts].some(([cell, { length }]) => cell && length > 1) &&
    // What stands above all columns is a title.
    (parts.size > 1 || !parts.has(head[0])) &&
    // Forms have a line for each answer, however wide its cells are.
    [...parts.keys()].every((cell) => cell?.lastColumn ?? !cell) &&
    areNames(below) &&
    // Below the names of teams stand those of people, and beside "Rent" an amount that looks like a year.
    below.filter(over)[below.every(({ text }) => /\p{L}/u.test(text)) ? "some" : "every"](isOfNumbers);
  const named = below.map((cell) => ({
    ...cell,
    text: [over(cell)?.text, cell.text].filter(Boolean).join(" "),
  }));
  const others = head.filter((cell) => !parts.has(cell));
  const cells = [...others, ...named].toSorted((one, other) => one.column - other.column);
  const length = cells.reduce((sum, { text }) => sum + text.length + " | --- | ".length, 0);
  return isHead && length <= MAX_NAMES_LENGTH ? { cells, count: count + 1 } : whole;
}

/** The names above a table's columns of numbers, if one begins with these rows. */
export function numberNames<Cell extends PlacedCell>(rows: readonly (readonly Cell[])[]): readonly Cell[] {
  const { cells: head, count } = joinHeads(rows);
  return head.length > 1 && areNames(head) ? head.filter((cell) => hasNumbers(rows.slice(count), cell)) : [];
}
