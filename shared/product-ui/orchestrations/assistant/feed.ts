import type { BuildChangeFeed } from "@corvane/client-sdk/orchestrations/assistant/generation.ts";

/** Looks again after this time, should an event be lost. */
const LONGEST_PAUSE_MS = 10_000;

/** News of the builds of one orchestration. */
export function assistantFeed(listen: (changed: () => void) => () => void): BuildChangeFeed {
  let current = 0;
  const waiting = new Set<() => void>();
  const changed = () => {
    current += 1;
    for (const wake of waiting) wake();
  };
  return {
    revision: () => current,
    next: (revision) =>
      new Promise((resolve) => {
        if (current > revision) {
          resolve();
          return;
        }
        const wake = () => {
          waiting.delete(wake);
          clearTimeout(timer);
          resolve();
        };
        const timer = setTimeout(wake, LONGEST_PAUSE_MS);
        waiting.add(wake);
      }),
    listen: () => listen(changed),
  };
}
