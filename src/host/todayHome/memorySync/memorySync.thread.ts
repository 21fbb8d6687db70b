/*
 * Runs the memory synchronisation inside a worker thread and turns its reads and writes into
 * messages to the host. Each request waits under a number until the answer with the same number
 * comes back; a last message carries the result or the failure.
 */
import { parentPort, workerData } from "node:worker_threads";
import { synchronizeTodayBriefCompanionMemories } from "@corvane/client-sdk/todayHome/brief/memorySynchronization.ts";
import {
  restoreTodayMemoryWorkerError,
  todayMemoryWorkerError,
  type FromWorker,
  type ToWorker,
} from "./messages.ts";

if (!parentPort) throw new Error("TODAY_COMPANION_MEMORY_WORKER_REQUIRED");
const host = parentPort;
const post = (message: FromWorker) => host.postMessage(message);

const waiting = new Map<number, PromiseWithResolvers<never>>();
let requests = 0;

host.on("message", (message: ToWorker) => {
  const request = waiting.get(message.id);
  // Taking the entry out before it is settled keeps the map to requests still open. An answer with
  // an unknown id is ignored.
  waiting.delete(message.id);
  if ("error" in message) request?.reject(restoreTodayMemoryWorkerError(message.error));
  else request?.resolve(message.value as never);
});

/** The host has the credentials and the network: it reads and writes. */
function ask(message: (id: number) => FromWorker): Promise<never> {
  const request = Promise.withResolvers<never>();
  requests += 1;
  // The promise is registered before the message goes out, so that the answer finds its entry.
  waiting.set(requests, request);
  post(message(requests));
  return request.promise;
}

const { request, workspaceId } = workerData as { readonly request: unknown; readonly workspaceId: string };
try {
  const value = await synchronizeTodayBriefCompanionMemories(request, workspaceId, {
    get: () => ask((id) => ({ kind: "get", id })),
    update: (memories, version) => ask((id) => ({ kind: "update", id, memories, version })),
  });
  post({ kind: "result", value });
} catch (failure) {
  post({ kind: "failure", error: todayMemoryWorkerError(failure) });
}
