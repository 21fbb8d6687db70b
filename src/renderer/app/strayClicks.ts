/** Without its figures: who reads on, or takes the next speed, clicks quickly. */
const nameOf = (element: Element) =>
  (element.getAttribute("aria-label") ?? element.textContent).replaceAll(/[\d.,]+/g, "");

/**
 * Many people click everything twice. When the first click has brought up another screen, the second one
 * hits what happens to stand there: it could accept an invitation that nobody has read. Or the button itself does
 * something else by then, as where "Run" becomes "Stop".
 */
export function ignoreStrayClicks(): void {
  let clicked: Element | undefined;
  let clickedName: string | undefined;
  const take = (event: MouseEvent) => {
    const target = event.target as Element;
    // The icon in a button may be another one by now.
    const pressed = target.closest("button, a") ?? target;
    const isAnother =
      pressed === clicked && pressed.localName === "button" && nameOf(pressed) !== clickedName;
    // Whoever goes on clicking means it, as when closing one tab after the other.
    if (event.detail === 2 && (clicked?.isConnected === false || isAnother)) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    clicked = pressed;
    clickedName = nameOf(pressed);
  };
  addEventListener("click", take, { capture: true });
}
