/**
 * Computes where a variable picker goes on the screen. caretRect finds the anchor in a field,
 * variablePickerContainerBounds gives the inset area of the surrounding panel or dialog, or else
 * of the window, and placeVariablePicker fits a box of limited size beside an anchor in a
 * viewport. They work in pixels, share only the margins below and change nothing in the page.
 */
interface Edges {
  readonly left: number;
  readonly top: number;
  readonly bottom: number;
}

const EDGE = 12;
const GAP = 6;
const VERTICAL_EDGE = 8;
const MAX_WIDTH = 640;
const MAX_HEIGHT = 360;

/** Below the anchor, unless there is more room above and too little below. */
export function placeVariablePicker(
  anchor: Edges,
  viewport: { readonly width: number; readonly height: number },
) {
  // A viewport narrower than both margins gives a width of 0, not a negative one.
  const width = Math.min(MAX_WIDTH, Math.max(0, viewport.width - 2 * EDGE));
  const left = Math.max(EDGE, Math.min(anchor.left, viewport.width - width - EDGE));
  const floor = Math.max(VERTICAL_EDGE, viewport.height - VERTICAL_EDGE);
  const below = Math.max(0, floor - anchor.bottom - GAP);
  const above = Math.max(0, anchor.top - VERTICAL_EDGE - GAP);
  // With a height of 800 and an anchor from 480 to 500, there are 286 pixels below and 466 above.
  // 286 is less than both 360 and 466, so the picker goes above, 360 high, with its top at 480 -
  // 360 - 6 = 114.
  const isBelow = below >= MAX_HEIGHT || below >= above;
  const maxHeight = Math.min(MAX_HEIGHT, isBelow ? below : above);
  const top = isBelow ? anchor.bottom + GAP : Math.max(VERTICAL_EDGE, anchor.top - maxHeight - GAP);
  return { left, top, width, maxHeight };
}

const CONTAINERS = '[data-slot="orchestration-node-inspector"], [data-slot="dialog-content"]';

/** Where a field's picker may stand: within its panel or dialog. */
export function variablePickerContainerBounds(element: Element) {
  const rect = element.closest(CONTAINERS)?.getBoundingClientRect();
  if (rect)
    return {
      left: rect.left + EDGE,
      top: rect.top + EDGE,
      right: rect.right - EDGE,
      bottom: rect.bottom - EDGE,
      width: Math.max(0, rect.width - 2 * EDGE),
    };
  return {
    left: EDGE,
    top: VERTICAL_EDGE,
    right: innerWidth - EDGE,
    bottom: innerHeight - VERTICAL_EDGE,
    width: Math.max(0, innerWidth - 2 * EDGE),
  };
}

const DEFAULT_LINE_HEIGHT = 20;

export function caretRect(element: HTMLElement) {
  const selection = element.ownerDocument.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  if (range && element.contains(range.startContainer)) {
    const start = range.cloneRange();
    // Measures only the start, so a selection over several lines still gives one place.
    start.collapse(true);
    const rect = [...start.getClientRects()].at(-1) ?? start.getBoundingClientRect();
    // A rect without any size means the browser had nothing to measure, and the field's own box
    // serves instead.
    if (rect.height !== 0 || rect.width !== 0) {
      const { left, right, top, bottom, width } = rect;
      return { left, right, top, bottom, width };
    }
  }
  // An empty field has no characters to measure.
  const box = element.getBoundingClientRect();
  const { paddingLeft, paddingTop, lineHeight } = getComputedStyle(element);
  const left = box.left + (Number.parseFloat(paddingLeft) || 0);
  const top = box.top + (Number.parseFloat(paddingTop) || 0);
  // A line height of "normal" doesn't parse as a number, which leaves the default of 20.
  const height = Number.parseFloat(lineHeight) || DEFAULT_LINE_HEIGHT;
  return { left, right: left, top, bottom: top + height, width: 0 };
}
