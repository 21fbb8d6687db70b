/** What is typical of the values, whatever happened to the worst. */
export const median = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[values.length >> 1] ?? Number.NaN;

/**
 * Prints one figure beside what it must not exceed, and makes the program fail when it does. A limit of
 * `Infinity` is for a figure that only explains the next.
 */
export function report(what: string, measured: number, unit: string, limit: number): void {
  if (limit === Infinity) {
    console.log(`       ${what}: ${measured.toFixed(2)} ${unit}`);
    return;
  }
  const holds = measured <= limit;
  console.log(
    `${holds ? "holds " : "MISSED"} ${what}: ${measured.toFixed(2)} ${unit} (at most ${limit.toFixed(2)})`,
  );
  if (!holds) process.exitCode = 1;
}
