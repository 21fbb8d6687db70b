import { useLayoutEffect, useRef, useState } from "react";

/** The width of `element`. In a page that the workbench shows in a panel, the window's says little. */
export function useOwnWidth() {
  const element = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(1200);
  useLayoutEffect(() => {
    if (!element.current) return;
    const observer = new ResizeObserver(([entry]) => {
      const shown = Math.round(entry?.contentRect.width ?? 0);
      // A hidden page has no width.
      if (shown > 0) setWidth(shown);
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return { element, width };
}
