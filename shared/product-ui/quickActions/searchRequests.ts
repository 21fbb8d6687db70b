import { createSignal } from "../data/signal.ts";

/** Opens the search palette from anywhere in the page. */
export const { emit: requestProductSearch, subscribe: subscribeProductSearch } = createSignal();
