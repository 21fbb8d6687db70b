import { useEffect, useState } from "react";

/** The corner in which toasts appear. */
const TOAST_AREA = { width: 400, height: 160 };

const tracked = new Set<Element>();

/** Tells the toaster how far to move left so that it covers none of the tracked elements. */
function recomputeLayout(): void {
  const insets = [...tracked]
    .map((element) => element.getBoundingClientRect())
    .filter(
      ({ width, top, right }) =>
        width > 0 && top < TOAST_AREA.height && right > innerWidth - TOAST_AREA.width,
    )
    .map(({ left }) => innerWidth - Math.max(left, TOAST_AREA.width));
  document.documentElement.style.setProperty("--shell-toast-inset", `${Math.max(0, ...insets)}px`);
}

/** Returns the `ref` for an element that toasts must not cover. */
export function useTrackedShellElement(): (element: Element | null) => void {
  const [element, setElement] = useState<Element | null>(null);
  useEffect(() => {
    if (!element) return undefined;
    const listening = new AbortController();
    const observer = new ResizeObserver(recomputeLayout);
    tracked.add(element);
    observer.observe(element);
    // A function of its own: equal listeners of two elements would count as one.
    const recompute = () => recomputeLayout();
    addEventListener("resize", recompute, { signal: listening.signal });
    addEventListener("scroll", recompute, { capture: true, passive: true, signal: listening.signal });
    return () => {
      tracked.delete(element);
      observer.disconnect();
      listening.abort();
      recomputeLayout();
    };
  }, [element]);
  useEffect(() => {
    if (element) recomputeLayout();
  });
  return setElement;
}
