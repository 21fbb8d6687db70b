import { once } from "node:events";
import path from "node:path";
import { Worker } from "node:worker_threads";
import type { OfficeJobs } from "./officeJobs.thread.ts";

const JOB_TIMEOUT_MS = 60_000;
const MAX_HEAP_MEGABYTES = 1024;

/** The thread lies beside this file, in the sources as in the build. */
const THREAD = new URL(
  `./officeJobs.thread${path.extname(new URL(import.meta.url).pathname)}`,
  import.meta.url,
);

/** Runs one job on an untrusted document in a thread of its own, which ends with the job or at its limits. */
export async function runOfficeJob<Name extends keyof OfficeJobs>(
  name: Name,
  values: Parameters<OfficeJobs[Name]>,
  signal?: AbortSignal,
): Promise<Awaited<ReturnType<OfficeJobs[Name]>>> {
  const worker = new Worker(THREAD, {
    workerData: { name, values },
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MEGABYTES },
    // The agent runtime's own output carries its protocol.
    stdout: true,
  });
  const ended = new AbortController();
  worker.on("error", () => undefined).on("exit", () => ended.abort());
  try {
    const limits = AbortSignal.any([
      ended.signal,
      AbortSignal.timeout(JOB_TIMEOUT_MS),
      ...(signal ? [signal] : []),
    ]);
    const [result] = await once(worker, "message", { signal: limits });
    return result;
  } finally {
    void worker.terminate();
  }
}
