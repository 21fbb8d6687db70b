/** The result of a request to the browser's database. */
export const settled = <Value>(request: IDBRequest<Value>): Promise<Value> =>
  new Promise((resolve, reject) => {
    request.addEventListener("success", () => resolve(request.result));
    request.addEventListener("error", () => reject(request.error ?? new Error("PAGE_DATABASE_UNAVAILABLE")));
  });

export const completed = (transaction: IDBTransaction): Promise<void> =>
  new Promise((resolve, reject) => {
    transaction.addEventListener("complete", () => resolve());
    transaction.addEventListener("abort", () =>
      reject(transaction.error ?? new Error("PAGE_DATABASE_UNAVAILABLE")),
    );
  });

/** Opens a database of the browser's, once for the whole page. After a failure the next call tries again. */
export function createPageDatabase(
  name: string,
  create: (database: IDBDatabase) => void,
): () => Promise<IDBDatabase> {
  let opened: Promise<IDBDatabase> | undefined;
  async function open(): Promise<IDBDatabase> {
    const request = indexedDB.open(name, 1);
    request.addEventListener("upgradeneeded", () => create(request.result));
    const database = await settled(request);
    const forget = () => {
      database.close();
      opened = undefined;
    };
    // A page of a newer version waits for this.
    database.addEventListener("versionchange", forget);
    database.addEventListener("close", forget);
    return database;
  }
  return () =>
    (opened ??= open().catch((failure: unknown) => {
      opened = undefined;
      throw failure;
    }));
}
