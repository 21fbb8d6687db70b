import { useLayoutEffect, useRef, useState } from "react";

/** The width of `element`. In a page that the workbench shows in a panel, the window's says little. */
export function useOwnWidth() {
  const element = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(1200);
  useLayoutEffect(() => {
    if (!element.current) return;
    const observer = new ResizeObserver(([entry]) => entry && setWidth(Math.round(entry.contentRect.width)));
    observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return { element, width };
}
