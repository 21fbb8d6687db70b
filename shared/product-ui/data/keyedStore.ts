import { completed, createPageDatabase, settled } from "./pageDatabase.ts";

/**
 * Values under keys in a database of the browser's. What it has written outlives a crash at once, unlike `localStorage`;
 * a "strict" one also outlives the loss of power.
 */
export function createKeyedStore(
  databaseName: string,
  storeName: string,
  durability: IDBTransactionDurability = "default",
) {
  const open = createPageDatabase(databaseName, (database) => void database.createObjectStore(storeName));

  return async function withStore<Value>(
    mode: IDBTransactionMode,
    request: (store: IDBObjectStore) => IDBRequest<Value>,
  ): Promise<Value> {
    const transaction = (await open()).transaction(storeName, mode, { durability });
    const result = settled(request(transaction.objectStore(storeName)));
    // The page may be closed before it hears of the result.
    if (mode === "readwrite") transaction.commit();
    const [value] = await Promise.all([result, completed(transaction)]);
    return value;
  };
}
