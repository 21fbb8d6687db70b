import type { DatabaseSync } from "node:sqlite";
import { isAsyncFunction, isPromise } from "node:util/types";

export type NotPromise<Result> = Result extends PromiseLike<unknown> ? never : Result;

export interface Transactions {
  /**
   * Runs the action atomically. The action must be synchronous, since all requests share one connection.
   * A nested transaction that throws undoes only its own writes.
   */
  readonly transaction: <Result>(action: () => Result & NotPromise<Result>) => Result;
  /** Runs the callback once the outermost transaction has committed, or now outside one; never after a rollback. */
  readonly afterCommit: (callback: () => void) => void;
}

const ASYNC_ACTION = "A transaction must be synchronous: await before or after it.";

/** The write has happened, so a failing callback must not fail the request. */
function runGuarded(callback: () => void): void {
  try {
    callback();
  } catch (failure) {
    console.error("[control-plane] An after-commit callback failed.", failure);
  }
}

export function createTransactions(database: DatabaseSync): Transactions {
  let depth = 0;
  const callbacks: (() => void)[] = [];
  let isFlushing = false;

  /** A callback may commit in its turn; its callbacks queue behind the earlier ones. */
  function flush(): void {
    if (depth > 0 || isFlushing) return;
    isFlushing = true;
    for (let next = callbacks.shift(); next; next = callbacks.shift()) runGuarded(next);
    isFlushing = false;
  }

  function transaction<Result>(action: () => Result): Result {
    if (isAsyncFunction(action)) throw new TypeError(ASYNC_ACTION);
    const isNested = database.isTransaction;
    const firstCallback = callbacks.length;
    database.exec(isNested ? "SAVEPOINT nested" : "BEGIN IMMEDIATE");
    depth += 1;
    let result: Result;
    try {
      result = action();
      if (isPromise(result)) {
        result.catch(() => {});
        throw new TypeError(ASYNC_ACTION);
      }
      database.exec(isNested ? "RELEASE nested" : "COMMIT");
    } catch (failure) {
      callbacks.length = firstCallback;
      // SQLite has already rolled back after some errors, such as a full disk.
      if (database.isTransaction) database.exec(isNested ? "ROLLBACK TO nested; RELEASE nested" : "ROLLBACK");
      throw failure;
    } finally {
      depth -= 1;
    }
    flush();
    return result;
  }

  return {
    transaction,
    afterCommit: (callback) => {
      callbacks.push(callback);
      flush();
    },
  };
}
