const UNCLAMPED = {
  display: "block",
  height: "auto",
  maxHeight: "none",
  overflow: "visible",
  webkitLineClamp: "initial",
  webkitBoxOrient: "initial",
};

/** Whether truncation or a line clamp hides some of the element's text. */
export function isLineClampOverflowing(element: HTMLElement): boolean {
  const { clientWidth, clientHeight } = element;
  if (element.scrollWidth > clientWidth + 1 || element.scrollHeight > clientHeight + 1) return true;
  const clamp = getComputedStyle(element).getPropertyValue("-webkit-line-clamp");
  if (clamp === "" || clamp === "none" || clientWidth === 0) return false;

  // A clamped box may report no overflow at all, so it is measured without the clamp.
  const saved = element.getAttribute("style");
  Object.assign(element.style, UNCLAMPED);
  const overflows = element.scrollHeight > clientHeight + 1;
  if (saved === null) element.removeAttribute("style");
  else element.setAttribute("style", saved);
  return overflows;
}
