import { useLayoutEffect, useRef, useState, type ReactNode } from "react";
import { nearestScroller } from "../layout/scroll.ts";

/** Far enough that fast scrolling and the keyboard meet what is already there. */
const MARGIN_PX = 600;

interface WhenNearProps {
  /** What the part takes until then, so that the list keeps its length. */
  readonly height: number;
  readonly children: () => ReactNode;
}

/** A part of a long list, which is drawn once it has come close to the view. */
export function WhenNear({ height, children }: WhenNearProps) {
  const place = useRef<HTMLDivElement>(null);
  const [wasNear, setNear] = useState(false);
  useLayoutEffect(() => {
    if (!place.current) return;
    // Before the next picture, so that nothing appears late.
    if (place.current.getBoundingClientRect().top < innerHeight + MARGIN_PX) {
      setNear(true);
      return;
    }
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some((entry) => entry.isIntersecting)) setNear(true);
      },
      // The margin only counts at the edges of the region that scrolls.
      { root: nearestScroller(place.current), rootMargin: `${MARGIN_PX}px` },
    );
    observer.observe(place.current);
    return () => observer.disconnect();
  }, [wasNear]);
  return wasNear ? children() : <div ref={place} style={{ height }} />;
}
