/*
 * Moves slow queries off the server's thread. A query gets a number and a waiting promise, goes to
 * the worker as plain text with its values, and is settled when the answer with the same number
 * comes back. The worker starts with the first query, and again with the next one after it has
 * ended.
 */
import path from "node:path";
import { Worker } from "node:worker_threads";
import type { ControlPlane } from "../module.ts";
import { serviceKey } from "../services.ts";
import { allRows, fragment, type Fragment, type Row } from "./fragments.ts";
import { parseCount, parsePageSize, type NumberedPage, type NumberedPageRequest } from "./paging.ts";

export interface ReaderRequest {
  readonly id: number;
  readonly statement: string;
  readonly values: Fragment["values"];
}

/**
 * The two kinds are told apart by whether `rows` is present.
 */
export type ReaderAnswer = { readonly id: number } & (
  | { readonly rows: readonly Row[] }
  | { readonly failure: string }
);

/**
 * Runs queries that may take long in a thread with a connection of its own, so that the server goes on answering.
 * They see what has been committed. A database in memory has only one connection, which then runs them itself.
 */
export class DatabaseReader {
  readonly #plane: ControlPlane;
  /**
   * Queries without an answer yet, by request id. An entry is removed when its answer comes or
   * when the thread ends.
   */
  readonly #waiting = new Map<number, PromiseWithResolvers<readonly Row[]>>();
  #worker: Worker | undefined;
  #count = 0;

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  async all({ strings, values }: Fragment): Promise<readonly Row[]> {
    const file = this.#plane.database.location();
    // SQLite gives no location for a database in memory, and another connection couldn't see its
    // content.
    if (file === null) return allRows(this.#plane, { strings, values });
    this.#worker ??= this.#start(file);
    const id = (this.#count += 1);
    const answer = Promise.withResolvers<readonly Row[]>();
    this.#waiting.set(id, answer);
    // There is one string more than there are values, so each gap becomes one placeholder: "a = ",
    // " AND b = " and "" give "a = ? AND b = ?".
    const request: ReaderRequest = { id, statement: strings.join("?"), values };
    // oxlint-disable-next-line unicorn/require-post-message-target-origin
    this.#worker.postMessage(request);
    return answer.promise;
  }

  /** One page of an ordered SELECT, as `pageByNumber` gives it. */
  async page(select: Fragment, request: NumberedPageRequest): Promise<NumberedPage<Row>> {
    // A missing or zero page becomes 1. Page 3 with a size of 20 skips 40 rows. Invalid input
    // rejects before any query is sent.
    const page = parseCount(request.page, "page") || 1;
    const pageSize = parsePageSize(request.pageSize, request);
    const [counted, items] = await Promise.all([
      this.all(fragment`SELECT count(*) AS total FROM (${select})`),
      this.all(fragment`${select} LIMIT ${pageSize} OFFSET ${(page - 1) * pageSize}`),
    ]);
    return { items: [...items], total: Number(counted[0]?.["total"]), page, pageSize };
  }

  async stop(): Promise<void> {
    // Ending the thread also rejects what still waits, through the exit handler.
    await this.#worker?.terminate();
  }

  #start(file: string): Worker {
    // The thread's file has the same extension as this module, whether it runs as TypeScript or as
    // JavaScript.
    const entry = new URL(`./databaseReader.thread${path.extname(import.meta.filename)}`, import.meta.url);
    const worker = new Worker(entry, { workerData: file });
    // An idle reader must not keep the process alive.
    worker.unref();
    worker.on("message", (answer: ReaderAnswer) => {
      const waiting = this.#waiting.get(answer.id);
      this.#waiting.delete(answer.id);
      if ("rows" in answer) waiting?.resolve(answer.rows);
      else waiting?.reject(new Error(answer.failure));
    });
    // Without a listener, Node would throw this error in the server. The exit that follows settles
    // the waiting queries.
    worker.on("error", (failure) => console.error("[control-plane] The database's reader failed.", failure));
    worker.on("exit", () => {
      this.#worker = undefined;
      for (const { reject } of this.#waiting.values()) reject(new Error("The database's reader has ended."));
      this.#waiting.clear();
    });
    return worker;
  }
}

export const databaseReader = serviceKey<DatabaseReader>("database reader");
