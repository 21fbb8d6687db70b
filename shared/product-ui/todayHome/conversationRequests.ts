import { createSignal, type Subscribe } from "../data/signal.ts";

const requests = createSignal();
let isWaiting = false;

/** Leads to the companion's conversation on the home page, as soon as that page is there. */
export function requestHomeConversation(): void {
  isWaiting = true;
  requests.emit();
}

export const subscribeHomeConversation: Subscribe = (listener) => {
  const follow = () => {
    if (!isWaiting) return;
    isWaiting = false;
    listener();
  };
  follow();
  return requests.subscribe(follow);
};
