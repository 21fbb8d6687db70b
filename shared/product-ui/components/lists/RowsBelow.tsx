import { useEffect, useEffectEvent, useRef, useState, type RefObject } from "react";
import { LIST_USES } from "./WhenNear.tsx";

/** By then all rows are there, also for who reads the page without touching it, as with a screen reader. */
const AT_REST_MS = 1000;

/**
 * How many rows a list draws. A page that opens begins with those in view, and `RowsBelow` asks for the others:
 * each row costs time that the user would wait for without seeing it. `besidePx` is what the window shows at
 * least besides the rows.
 */
export function useFirstRows(
  rowHeight: number,
  besidePx: number,
  beginsWithAll = false,
): readonly [count: number, drawAll: () => void] {
  // Without an observer, nothing tells what comes into view.
  const [drawsAll, setDrawsAll] = useState(beginsWithAll || typeof IntersectionObserver === "undefined");
  const inView = Math.ceil((innerHeight - besidePx) / rowHeight);
  // In large type, what stands beside the rows can be higher than the window.
  return [drawsAll ? Infinity : Math.max(1, inView), () => setDrawsAll(true)];
}

interface RowsBelowProps {
  readonly as: "tr" | "li";
  /** Of the region that scrolls. */
  readonly region: RefObject<Element | null>;
  readonly height: number;
  readonly onWanted: () => void;
}

/** Keeps the place of the rows that are not drawn yet, until somebody turns to the list or the page has come to rest. */
export function RowsBelow({ as: Place, region, height, onWanted }: RowsBelowProps) {
  const place = useRef<HTMLElement>(null);
  const want = useEffectEvent(onWanted);
  useEffect(() => {
    const listening = new AbortController();
    const draw = () => want();
    const timer = setTimeout(draw, AT_REST_MS);
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && want(),
    );
    if (place.current) observer.observe(place.current);
    for (const use of LIST_USES)
      region.current?.addEventListener(use, draw, { passive: true, signal: listening.signal });
    return () => {
      clearTimeout(timer);
      observer.disconnect();
      listening.abort();
    };
  }, [region]);
  return <Place ref={place as never} aria-hidden="true" style={{ height }} />;
}
