import { HIDDEN_MARK } from "./pageState.ts";
import { isElement, type HtmlElement, type HtmlParent } from "./tree.ts";

const EXCLUDED = new Set([
  "script",
  "style",
  "noscript",
  "template",
  "iframe",
  "nav",
  "aside",
  "footer",
  "form",
  "button",
]);

const HIDING_STYLE =
  /(?:^|;)\s*(?:display\s*:\s*none|visibility\s*:\s*hidden)\s*(?:!\s*important\s*)?(?:;|$)/i;

/** Whether the element is no part of the content around it. */
export const isExcluded = (element: HtmlElement): boolean =>
  EXCLUDED.has(element.tagName) ||
  element.attrs.some(
    ({ name, value }) =>
      name === "hidden" ||
      name === HIDDEN_MARK ||
      (name === "aria-hidden" && value === "true") ||
      (name === "style" && HIDING_STYLE.test(value)),
  );

/** Removes what is excluded below the element, which itself stays. */
export function clean(parent: HtmlParent): void {
  const open = [parent];
  for (let next = open.pop(); next; next = open.pop()) {
    next.childNodes = next.childNodes.filter((node) => !isElement(node) || !isExcluded(node));
    open.push(...next.childNodes.filter(isElement));
  }
}
