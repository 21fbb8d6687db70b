import { createSignal } from "../../../data/signal.ts";
import { createStore } from "../../../data/store.ts";

/** Jumps to the comment or run that carries an id as its `data-reference`. */
export function createReferences() {
  const store = createStore<{ readonly targetId?: string }>({});
  const missing = createSignal();
  let container: HTMLElement | null = null;
  return {
    store,
    onMissing: missing.subscribe,
    attach: (element: HTMLElement | null) => void (container = element),
    scrollToEnd: () => container?.scrollTo({ top: container.scrollHeight }),
    scrollToReference(targetId: string | undefined): void {
      if (!targetId || !container) return;
      const element = container.querySelector(`[data-reference="${CSS.escape(targetId)}"]`);
      if (!element) return missing.emit();
      store.set({ targetId });
      const [target, view] = [element.getBoundingClientRect(), container.getBoundingClientRect()];
      container.scrollTop += target.top - view.top - Math.max(0, (view.height - target.height) / 2);
    },
  };
}

export type References = ReturnType<typeof createReferences>;
