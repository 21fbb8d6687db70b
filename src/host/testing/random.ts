/** Numbers that seem random and are the same in every run. */
export function createRandom(seed: number) {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let value = Math.imul(state ^ (state >>> 15), 1 | state);
    value = (value + Math.imul(value ^ (value >>> 7), 61 | value)) ^ value;
    return ((value ^ (value >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    below: (limit: number) => Math.floor(next() * limit),
    /** The first ones far more often than the last, as words are used. */
    pick: <Item>(items: readonly Item[]) => items[Math.floor(items.length ** next()) - 1] as Item,
  };
}

export type Random = ReturnType<typeof createRandom>;
