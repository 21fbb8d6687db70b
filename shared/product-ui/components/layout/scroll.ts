function isScroller(element: Element): boolean {
  const scrolls = ["auto", "scroll", "overlay"].includes(getComputedStyle(element).overflowY);
  return scrolls && element.scrollHeight > element.clientHeight;
}

export function scrollNearestScrollerToTop(element: Element): void {
  let ancestor = element.parentElement;
  while (ancestor && !isScroller(ancestor)) ancestor = ancestor.parentElement;
  const scroller = ancestor ?? document.scrollingElement;
  scroller?.scrollTo({ top: 0, left: scroller.scrollLeft, behavior: "instant" });
}
