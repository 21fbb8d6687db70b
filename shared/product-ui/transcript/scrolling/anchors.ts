const SEQUENCE = "data-workbench-message-sequence";
const ROWS = `[${SEQUENCE}]`;
const BLOCKS = ".cvn-markdown > *";

/** A piece of content and where on screen it was, so that it can be found and put back after a change. */
export interface ScrollAnchor {
  readonly element: Element;
  readonly top: number;
  readonly messageSequence: string | undefined;
  readonly blockIndex: number;
}

export function captureScrollAnchor(element: Element): ScrollAnchor {
  const scope = element.closest(ROWS);
  return {
    element,
    top: element.getBoundingClientRect().top,
    messageSequence: scope?.getAttribute(SEQUENCE) ?? undefined,
    blockIndex: scope ? [...scope.querySelectorAll(BLOCKS)].indexOf(element) : -1,
  };
}

/** Scrolls so that the anchor is where it was. A replaced element is found again by its message. */
export function restoreScrollAnchor(container: HTMLElement, anchor: ScrollAnchor): ScrollAnchor | undefined {
  let { element } = anchor;
  if (!container.contains(element)) {
    const scope = container.querySelector(`[${SEQUENCE}="${anchor.messageSequence}"]`);
    if (!scope) return undefined;
    element = scope.querySelectorAll(BLOCKS)[anchor.blockIndex] ?? scope;
  }
  const shift = element.getBoundingClientRect().top - anchor.top;
  if (Math.abs(shift) >= 1) container.scrollTop += shift;
  return { ...anchor, element };
}

/** By binary search, since elements stand in document order. */
function firstReaching(elements: NodeListOf<Element>, top: number): Element | undefined {
  let [low, high] = [0, elements.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((elements[middle]?.getBoundingClientRect().bottom ?? 0) > top) high = middle;
    else low = middle + 1;
  }
  return elements[low];
}

export function lastVisibleSequence(container: HTMLElement): number | undefined {
  const rows = container.querySelectorAll(ROWS);
  const row = firstReaching(rows, container.getBoundingClientRect().bottom - 1) ?? rows[rows.length - 1];
  return row && Number(row.getAttribute(SEQUENCE));
}

export function firstVisibleBlock(container: HTMLElement): Element | undefined {
  const { top } = container.getBoundingClientRect();
  const rows = container.querySelectorAll(ROWS);
  const visible = firstReaching(rows, top);
  // The window's first row may be folded or regrouped when the entries before it arrive.
  const row =
    visible === rows[0]
      ? (container.querySelector(`${ROWS}:has(> [data-slot$="-message"]:not([data-phase="commentary"]))`) ??
        visible)
      : visible;
  return row && (firstReaching(row.querySelectorAll(BLOCKS), top) ?? row);
}

/** The row that holds the sequence: the last one that starts at or before it. */
export function rowForSequence(container: HTMLElement, sequence: number): Element | undefined {
  const rows = [...container.querySelectorAll(ROWS)];
  return (
    rows.find((row) => row.getAttribute(SEQUENCE) === String(sequence)) ??
    rows.findLast((row) => Number(row.getAttribute(SEQUENCE)) <= sequence) ??
    rows[0]
  );
}
