import { createSignal } from "../data/signal.ts";

/** Asks from anywhere in the page to whom a work item is sent, and sends it. */
export const { emit: requestTaskShare, subscribe: subscribeTaskShare } = createSignal<string>();
