/**
 * Many people click everything twice. When the first click has brought up another screen, the second one
 * hits what happens to stand there: it could accept an invitation that nobody has read.
 */
export function ignoreStrayClicks(): void {
  let clicked: Element | undefined;
  const take = (event: MouseEvent) => {
    if (event.detail > 1 && clicked?.isConnected === false) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    const target = event.target as Element;
    // The icon in a button may be another one by now.
    clicked = target.closest("button, a") ?? target;
  };
  addEventListener("click", take, { capture: true });
}
