import type { DesensitizationEngine } from "../../main/desensitization/engine.ts";
import { runEngine, runWarmEngine } from "./engine/runners.ts";
import { DesensitizationWorker } from "./engine/worker.ts";

/** One warm process for files, and a process of its own for every other command. */
export function createDesensitizationEngine(): DesensitizationEngine {
  const worker = new DesensitizationWorker();
  return {
    run: runEngine,
    runWarm: (installation, request, options) => runWarmEngine(worker, installation, request, options),
    get idle() {
      return worker.idle;
    },
    close: () => worker.close(),
  };
}
