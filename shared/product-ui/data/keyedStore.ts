import { settled } from "./settledRequest.ts";

const completed = (transaction: IDBTransaction) =>
  new Promise<void>((resolve, reject) => {
    transaction.addEventListener("complete", () => resolve());
    transaction.addEventListener("abort", () =>
      reject(transaction.error ?? new Error("PAGE_DATABASE_UNAVAILABLE")),
    );
  });

/** Values under keys in a database of the browser's. What it has written outlives a crash at once, unlike `localStorage`. */
export function createKeyedStore(databaseName: string, storeName: string) {
  let opened: Promise<IDBDatabase> | undefined;

  function open(): Promise<IDBDatabase> {
    const request = indexedDB.open(databaseName, 1);
    request.addEventListener("upgradeneeded", () => request.result.createObjectStore(storeName));
    return settled(request);
  }

  return async function withStore<Value>(
    mode: IDBTransactionMode,
    request: (store: IDBObjectStore) => IDBRequest<Value>,
  ): Promise<Value> {
    const transaction = (await (opened ??= open())).transaction(storeName, mode);
    const [value] = await Promise.all([
      settled(request(transaction.objectStore(storeName))),
      completed(transaction),
    ]);
    return value;
  };
}
