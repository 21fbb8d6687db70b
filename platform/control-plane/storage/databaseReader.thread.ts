import { DatabaseSync } from "node:sqlite";
import { parentPort, workerData } from "node:worker_threads";
import type { ReaderAnswer, ReaderRequest } from "./databaseReader.ts";

const database = new DatabaseSync(workerData as string, { readOnly: true, timeout: 5000 });

function run({ id, statement, values }: ReaderRequest): ReaderAnswer {
  try {
    return { id, rows: database.prepare(statement).all(...values) };
  } catch (failure) {
    return { id, failure: String(failure) };
  }
}

// oxlint-disable-next-line unicorn/require-post-message-target-origin
parentPort?.on("message", (request: ReaderRequest) => parentPort?.postMessage(run(request)));
