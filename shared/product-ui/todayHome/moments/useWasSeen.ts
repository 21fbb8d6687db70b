import { useEffect, useRef, useState, type RefObject } from "react";

/** Whether an element has come into view, so that a long list loads only what is looked at. */
export function useWasSeen<Node extends Element>(): readonly [RefObject<Node | null>, boolean] {
  const ref = useRef<Node>(null);
  const [wasSeen, setSeen] = useState(false);
  useEffect(() => {
    if (wasSeen || !ref.current) return;
    const observer = new IntersectionObserver((entries) => {
      if (entries.some((entry) => entry.isIntersecting)) setSeen(true);
    });
    observer.observe(ref.current);
    return () => observer.disconnect();
  }, [wasSeen]);
  return [ref, wasSeen];
}
