import { createSignal } from "@corvane/product-ui/data/signal.ts";

const { emit, subscribe } = createSignal();

/** As the menu's command does it, with its outcome in a toast. */
export const requestUpdateCheck = emit;

export const onUpdateCheckRequested = subscribe;
