import type { InputMessage } from "../../os/input/contract.ts";

declare const shellInput: (message: string) => void;

export const notifyHost = (message: InputMessage): void => shellInput(JSON.stringify(message));

const last = new Map<string, () => void>();

/**
 * Runs an action after the page has handled an event that is still being captured: a listener added now runs
 * after all of the page's own.
 */
export function afterPage(event: Event, act: () => void): void {
  const { type } = event;
  const before = last.get(type);
  // The page may have kept the event before from coming this far.
  if (before) removeEventListener(type, before);
  const listener = () => {
    if (!event.defaultPrevented) act();
  };
  last.set(type, listener);
  addEventListener(type, listener, { once: true });
}
