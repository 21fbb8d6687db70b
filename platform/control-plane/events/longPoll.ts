/*
 * Waits for a synchronous attempt to yield something, waking on relevant events. The timer, the
 * abort signal and the subscription all work through the shared wake and isOver, and the finally
 * block releases all three however the loop ends.
 */
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { ControlPlane } from "../module.ts";
import { subscribeToEvents } from "./eventLog.ts";

/** Repeats the attempt after each relevant event, until it has a result or the wait is over. */
export async function longPoll<Result>(
  plane: ControlPlane,
  wait: { readonly waitMs: number; readonly signal: AbortSignal },
  isRelevant: (event: EventEnvelopeV1) => boolean,
  attempt: () => Result | undefined,
): Promise<Result | undefined> {
  let wake = () => {};
  // With a wait of 0 the first attempt is also the last.
  let isOver = wait.waitMs === 0;
  const end = () => {
    isOver = true;
    wake();
  };
  const timer = setTimeout(end, wait.waitMs).unref();
  const unsubscribe = subscribeToEvents(plane, ({ envelope }) => isRelevant(envelope) && wake());
  wait.signal.addEventListener("abort", end);
  try {
    while (!wait.signal.aborted) {
      const result = attempt();
      if (result !== undefined || isOver) return result;
      // Nothing is awaited between the attempt and this assignment, so no event can slip in
      // between and be missed.
      await new Promise<void>((resolve) => (wake = resolve));
    }
    return undefined;
  } finally {
    clearTimeout(timer);
    unsubscribe();
    wait.signal.removeEventListener("abort", end);
  }
}
