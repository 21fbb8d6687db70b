import type { WorkerHealth } from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { sleep } from "../../../shared/async/sleep.ts";

const DESKTOP_HOST_PROCESS_READINESS_DELAYS_MS = [0, 250, 500, 1000, 2000, 4000, 8000];

export const HEALTH_FAILURE_CODES = {
  READY: undefined,
  UNAVAILABLE: "DESKTOP_HOST_EXECUTION_UNAVAILABLE",
  AUTH_REQUIRED: "DESKTOP_RUNTIME_REGISTRATION_AUTH_REQUIRED",
  INCOMPATIBLE: "DESKTOP_RUNTIME_PROTOCOL_INCOMPATIBLE",
} as const;

/** Polls until the host is ready. `UNAVAILABLE` may still pass; the other two failures will not. */
export async function waitForReadiness(
  readState: () => Promise<WorkerHealth["state"] | undefined>,
  signal?: AbortSignal,
): Promise<void> {
  for (const delay of DESKTOP_HOST_PROCESS_READINESS_DELAYS_MS) {
    if (delay > 0) await sleep(delay, signal);
    signal?.throwIfAborted();
    const state = await readState();
    if (state === "READY") return;
    if (state === "AUTH_REQUIRED" || state === "INCOMPATIBLE") throw new Error(HEALTH_FAILURE_CODES[state]);
  }
  throw new Error(HEALTH_FAILURE_CODES.UNAVAILABLE);
}
