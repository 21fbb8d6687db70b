/*
 * Lets formulas work on blocks of cells through a function from a flat index to a cell. The first
 * column and the transposed block only translate indexes into the same source, while `map` reads
 * its cells up front. Reading `cells` and looking up positions report a count to the range's own
 * `spend` before the result is used.
 */
import { CellError, fifteenDigits, numberIn, UnsupportedFormula, type Cell, type Scalar } from "./values.ts";

type CellAt = (index: number) => Cell;

/** Cells of the same key may be equal for conditions and lookups, others aren't. */
function keyOf(value: Scalar): string | number | undefined {
  if (value === null || value instanceof CellError) return undefined;
  const number = typeof value === "string" ? numberIn(value) : value;
  // A text that reads as a number shares its key, so "1.50" and 1.5 meet at 1.5. Other values
  // ignore case.
  return typeof number === "number" ? fifteenDigits(number) : String(value).toLowerCase();
}

/** A block of cells, counted row by row. */
export class Range {
  readonly width: number;
  readonly size: number;
  readonly at: CellAt;
  readonly #spend: (cells: number) => void;
  #positions: Map<string | number, number[]> | undefined;
  #firstColumn: Range | undefined;

  /** `spend` hears how many cells are looked at, and may refuse. */
  constructor(width: number, size: number, at: CellAt, spend: (cells: number) => void = () => {}) {
    this.width = width;
    this.size = size;
    this.at = at;
    this.#spend = spend;
  }

  get cells(): readonly Cell[] {
    this.#spend(this.size);
    const cells: Cell[] = [];
    for (let index = 0; index < this.size; index += 1) cells.push(this.at(index));
    return cells;
  }

  get firstColumn(): Range {
    if (this.width === 1) return this;
    const { width, size, at } = this;
    // Kept, so that repeated lookups in the same block share one index of positions.
    return (this.#firstColumn ??= new Range(1, size / width, (row) => at(row * width), this.#spend));
  }

  get transposed(): Range {
    const { width, size, at } = this;
    const height = size / width;
    // In a block 3 wide and 2 high, index 1 becomes (1 % 2) * 3 + 0 = 3, the start of its second
    // row.
    return new Range(height, size, (index) => at((index % height) * width + Math.floor(index / height)));
  }

  map(change: (cell: Cell, index: number) => Cell): Range {
    const cells = this.cells.map(change);
    return new Range(this.width, this.size, (index) => cells[index] as Cell, this.#spend);
  }

  /** Where a cell may equal the value. Nothing if each has to be compared. */
  positionsOf(value: Scalar): readonly number[] | undefined {
    const key = keyOf(value);
    // Wildcards can match many keys, and empty cells and errors have none, so the caller must
    // compare.
    if (key === undefined || (typeof value === "string" && /[*?~]/.test(value))) return undefined;
    // The first lookup spends the whole block, later ones only their matches. Positions stay in
    // ascending order.
    this.#positions ??= Map.groupBy(this.cells.keys(), (index) => keyOf(this.at(index).value) ?? "");
    const positions = this.#positions.get(key) ?? [];
    this.#spend(positions.length);
    return positions;
  }
}

export type Operand = Cell | Range;

export const isRange = (operand: Operand): operand is Range => operand instanceof Range;

export const cellsOf = (operand: Operand): readonly Cell[] => (isRange(operand) ? operand.cells : [operand]);

export function rangeOf(operand: Operand | undefined): Range {
  if (operand === undefined) throw new UnsupportedFormula();
  return isRange(operand) ? operand : new Range(1, 1, () => operand);
}

/** The one cell of an operand. */
export function single(operand: Operand | undefined): Cell {
  const range = rangeOf(operand);
  if (range.size !== 1) throw new UnsupportedFormula();
  return range.at(0);
}
