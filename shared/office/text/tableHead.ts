/** A cell of a table, with what it says. */
export interface PlacedCell {
  readonly column: number;
  readonly text: string;
  /** Of one that is merged with those beside it. */
  readonly lastColumn?: number;
}

const COLUMN_NAME = /\p{L}|^(?:19|20)\d\d$/u;
const hasNumbers = (cells: readonly PlacedCell[]) => !cells.every(({ text }) => COLUMN_NAME.test(text));
const MAX_HEADS = 4;
/** So many of a table tell what its head is. */
export const HEAD_ROWS = 2 * MAX_HEADS;

/**
 * "Plan" and "Actual" below "Q1" are "Q1 Plan" and "Q1 Actual": a table's text has one line that names its columns.
 * Returns that line, and how many rows it stands for. The rows come without cells that are merged with those above.
 */
export function joinHeads<Cell extends PlacedCell>(
  [head, below, ...rest]: readonly (readonly Cell[])[],
  count = 1,
): { readonly cells: readonly Cell[]; readonly count: number } {
  if (!head || !below) return { cells: head ?? [], count };
  const over = (place: Cell) =>
    head.find(({ column, lastColumn = column }) => column <= place.column && place.column <= lastColumn);
  const parts = Map.groupBy(below, over);
  const isHead =
    [...parts].some(([cell, { length }]) => cell && length > 1) &&
    // Forms have a line for each answer, however wide its cells are.
    [...parts.keys()].every((cell) => cell?.lastColumn ?? !cell) &&
    !hasNumbers(below) &&
    // Below the names of teams stand those of people, which name no columns.
    rest.slice(0, MAX_HEADS).some(hasNumbers);
  if (!isHead) return { cells: head, count };
  const named = below.map((cell) => ({
    ...cell,
    text: [over(cell)?.text, cell.text].filter(Boolean).join(" "),
  }));
  const others = head.filter((cell) => !parts.has(cell));
  const cells = [...others, ...named].toSorted((one, other) => one.column - other.column);
  return joinHeads([cells, ...rest], count + 1);
}

/** Whether a table of numbers begins with these rows. */
export function beginsTable(rows: readonly (readonly PlacedCell[])[]): boolean {
  const { cells: head, count } = joinHeads(rows);
  const below = rows.slice(count).flat();
  const isOfNumbers = ({ column }: PlacedCell) => {
    const cells = below.filter((cell) => cell.column === column);
    return cells.length > 0 && cells.every((cell) => hasNumbers([cell]));
  };
  return head.length > 1 && !hasNumbers(head) && head.some(isOfNumbers);
}
