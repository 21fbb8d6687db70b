import type { RunFailureCode } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { serviceKey } from "../../services.ts";

/** What the rest of the domain asks of the engine. */
export interface RunScheduler {
  /** Call it, after the commit, when something may let the run go on. */
  wake(runId: string): void;
  /** Leaves a finished run as it is. The code says why, unless somebody has stopped it. */
  cancel(runId: string, reason: string, code?: RunFailureCode): void;
}

export const runScheduler = serviceKey<RunScheduler>("orchestration run scheduler");
