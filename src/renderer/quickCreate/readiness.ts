import { createStore } from "@corvane/product-ui/data/store.ts";

/** A tab that is restored at start-up may be shown before anybody listens for its request. */
export const quickCreateReadiness = createStore({ isListening: false });
