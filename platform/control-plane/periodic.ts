import type { StopHook } from "./module.ts";

/** For a module's `start`: runs the task now and then at intervals, one run at a time. Failures are logged. */
export function runPeriodically(intervalMs: number, task: () => void | Promise<void>): StopHook {
  let running: Promise<void> | undefined;
  const run = () => {
    running ??= Promise.resolve()
      .then(task)
      .catch((failure: unknown) => console.error("[control-plane] A periodic task failed.", failure))
      .finally(() => (running = undefined));
  };
  const timer = setInterval(run, intervalMs).unref();
  run();
  return async () => {
    clearInterval(timer);
    await running;
  };
}
