import { createSignal } from "../../../data/signal.ts";
import { createStore } from "../../../data/store.ts";

const TAKE_OVER_EVENTS = ["wheel", "pointerdown", "keydown"] as const;

/** Threads get their real heights only once they are near the screen. */
const SETTLING_FRAMES = 3;

function centre(element: Element, container: Element, repeats: number): void {
  const [target, view] = [element.getBoundingClientRect(), container.getBoundingClientRect()];
  container.scrollTop += target.top - view.top - Math.max(0, (view.height - target.height) / 2);
  if (repeats > 0)
    requestAnimationFrame(() => element.isConnected && centre(element, container, repeats - 1));
}

/** Scrolls the detail: to its end, or to the comment or run that carries an id as its `data-reference`. */
export function createReferences() {
  const store = createStore<{ readonly targetId?: string }>({});
  const missing = createSignal();
  let container: HTMLElement | null = null;
  let followsEnd = false;
  return {
    store,
    onMissing: missing.subscribe,
    attach: (element: HTMLElement | null) => {
      container = element;
      if (!element?.firstElementChild) return;
      const observer = new ResizeObserver(
        () => followsEnd && element.scrollTo({ top: element.scrollHeight }),
      );
      const release = () => (followsEnd = false);
      observer.observe(element.firstElementChild);
      for (const type of TAKE_OVER_EVENTS) element.addEventListener(type, release, { passive: true });
      return () => {
        observer.disconnect();
        for (const type of TAKE_OVER_EVENTS) element.removeEventListener(type, release);
      };
    },
    /** Stays at the end as a sent comment and the run that it starts appear, until the user takes over. */
    followEnd: () => {
      followsEnd = true;
      container?.scrollTo({ top: container.scrollHeight });
    },
    scrollToReference(targetId: string | undefined): void {
      if (!targetId || !container) return;
      const element = container.querySelector(`[data-reference="${CSS.escape(targetId)}"]`);
      if (!element) return missing.emit();
      followsEnd = false;
      store.set({ targetId });
      centre(element, container, SETTLING_FRAMES);
    },
  };
}

export type References = ReturnType<typeof createReferences>;
