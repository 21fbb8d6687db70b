/** Gives an element that is no control the focus: keys change nothing there, and Tab goes on from it. */
export function focusQuietly(element: HTMLElement): void {
  if (!element.hasAttribute("tabindex")) {
    // Only for the moment, or each click beside a control would focus the whole region.
    element.tabIndex = -1;
    element.style.outline = "none";
    const restore = () => {
      element.removeAttribute("tabindex");
      element.style.outline = "";
    };
    element.addEventListener("blur", restore, { once: true });
  }
  element.focus({ preventScroll: true });
}

const findCanvas = () => document.querySelector<HTMLElement>('[data-slot="product-canvas"]');

/** Gives the page itself the focus, without the navigation around it. */
export function focusPage(): void {
  const canvas = findCanvas();
  if (canvas) focusQuietly(canvas);
}

/** Popovers and dialogs give the focus back a moment after they have gone. */
const SETTLE_MS = 50;
const LOOK_MS = 200;
/** By then, most pages have loaded. */
const LOADED_MS = 10_000;
/** Pages with keys of their own, and in others what people come for, such as a flow's question. */
const PLACES = "[data-slot=page][tabindex], [data-arrival]";
const LAYER = "[role=dialog], [role=alertdialog], [role=menu]";

const wait = (milliseconds: number) => new Promise((resolve) => void setTimeout(resolve, milliseconds));

/**
 * Gives the page that somebody opens from elsewhere the focus, once `opening` is over. Whoever has gone on meanwhile
 * keeps it, as does a control of the page itself.
 */
export async function focusOpenedPage(opening: unknown): Promise<void> {
  const waiting = new AbortController();
  let hasGoneOn = false;
  for (const type of ["keydown", "pointerdown"])
    addEventListener(type, () => (hasGoneOn = true), { capture: true, signal: waiting.signal });
  await Promise.resolve(opening).catch(() => undefined);
  await wait(SETTLE_MS);
  const canvas = findCanvas();
  const focused = document.activeElement;
  if (canvas && !hasGoneOn && !canvas.contains(focused) && !focused?.closest(LAYER)) {
    focusQuietly(canvas);
    // From there, it goes on to what somebody comes for.
    const until = performance.now() + LOADED_MS;
    while (!hasGoneOn && document.activeElement === canvas && performance.now() < until) {
      [...canvas.querySelectorAll<HTMLElement>(PLACES)]
        .find((page) => page.checkVisibility({ visibilityProperty: true }))
        ?.focus({ preventScroll: true });
      await wait(LOOK_MS);
    }
  }
  waiting.abort();
}
