import type { WorkerHealth } from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { sleep } from "../../../shared/async/sleep.ts";

/** Only ends what hangs: on a busy computer, the host program takes long to start. */
const START_LIMIT_MS = 60_000;
/** For a host program that has started and can't work: the outage may pass. */
const UNAVAILABLE_LIMIT_MS = 15_000;

export const HEALTH_FAILURE_CODES = {
  READY: undefined,
  UNAVAILABLE: "DESKTOP_HOST_EXECUTION_UNAVAILABLE",
  AUTH_REQUIRED: "DESKTOP_RUNTIME_REGISTRATION_AUTH_REQUIRED",
  INCOMPATIBLE: "DESKTOP_RUNTIME_PROTOCOL_INCOMPATIBLE",
} as const;

/** Polls until the host is ready. `readState` gives nothing while it still starts. */
export async function waitForReadiness(
  readState: () => Promise<WorkerHealth["state"] | undefined>,
  pauseMs: number,
  signal?: AbortSignal,
): Promise<void> {
  const start = Date.now();
  let unavailableSince: number | undefined;
  for (;;) {
    signal?.throwIfAborted();
    const state = await readState();
    if (state === "READY") return;
    if (state === "AUTH_REQUIRED" || state === "INCOMPATIBLE") throw new Error(HEALTH_FAILURE_CODES[state]);
    const now = Date.now();
    if (state === "UNAVAILABLE") unavailableSince ??= now;
    if (now - start >= START_LIMIT_MS || now - (unavailableSince ?? now) >= UNAVAILABLE_LIMIT_MS)
      throw new Error(HEALTH_FAILURE_CODES.UNAVAILABLE);
    await sleep(pauseMs, signal);
  }
}
