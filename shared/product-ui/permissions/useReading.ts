import { useCallback, useEffect, useRef, useState } from "react";

/** Nobody reads a card, or notices that a button has changed, in less. */
const REST_MS = 500;
const LINE_PX = 20;

/** Whether what a scrolling region shows has been in view to its end, and for long enough to be answered. */
export function useReading() {
  const text = useRef<HTMLDivElement>(null);
  const end = useRef<HTMLDivElement>(null);
  const [linesBelow, setLinesBelow] = useState(0);
  const [isRead, setRead] = useState(() => typeof IntersectionObserver === "undefined");
  const [isRested, setRested] = useState(false);
  const [isMeasured, setMeasured] = useState(isRead);

  const measure = useCallback(() => {
    if (!text.current) return;
    const { scrollHeight, scrollTop, clientHeight } = text.current;
    setLinesBelow(Math.ceil((scrollHeight - scrollTop - clientHeight) / LINE_PX));
  }, []);
  useEffect(() => {
    if (isRested || !end.current || typeof IntersectionObserver === "undefined") return;
    const observer = new IntersectionObserver((entries) => {
      measure();
      setMeasured(true);
      // The page may still be laid out: what only flashed up has not been read.
      setRead(entries.at(-1)?.isIntersecting ?? false);
    });
    observer.observe(end.current);
    const scrolled = text.current;
    scrolled?.addEventListener("scroll", measure, { passive: true });
    return () => {
      observer.disconnect();
      scrolled?.removeEventListener("scroll", measure);
    };
  }, [isRested, measure]);
  useEffect(() => {
    if (!isRead) return;
    const rest = setTimeout(() => setRested(true), REST_MS);
    return () => clearTimeout(rest);
  }, [isRead]);

  const readOn = () => {
    text.current?.scrollBy({ top: Math.max(LINE_PX, text.current.clientHeight - 2 * LINE_PX) });
    if (linesBelow <= 0) end.current?.scrollIntoView({ block: "nearest" });
  };
  return { text, end, linesBelow, isMeasured, isRead, isRested, readOn };
}
