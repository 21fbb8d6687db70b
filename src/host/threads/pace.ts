import { setImmediate as nextTurn } from "node:timers/promises";

const SLICE_MS = 2;

/**
 * For long work on the host's own thread: asked after each small piece of it, it gives something to wait
 * for whenever the host's other work has had to wait long enough.
 */
export function createPace(): () => Promise<void> | undefined {
  let sliceEnd = performance.now() + SLICE_MS;
  return () => {
    if (performance.now() < sliceEnd) return undefined;
    return nextTurn().then(() => {
      sliceEnd = performance.now() + SLICE_MS;
    });
  };
}
