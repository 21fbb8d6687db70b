import { useEffect, useState } from "react";
import { setToastInset } from "../../components/feedback/toastInset.ts";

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
  setToastInset(Math.max(0, ...insets));
}

let isScheduled = false;

/** Once a frame: measuring in an effect would lay the page out for each element that comes or goes. */
function scheduleLayout(): void {
  if (isScheduled) return;
  isScheduled = true;
  requestAnimationFrame(() => {
    isScheduled = false;
    recomputeLayout();
  });
}

/** Returns the `ref` for an element that toasts must not cover. */
export function useTrackedShellElement(): (element: Element | null) => void {
  const [element, setElement] = useState<Element | null>(null);
  useEffect(() => {
    if (!element) return undefined;
    const listening = new AbortController();
    const observer = new ResizeObserver(scheduleLayout);
    tracked.add(element);
    observer.observe(element);
    // A function of its own: equal listeners of two elements would count as one.
    const recompute = () => scheduleLayout();
    addEventListener("resize", recompute, { signal: listening.signal });
    addEventListener("scroll", recompute, { capture: true, passive: true, signal: listening.signal });
    return () => {
      tracked.delete(element);
      observer.disconnect();
      listening.abort();
      scheduleLayout();
    };
  }, [element]);
  useEffect(() => {
    if (element) scheduleLayout();
  });
  return setElement;
}
