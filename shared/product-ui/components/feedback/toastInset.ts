import { useSyncExternalStore } from "react";

let inset = 0;
const listeners = new Set<() => void>();

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** How far toasts move left, in pixels. Not a variable on the root element, which would restyle the whole page. */
export function setToastInset(pixels: number): void {
  inset = pixels;
  for (const listener of listeners) listener();
}

export const useToastInset = (): number => useSyncExternalStore(subscribe, () => inset);
