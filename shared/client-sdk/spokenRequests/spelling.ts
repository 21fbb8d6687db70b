/** How many signs are missing, added, wrong or swapped with their neighbour. */
function distance(one: string, other: string): number {
  const table: number[][] = [];
  // Outside the table every cost is infinite, so the first row and column can only grow from the
  // one neighbour they have.
  const cell = (row: number, column: number) => table[row]?.[column] ?? Infinity;
  for (let row = 0; row <= one.length; row += 1) {
    const current: number[] = [];
    table.push(current);
    for (let column = 0; column <= other.length; column += 1) {
      const isSame = one[row - 1] === other[column - 1];
      const isSwapped = one[row - 1] === other[column - 2] && one[row - 2] === other[column - 1];
      const least = Math.min(
        cell(row - 1, column) + 1,
        cell(row, column - 1) + 1,
        cell(row - 1, column - 1) + (isSame ? 0 : 1),
        isSwapped ? cell(row - 2, column - 2) + 1 : Infinity,
      );
      // Only the corner has no neighbour at all; it must be 0, or every sum would stay infinite.
      current.push(row + column ? least : 0);
    }
  }
  return cell(one.length, other.length);
}

/** What was probably meant. At most one sign in four is mistyped. */
export function closest(typed: string, known: Iterable<string>): string | undefined {
  let found: string | undefined;
  // Four letters allow one slip, since 4 / 4 + 1 = 2 must be undercut: "raed" finds "read" by one
  // swap.
  let least = Math.floor(typed.length / 4) + 1;
  for (const each of known) {
    // The distance is never smaller than the difference in length, so such words can't win.
    if (Math.abs(each.length - typed.length) >= least) continue;
    const steps = distance(typed.toLowerCase(), each.toLowerCase());
    // Being strict, this keeps the earlier of two equally close words.
    if (steps < least) [found, least] = [each, steps];
  }
  return found;
}
