import { useCallback, useEffect, useRef, useState } from "react";

/** Nobody reads a card, or notices that a button has changed, in less. */
const REST_MS = 500;
const LINE_PX = 20;

/** The slot of a file that a step uses. All of them stand behind what the step itself does. */
export const STEP_FILE = "step-file";

const canObserve = () => typeof IntersectionObserver !== "undefined";

function scrollerOf(element: Element | null): Element | undefined {
  for (let parent = element?.parentElement; parent; parent = parent.parentElement)
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  return undefined;
}

/**
 * Whether what is shown has been in view to its end, and for long enough to be answered. That begins anew with
 * each subject. `end` belongs to an element that stands there once all has loaded; `text` to what scrolls, if that
 * is not simply what surrounds it.
 */
export function useReading(subject = "") {
  const text = useRef<HTMLDivElement>(null);
  const [end, setEnd] = useState<HTMLElement | null>(null);
  // One that has gone is in no view. While its tab is hidden, it comes back.
  const mark = useCallback((element: HTMLElement | null) => {
    if (element) setEnd(element);
  }, []);
  const isInFiles = useRef(false);
  const [linesBelow, setLinesBelow] = useState(0);
  const [longest, setLongest] = useState({ subject, lines: 0 });
  const [seen, setSeen] = useState({ subject, isEndInView: false, isMeasured: false });
  const [restedOn, setRestedOn] = useState<string>();
  const isSeen = end !== null && seen.subject === subject;
  const isRead = canObserve() ? isSeen && seen.isEndInView : end !== null;
  const isMeasured = canObserve() ? isSeen && seen.isMeasured : true;
  const isRested = restedOn === subject;

  const measure = useCallback(() => {
    const scroller = text.current ?? scrollerOf(end);
    if (!scroller) return;
    const { scrollHeight, scrollTop, clientHeight } = scroller;
    const lines = Math.ceil((scrollHeight - scrollTop - clientHeight) / LINE_PX);
    setLinesBelow(lines);
    setLongest((known) =>
      known.subject === subject && known.lines >= lines ? known : { subject, lines: Math.max(lines, 0) },
    );
  }, [end, subject]);
  useEffect(() => {
    if (isRested || !end || !canObserve()) return;
    const observer = new IntersectionObserver((entries) => {
      measure();
      // The page may still be laid out: what only flashed up has not been read.
      setSeen({ subject, isEndInView: entries.at(-1)?.isIntersecting ?? false, isMeasured: true });
    });
    observer.observe(end);
    const scrolled = text.current ?? scrollerOf(end);
    scrolled?.addEventListener("scroll", measure, { passive: true });
    return () => {
      observer.disconnect();
      scrolled?.removeEventListener("scroll", measure);
    };
  }, [isRested, end, subject, measure]);
  useEffect(() => {
    if (!isRead) return;
    const rest = setTimeout(() => setRestedOn(subject), REST_MS);
    return () => clearTimeout(rest);
  }, [isRead, subject]);

  const lines = longest.subject === subject ? longest.lines : 0;
  return {
    text,
    end: mark,
    linesBelow,
    /** Of what didn't fit; 0 when all was in view at once. */
    longest: lines,
    isLong: !isRead && !isRested && lines > 0,
    isMeasured,
    isRead,
    isRested,
    readOn: () => {
      const scroller = text.current ?? scrollerOf(end);
      const page = scroller ? Math.max(LINE_PX, scroller.clientHeight - 2 * LINE_PX) : 0;
      // Who wants to read on in a long file scrolls; nobody has to click through it.
      scroller?.scrollBy({ top: isInFiles.current ? scroller.scrollHeight : page });
      const file = scroller?.querySelector(`[data-slot=${STEP_FILE}]`)?.getBoundingClientRect();
      isInFiles.current = file !== undefined && file.top < (scroller?.getBoundingClientRect().bottom ?? 0);
      if (linesBelow <= 0) end?.scrollIntoView({ block: "nearest" });
    },
  };
}

export type Reading = ReturnType<typeof useReading>;
