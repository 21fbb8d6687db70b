import type { ShellApplication } from "../../../platform/desktop-shell/index.ts";
import { withTimeout } from "../../shared/async/withTimeout.ts";
import type { QuitPlan, QuitStep } from "../lifecycle/host.ts";

/** The drain's stages, in their order. */
const stages = ["host", "workbench", "realtime", "cleanup"] as const;

export type QuitStage = (typeof stages)[number];

export interface QuitOptions {
  readonly plan: QuitPlan;
  /** True while an installer waits for this process to end: what must stop has stopped before. */
  readonly bypassGracefulShutdown: () => boolean;
  readonly markQuitRequested: () => void;
  readonly recordFailure: (stage: QuitStage, failure: unknown) => void;
}

/** A step that hangs must neither keep the steps after it from their turn nor the process alive. */
const STEP_LIMIT_MS = 15_000;
const DRAIN_LIMIT_MS = 40_000;

const settle = async (step: QuitStep, limitMs: number): Promise<unknown> =>
  withTimeout(Promise.resolve(step()), limitMs, "DESKTOP_QUIT_STEP_TIMED_OUT");

async function drain({ plan, recordFailure }: QuitOptions): Promise<void> {
  const end = performance.now() + DRAIN_LIMIT_MS;
  for (const stage of stages) {
    for (const step of plan[stage]) {
      const remaining = Math.max(0, end - performance.now());
      await settle(step, Math.min(STEP_LIMIT_MS, remaining)).catch((failure) =>
        recordFailure(stage, failure),
      );
    }
  }
}

/** Lets the application end only after its services have; nothing calls the quit off again. */
export function installDesktopQuitLifecycle(application: ShellApplication, options: QuitOptions): void {
  let shutdownStarted = false;
  let shutdownCompleted = false;

  async function shutDown(): Promise<void> {
    await drain(options);
    shutdownCompleted = true;
    application.quit();
  }

  application.on("before-quit", (event) => {
    options.markQuitRequested();
    for (const step of options.plan.atOnce.splice(0)) {
      void (async () => step())().catch((failure) => options.recordFailure("cleanup", failure));
    }
    if (shutdownCompleted || options.bypassGracefulShutdown()) return;
    event.preventDefault();
    if (shutdownStarted) return;
    shutdownStarted = true;
    void shutDown();
  });
}
