/**
 * Converts between spreadsheet references such as "AB7" and row and column numbers, both counted
 * from 1.
 */
export interface CellPosition {
  /** Both from 1. */
  readonly row: number;
  readonly column: number;
}

/** "A" is 1, "AA" is 27. */
export function columnNumber(letters: string): number {
  // The low five bits of a letter are its place in the alphabet in either case, so "ab" gives 1 *
  // 26 + 2 = 28.
  let column = 0;
  for (let index = 0; index < letters.length; index += 1)
    column = column * 26 + (letters.charCodeAt(index) & 31);
  return column;
}

/**
 * Column 28 leaves floor(27 / 26) = 1, "A", and 27 % 26 = 1, "B": "AB".
 */
export const columnName = (column: number): string =>
  column < 1 ? "" : columnName(Math.floor((column - 1) / 26)) + String.fromCharCode(65 + ((column - 1) % 26));

export const cellReference = ({ row, column }: CellPosition): string => `${columnName(column)}${row}`;

export function parseCellReference(reference = ""): CellPosition | undefined {
  const [, letters, digits] = /^\$?([a-z]{1,3})\$?(\d+)$/i.exec(reference.trim()) ?? [];
  const row = Number(digits);
  return letters && row >= 1 ? { row, column: columnNumber(letters) } : undefined;
}
