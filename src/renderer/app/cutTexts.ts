import { isLineClampOverflowing } from "@corvane/product-ui/components/text/lineClamp.ts";

const MAY_BE_CUT = '.truncate, [class*="line-clamp-"]';
const MAX_LENGTH = 1000;

/** Where a text has no room for all of it, the pointer brings up the whole, unless there is a title already. */
export function showCutTexts(): void {
  let [shown, title]: [HTMLElement | undefined, string] = [undefined, ""];
  const show = ({ target }: Event) => {
    if (!(target instanceof Element) || shown?.contains(target)) return;
    if (shown?.title === title) shown.removeAttribute("title");
    shown = undefined;
    const text = target.closest<HTMLElement>(MAY_BE_CUT);
    if (!text || text.closest("[title]") || !isLineClampOverflowing(text)) return;
    title = text.innerText.trim().slice(0, MAX_LENGTH).toWellFormed();
    text.title = title;
    shown = text;
  };
  addEventListener("pointerover", show, { capture: true, passive: true });
}
