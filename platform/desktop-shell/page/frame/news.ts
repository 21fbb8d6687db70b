import type { InputNews } from "../../os/input/contract.ts";

declare const shellInput: (news: string) => void;

export const tell = (news: InputNews): void => shellInput(JSON.stringify(news));

const last = new Map<string, () => void>();

/**
 * Does something when the page has had its say about an event that is just beginning: a listener that
 * is added now comes after all that the page has.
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
