import { setImmediate as nextTurn } from "node:timers/promises";

const TURN_MS = 8;

/** As `Array.map`, for thousands of items: other work of the host gets its turn in between. */
export async function mapInTurns<Item, Result>(
  items: Iterable<Item>,
  convert: (item: Item) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  let started = performance.now();
  for (const item of items) {
    results.push(convert(item));
    if (performance.now() - started < TURN_MS) continue;
    await nextTurn();
    started = performance.now();
  }
  return results;
}
