const MOST_WAIT_MS = 1000;

/** Does the work once the page has drawn what it is busy with. */
export function whenIdle(work: () => void): void {
  if (typeof requestIdleCallback === "function") requestIdleCallback(work, { timeout: MOST_WAIT_MS });
  else work();
}

/** What only a later act of the user needs is read after what they are waiting for. */
export const untilIdle = (): Promise<void> => new Promise(whenIdle);
