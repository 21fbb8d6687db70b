const latest = new Map<string, Promise<void>>();

/** Whoever changes a file first lets those finish who are about it, in whatever conversation. */
export async function takeTurns<Value>(file: string, change: () => Promise<Value>): Promise<Value> {
  const before = latest.get(file);
  const { promise, resolve } = Promise.withResolvers<void>();
  latest.set(file, promise);
  try {
    await before;
    return await change();
  } finally {
    if (latest.get(file) === promise) latest.delete(file);
    resolve();
  }
}
