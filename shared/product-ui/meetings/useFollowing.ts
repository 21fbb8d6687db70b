import { useEffect, useRef, useState, type RefObject } from "react";

const SCROLL_KEYS = new Set(["PageUp", "PageDown", "Home", "End", "ArrowUp", "ArrowDown"]);
/** This near the end counts as the end. */
const TOLERANCE = 40;

/** Keeps an element of a scrolling text in view until the user scrolls, and again once they want it back. */
export function useFollowing(
  target: RefObject<HTMLElement | null>,
  /** Changes when there is something else to show. */
  position: string | number | undefined,
  isAtEnd: boolean,
) {
  const scroller = useRef<HTMLDivElement>(null);
  const [isFollowing, setFollowing] = useState(true);

  useEffect(() => {
    if (!isFollowing || position === undefined) return;
    if (isAtEnd) scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
    else target.current?.scrollIntoView({ block: "center" });
  }, [isFollowing, isAtEnd, position, target]);

  const leave = () => setFollowing(false);
  return {
    isFollowing,
    resume: () => setFollowing(true),
    scroller,
    /** For the scrolling element. */
    handlers: {
      onWheel: leave,
      onTouchMove: leave,
      onKeyDown({ key }: { readonly key: string }) {
        if (SCROLL_KEYS.has(key)) leave();
      },
      // Only the scroll bar is the element itself.
      onPointerDown({ target: pressed, currentTarget }: React.PointerEvent) {
        if (pressed === currentTarget) leave();
      },
      onScroll({ currentTarget }: React.UIEvent) {
        const { scrollTop, scrollHeight, clientHeight } = currentTarget;
        if (isAtEnd && !isFollowing && scrollHeight - scrollTop - clientHeight < TOLERANCE)
          setFollowing(true);
      },
    },
  };
}
