import { useCallback, useEffect, useRef, useState } from "react";

/** Nobody reads a card, or notices that a button has changed, in less. */
const REST_MS = 500;
const LINE_PX = 20;

/** The slot of a file that a step uses. All of them stand behind what the step itself does. */
export const STEP_FILE = "step-file";

/** As often as that, nothing may lie over it before it counts as read. */
const CHECKS = 2;

const canObserve = () => typeof IntersectionObserver !== "undefined";

function scrollerOf(element: Element | null): Element | undefined {
  for (let parent = element?.parentElement; parent; parent = parent.parentElement)
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  return undefined;
}

/** The part of it that nothing around it cuts off. */
function visiblePart(element: Element) {
  let { left, top, right, bottom } = element.getBoundingClientRect();
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (!/auto|scroll|hidden|clip/.test(getComputedStyle(parent).overflowY)) continue;
    const around = parent.getBoundingClientRect();
    [left, top] = [Math.max(left, around.left), Math.max(top, around.top)];
    [right, bottom] = [Math.min(right, around.right), Math.min(bottom, around.bottom)];
  }
  return { left, top, width: right - left, height: bottom - top };
}

/** Whether a list or a dialog lies over lines of it. A small thing at its edge hides none from top to bottom. */
function isCovered(element: Element | undefined): boolean {
  if (!element) return false;
  const { left, top, width, height } = visiblePart(element);
  if (width <= 0 || height <= 0) return false;
  return [0.05, 0.5, 0.95].some((x) =>
    [0.1, 0.5, 0.9].every((y) => {
      const above = document.elementFromPoint(left + x * width, top + y * height);
      return above !== null && !element.contains(above) && !above.contains(element);
    }),
  );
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
    let clear = 0;
    const rest = setInterval(() => {
      const shown = text.current ?? scrollerOf(end) ?? end?.parentElement ?? undefined;
      clear = canObserve() && isCovered(shown) ? 0 : clear + 1;
      if (clear < CHECKS) return;
      clearInterval(rest);
      setRestedOn(subject);
    }, REST_MS / CHECKS);
    return () => clearInterval(rest);
  }, [isRead, subject, end]);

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
