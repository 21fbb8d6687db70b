const MAX_DEPTH = 500;

const idOf = (entry: unknown): unknown =>
  typeof entry === "object" && entry !== null && "id" in entry ? entry.id : undefined;

const isPlain = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype;

/**
 * The new data with all parts of the old that are equal, so that only what has changed is drawn again. Entries are
 * compared by their id: one that comes to the top would else make all below it new.
 */
export function keepEqual(previous: unknown, next: unknown, depth = 0): unknown {
  if (previous === next || depth > MAX_DEPTH) return next;
  if (Array.isArray(previous) && Array.isArray(next)) {
    let byId: ReadonlyMap<unknown, unknown> | undefined;
    const entries = next.map((entry: unknown, index) => {
      const [id, before] = [idOf(entry), previous[index] as unknown];
      if (id === idOf(before)) return keepEqual(before, entry, depth + 1);
      byId ??= new Map(previous.map((each: unknown) => [idOf(each), each]));
      return keepEqual(byId.get(id), entry, depth + 1);
    });
    const isSame =
      entries.length === previous.length && entries.every((entry, index) => entry === previous[index]);
    return isSame ? previous : entries;
  }
  if (!isPlain(previous) || !isPlain(next)) return next;
  const keys = Object.keys(next);
  const members = keys.map((key): [string, unknown] => [key, keepEqual(previous[key], next[key], depth + 1)]);
  const isSame =
    keys.length === Object.keys(previous).length &&
    members.every(([key, value]) => Object.hasOwn(previous, key) && value === previous[key]);
  return isSame ? previous : Object.fromEntries(members);
}
