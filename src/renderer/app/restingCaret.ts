const BLINK_MS = 10_000;

/**
 * A blinking caret draws two frames a second for as long as a field has the focus, which is most of what an
 * unused window costs. As in native text fields, it stands still after a while and blinks again on any input.
 */
export function restCaretWhenIdle(): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let resting: Animation | undefined;
  function rest() {
    const field = document.activeElement;
    // Not a style: editors watch their attributes, and one on the root would restyle the whole page.
    if (field !== document.body) resting = field?.animate({ caretAnimation: "manual" }, { fill: "forwards" });
  }
  function blink() {
    resting?.cancel();
    resting = undefined;
    clearTimeout(timer);
    timer = setTimeout(rest, BLINK_MS);
  }
  for (const type of ["focusin", "keydown", "input", "pointerdown"])
    addEventListener(type, blink, { capture: true });
}
