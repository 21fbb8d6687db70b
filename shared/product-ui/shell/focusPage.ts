/** Gives the page itself the focus, without the navigation around it. */
export function focusPage(): void {
  const canvas = document.querySelector<HTMLElement>('[data-slot="product-canvas"]');
  if (!canvas) return;
  // Only for the moment, or each click beside a control would focus the whole page.
  canvas.tabIndex = -1;
  canvas.addEventListener("blur", () => canvas.removeAttribute("tabindex"), { once: true });
  canvas.focus({ preventScroll: true });
}
