import { createSignal } from "../data/signal.ts";

/** What an entry point fills in beforehand. The dialog declares its fields by augmenting this interface. */
export interface QuickCreatePreset {
  readonly title?: string;
}

/** Opens the quick create dialog from anywhere in the page. */
export const { emit: requestProductQuickCreate, subscribe: subscribeProductQuickCreate } =
  createSignal<QuickCreatePreset | void>();
