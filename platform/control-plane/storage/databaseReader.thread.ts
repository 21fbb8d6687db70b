/*
 * Runs in the reader's thread: it opens the file named in `workerData` and answers each request
 * with rows or a failure.
 */
import { parentPort, workerData } from "node:worker_threads";
import { connectDatabase } from "./connectDatabase.ts";
import type { ReaderAnswer, ReaderRequest } from "./databaseReader.ts";

const database = connectDatabase(workerData as string, { readOnly: true });

function run({ id, statement, values }: ReaderRequest): ReaderAnswer {
  try {
    return { id, rows: database.prepare(statement).all(...values) };
  } catch (failure) {
    // Sent as text under the request's id, so the waiting promise is rejected and the thread lives
    // on.
    return { id, failure: String(failure) };
  }
}

// oxlint-disable-next-line unicorn/require-post-message-target-origin
parentPort?.on("message", (request: ReaderRequest) => parentPort?.postMessage(run(request)));
