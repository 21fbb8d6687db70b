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
