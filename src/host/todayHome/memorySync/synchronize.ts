import path from "node:path";
import { Worker } from "node:worker_threads";
import type {
  MemoryDocumentPort,
  MemorySynchronization,
} from "@corvane/client-sdk/todayHome/brief/memorySynchronization.ts";
import {
  restoreTodayMemoryWorkerError,
  todayMemoryWorkerError,
  type FromWorker,
  type ToWorker,
} from "./messages.ts";

/** Beside this file, as is the `.js` file that the build makes of it. */
const entry = new URL(
  `./memorySync.thread${path.extname(new URL(import.meta.url).pathname)}`,
  import.meta.url,
);

/**
 * Adds what a brief has found out to the companion's memory. The checks run in a thread of their own that knows no
 * credential and no variable of the host; the port reads and writes for it.
 */
export function synchronizeDesktopTodayMemories(
  request: unknown,
  workspaceId: string,
  port: MemoryDocumentPort,
): Promise<MemorySynchronization> {
  const worker = new Worker(entry, { workerData: { request, workspaceId }, env: {} });
  const outcome = Promise.withResolvers<MemorySynchronization>();
  let isSettled = false;
  const finish = (settle: () => void) => {
    if (isSettled) return;
    isSettled = true;
    settle();
    void worker.terminate();
  };
  const answer = async (id: number, run: () => Promise<unknown>) => {
    const message = await Promise.resolve()
      .then(run)
      .then(
        (value): ToWorker => ({ id, value }),
        (failure: unknown): ToWorker => ({ id, error: todayMemoryWorkerError(failure) }),
      );
    if (!isSettled) worker.postMessage(message);
  };
  worker.on("error", (failure) => finish(() => outcome.reject(failure)));
  worker.on("exit", () => finish(() => outcome.reject(new Error("TODAY_COMPANION_MEMORY_WORKER_EXITED"))));
  worker.on("message", (message: FromWorker) => {
    if (isSettled) return;
    if (message.kind === "result") finish(() => outcome.resolve(message.value as MemorySynchronization));
    else if (message.kind === "failure")
      finish(() => outcome.reject(restoreTodayMemoryWorkerError(message.error)));
    else if (message.kind === "get") void answer(message.id, () => port.get());
    else void answer(message.id, () => port.update(message.memories, message.version));
  });
  return outcome.promise;
}
