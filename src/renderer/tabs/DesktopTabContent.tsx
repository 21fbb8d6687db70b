/*
 * Renders a page, hidden and inert while its tab is inactive, and remembers how far each marked
 * region in it was scrolled. A capturing listener writes the offsets into a map held by a ref; the
 * second layout effect reads them back when it runs, and a route change empties the map.
 */
import { useLayoutEffect, useRef, type ReactNode } from "react";

const MAX_RESTORE_RETRIES = 30;

const scrollKey = ({ dataset }: HTMLElement) =>
  dataset["tabScrollRoot"] === "" ? "main" : dataset["tabScrollRoot"];

interface DesktopTabContentProps {
  readonly active: boolean;
  readonly route: string;
  readonly children: ReactNode;
}

/** Holds a tab's page, and brings back the offsets of the scroll regions marked `data-tab-scroll-root`. */
export function DesktopTabContent({ active, route, children }: DesktopTabContentProps) {
  const host = useRef<HTMLDivElement>(null);
  const memory = useRef({ route, offsets: new Map<string, number>() });

  // Must stay ahead of the effect below: React runs a component's layout effects in order, so the
  // offsets of a former route are gone before anything is restored.
  useLayoutEffect(() => {
    if (memory.current.route === route) return;
    const { offsets } = memory.current;
    // Only if it has scrolled: setting the offset lays out the whole page.
    const scrolled = host.current && offsets.get(scrollKey(host.current) ?? "");
    memory.current.route = route;
    offsets.clear();
    if (host.current && scrolled) host.current.scrollTop = 0;
  }, [route]);

  useLayoutEffect(() => {
    const { offsets } = memory.current;
    const element = host.current as HTMLElement;
    const listening = new AbortController();
    // Elements without the marker yield no key and are ignored.
    function remember({ target }: Event) {
      const key = target instanceof HTMLElement ? scrollKey(target) : undefined;
      if (key !== undefined) offsets.set(key, (target as HTMLElement).scrollTop);
    }
    // Content that allows 400 pixels of scrolling clamps an offset of 900 to 400. The target
    // travels as an argument, so later frames still aim for 900 even if the scroll event has
    // stored 400.
    function restore(region: HTMLElement, offset: number, retries: number) {
      if (listening.signal.aborted) return;
      region.scrollTop = offset;
      // The content may still be growing.
      if (region.scrollTop !== offset && retries > 0)
        requestAnimationFrame(() => restore(region, offset, retries - 1));
    }
    // Scroll events of inner elements do not bubble, so capturing is what lets one listener on the
    // host hear them.
    element.addEventListener("scroll", remember, { capture: true, passive: true, signal: listening.signal });
    for (const region of [element, ...element.querySelectorAll<HTMLElement>("[data-tab-scroll-root]")]) {
      const offset = offsets.get(scrollKey(region) ?? "");
      if (offset !== undefined) restore(region, offset, MAX_RESTORE_RETRIES);
    }
    return () => listening.abort();
  }, []);

  return (
    <div
      ref={host}
      hidden={!active}
      inert={!active}
      data-tab-active={active || undefined}
      data-tab-scroll-root="canvas"
      className="desktop-tab-content absolute inset-0 overflow-auto"
    >
      {children}
    </div>
  );
}
