/*
 * Turns realtime events into a growing revision number that a reader can wait on. `listen`
 * subscribes, an event or a gap raises the number and wakes whoever waits in `next`.
 */
import type { BuildChangeFeed } from "@corvane/client-sdk/orchestrations/assistant/generation.ts";
import { subscribeDesktopRealtime } from "../../realtime/subscriptions.ts";

/** Looks again after this time, should an event be lost. */
const LONGEST_PAUSE_MS = 10_000;

/** News of the builds of one orchestration. */
export function assistantFeed(workspaceId: string, orchestrationId: string): BuildChangeFeed {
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
        // A change between reading and waiting isn't missed: someone who read at 3 while an event
        // made it 4 is answered at once.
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
    listen: () =>
      subscribeDesktopRealtime({
        workspaceId,
        scope: { type: "orchestration_assistant", id: orchestrationId },
        onEvent: changed,
        onGap: changed,
      }),
  };
}
