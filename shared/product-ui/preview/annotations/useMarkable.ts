/*
 * Turns presses in a document into marks and paints the marks there are. `start` picks a gesture
 * by what lies under the pointer, `follow` previews its mark, and `finish` hands the final one to
 * `add`. A press on plain text has no gesture: the browser selects as usual, and the selection is
 * read on release. An added mark comes back through `MarkingContext` and is then painted by an
 * effect of its own.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import { use, useEffect } from "react";
import { boundsWithin, MarkingContext, quoteOf, rangeAround, type Mark } from "./marks.ts";
import { paintMarks } from "./paintMarks.ts";

const MIN_DRAG_PIXELS = 6;
const AREAS = "[data-page], [data-image]";

/** The mark that a press would make if it were released now. */
type Gesture = (event: PointerEvent) => Mark | undefined;

const closest = (target: EventTarget | null, selector: string) =>
  (target as Element | null)?.closest<HTMLElement>(selector);
/**
 * A missing page number gives NaN, which becomes undefined like 0 does.
 */
const pageOf = (area: HTMLElement | null | undefined) => Number(area?.dataset["page"]) || undefined;
/** A place on a page that is not laid out as in the file would mislead the agent. */
const hasLayout = ({ dataset }: HTMLElement) => dataset["reflowed"] === undefined;
const referenceOf = ({ dataset }: HTMLElement) => dataset["cvnRange"] ?? dataset["cvnCell"] ?? "";

function cellGesture(first: HTMLElement): Gesture {
  const sheetName = first.closest("section")?.getAttribute("aria-label") ?? "";
  let last = first;
  return ({ target }) => {
    // Between or outside cells, the last cell that was reached still counts.
    last = closest(target, "[data-cvn-cell]") ?? last;
    // Only a single cell is quoted. From B2 to C4 the mark is the address B2:C4 without text.
    const text = last === first ? quoteOf(first.textContent) : "";
    return {
      target: {
        sheetName,
        rangeAddress: rangeAround(referenceOf(first), referenceOf(last)).address,
        ...(text && { text }),
      },
    };
  };
}

/** A drag marks a region, and a click the whole page. */
const areaGesture =
  (area: HTMLElement, start: PointerEvent): Gesture =>
  ({ clientX, clientY }) => {
    // Sorted, so that a drag up or to the left works too: from 200 to 120 gives left 120 and right
    // 200.
    const [left, right] = [Math.min(start.clientX, clientX), Math.max(start.clientX, clientX)];
    const [top, bottom] = [Math.min(start.clientY, clientY), Math.max(start.clientY, clientY)];
    // Both sides must reach the minimum: a drag of 40 by 3 pixels counts as a click.
    const isDrag = hasLayout(area) && right - left >= MIN_DRAG_PIXELS && bottom - top >= MIN_DRAG_PIXELS;
    const page = pageOf(area);
    // A click on an image without a page number marks nothing.
    return isDrag || page
      ? {
          target: present({
            page,
            bounds: isDrag ? boundsWithin(area, { left, top, right, bottom }) : undefined,
          }),
        }
      : undefined;
  };

function takeSelection(root: HTMLElement): Mark | undefined {
  const selection = root.ownerDocument.getSelection();
  const text = quoteOf(selection?.toString().trim() ?? "");
  if (!selection || !text || !root.contains(selection.anchorNode)) return undefined;
  // The range is still needed after the selection has been cleared.
  const range = selection.getRangeAt(0).cloneRange();
  const area = closest(range.startContainer.parentElement, AREAS);
  selection.removeAllRanges();
  // Without a page laid out as in the file, the range itself has to show where the passage stands.
  // Otherwise bounds do, and those can be kept in a draft.
  if (!area || !hasLayout(area))
    return { target: present({ elementType: "text", text, page: pageOf(area) }), range };
  return {
    target: {
      elementType: "text",
      text,
      page: pageOf(area),
      bounds: boundsWithin(area, range.getBoundingClientRect()),
    },
  };
}

function watchMarks(root: HTMLElement, add: (mark: Mark) => void): () => void {
  const listening = new AbortController();
  const options = { signal: listening.signal };
  let press: { gesture?: Gesture | undefined; erase?: () => void } | undefined;
  const start = (event: PointerEvent) => {
    if (event.button !== 0) return;
    const [cell, area] = [closest(event.target, "[data-cvn-cell]"), closest(event.target, AREAS)];
    const isOnText = closest(event.target, "span, p") !== null;
    // A cell comes first, even if the press is on text inside it.
    press = { gesture: cell ? cellGesture(cell) : area && !isOnText ? areaGesture(area, event) : undefined };
  };
  const follow = (event: PointerEvent) => {
    const mark = press?.gesture?.(event);
    // The last preview has to go before the next is painted, or each move would leave one behind.
    press?.erase?.();
    if (press && mark) press.erase = paintMarks(root, [mark]);
  };
  const finish = (event: PointerEvent) => {
    press?.erase?.();
    const mark = press && (press.gesture ? press.gesture(event) : takeSelection(root));
    press = undefined;
    if (mark) add(mark);
  };
  // `pointerdown` is sent before `mousedown`, so `press` is already set when the next listener
  // looks at it.
  root.addEventListener("pointerdown", start, options);
  // A drag that marks must not select text or pull a picture along.
  root.addEventListener("mousedown", (event) => press?.gesture && event.preventDefault(), options);
  // These two listen on the document, so that a drag that leaves `root` is still followed and
  // ended.
  root.ownerDocument.addEventListener("pointermove", follow, options);
  root.ownerDocument.addEventListener("pointerup", finish, options);
  return () => {
    press?.erase?.();
    listening.abort();
  };
}

/** While the user marks: selected text, dragged cells and regions of `data-page` or `data-image` below `root`. */
export function useMarkable(root: HTMLElement | null | undefined): void {
  const { add, marks } = use(MarkingContext) ?? {};
  // Apart from the painting, so that a new mark doesn't set up the listeners again.
  useEffect(() => (root && add ? watchMarks(root, add) : undefined), [root, add]);
  useEffect(() => (root && marks ? paintMarks(root, marks) : undefined), [root, marks]);
}
