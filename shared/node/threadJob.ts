import { once } from "node:events";
import { Worker } from "node:worker_threads";

const JOB_TIMEOUT_MS = 60_000;
const MAX_HEAP_MEGABYTES = 1024;

/** Runs a thread that posts one message, its result. It ends with that or at its limits. */
export async function runThreadJob<Result>(
  thread: URL,
  workerData: unknown,
  signal?: AbortSignal,
  timeoutMs = JOB_TIMEOUT_MS,
): Promise<Result> {
  const worker = new Worker(thread, {
    workerData,
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MEGABYTES },
    // The agent runtime's own output carries its protocol.
    stdout: true,
  });
  const ended = new AbortController();
  worker.on("error", () => undefined).on("exit", () => ended.abort());
  try {
    const limits = AbortSignal.any([
      ended.signal,
      AbortSignal.timeout(timeoutMs),
      ...(signal ? [signal] : []),
    ]);
    const [result] = await once(worker, "message", { signal: limits });
    return result;
  } finally {
    void worker.terminate();
  }
}
