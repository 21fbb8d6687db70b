/** Runs `task` after a delay, once for all the requests meanwhile, and never beside an earlier run. */
export function coalesce(task: () => Promise<unknown>, delayMs: number): () => void {
  let isScheduled = false;
  let running: Promise<unknown> = Promise.resolve();
  function start() {
    isScheduled = false;
    return task();
  }
  return () => {
    if (isScheduled) return;
    isScheduled = true;
    setTimeout(() => void (running = running.then(start).catch(() => undefined)), delayMs);
  };
}
