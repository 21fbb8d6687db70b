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

/** Gives the page itself the focus, without the navigation around it. */
export function focusPage(): void {
  const canvas = document.querySelector<HTMLElement>('[data-slot="product-canvas"]');
  if (canvas) focusQuietly(canvas);
}
