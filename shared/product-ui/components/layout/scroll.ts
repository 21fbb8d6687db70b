/**
 * Finds what scrolls around an element and puts it back to the top. One path climbs to the nearest
 * ancestor that may scroll and has overflow, with the document's own scroller as the fallback. The
 * other widens its region from a control, ancestor by ancestor, resets the lists that follow the
 * control in the first region with any, and goes no further than a page or dialog.
 */
function isScroller(element: Element): boolean {
  const scrolls = ["auto", "scroll", "overlay"].includes(getComputedStyle(element).overflowY);
  return scrolls && element.scrollHeight > element.clientHeight;
}

export function nearestScroller(element: Element): Element | null {
  let ancestor = element.parentElement;
  while (ancestor && !isScroller(ancestor)) ancestor = ancestor.parentElement;
  return ancestor;
}

export function scrollNearestScrollerToTop(element: Element): void {
  const scroller = nearestScroller(element) ?? document.scrollingElement;
  scroller?.scrollTo({ top: 0, left: scroller.scrollLeft, behavior: "instant" });
}

const LISTS = "[data-slot=data-table-scroller], [data-slot=virtual-list], [data-tab-scroll-root]";

/** For a search or a tab: what it brings into the list below begins at the top, wherever that was left. */
export function scrollListToTop(control: HTMLElement | null): void {
  if (!control) return;
  for (let region = control.parentElement; region; region = region.parentElement) {
    const lists = [...region.querySelectorAll(LISTS)].filter(
      (list) => control.compareDocumentPosition(list) & Node.DOCUMENT_POSITION_FOLLOWING,
    );
    for (const list of lists) list.scrollTop = 0;
    if (lists.length > 0 || region.matches("[data-slot=page], [role=dialog]")) return;
  }
}
