import { createSignal } from "../data/signal.ts";

const { emit, subscribe } = createSignal();
/** A start-up link to the search can be faster than the palette's code. */
let unanswered = false;

/** Opens the search palette from anywhere in the page. */
export function requestProductSearch(): void {
  unanswered = true;
  emit();
}

export function subscribeProductSearch(listener: () => void): () => void {
  const handle = () => {
    unanswered = false;
    listener();
  };
  if (unanswered) handle();
  return subscribe(handle);
}
