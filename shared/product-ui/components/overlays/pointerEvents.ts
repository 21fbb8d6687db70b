const POINTER_EVENTS = ["click", "dblclick", "pointerdown", "pointerup", "mousedown", "mouseup"];
const OPEN_DIALOGS =
  '[data-state="open"]:is([data-slot="dialog-content"], [data-slot="alert-dialog-content"])';

const trackedDocuments = new WeakSet<Document>();
const pressedPointers = new Set<number>();
let lastEvent: Event | undefined;

export const isPointerPressed = (): boolean => pressedPointers.size > 0;

/** A pointer is pressed, or one of its events is being dispatched right now. */
export const isPointerInteractionActive = (): boolean =>
  isPointerPressed() || (lastEvent !== undefined && lastEvent.eventPhase !== Event.NONE);

export function installPointerTracking(): void {
  if (typeof document === "undefined" || trackedDocuments.has(document)) return;
  trackedDocuments.add(document);
  const remember = (event: Event) => void (lastEvent = event);
  const release = (event: PointerEvent) => void pressedPointers.delete(event.pointerId);
  document.addEventListener("pointerdown", (event) => pressedPointers.add(event.pointerId), true);
  for (const name of POINTER_EVENTS) document.addEventListener(name, remember, true);
  for (const name of ["pointerup", "pointercancel"] as const) document.addEventListener(name, release, true);
}

/** Makes dialogs clickable although a layer above them has disabled the pointer. Returns the undo. */
export function releaseDialogPointerEvents(): () => void {
  if (typeof document === "undefined") return () => undefined;
  const dialogs = [...document.querySelectorAll<HTMLElement>('[data-slot="dialog-content"]')];
  const saved = dialogs.map((dialog) => [dialog, dialog.style.pointerEvents] as const);
  for (const dialog of dialogs) dialog.style.pointerEvents = "auto";
  return () => {
    const topmost = [...document.querySelectorAll(OPEN_DIALOGS)].at(-1);
    for (const [dialog, value] of saved) {
      // The layer that disabled it has closed meanwhile: "none" would leave the top dialog dead.
      const staysEnabled = value === "none" && dialog === topmost && !isPointerInteractionActive();
      dialog.style.pointerEvents = staysEnabled ? "auto" : value;
    }
  };
}

/**
 * Dialogs that appear together, with their tab, hide each other from screen readers. Whoever opened one above another
 * is in the last.
 */
export function uncoverTopDialog(): void {
  const shown = [...document.querySelectorAll<HTMLElement>(OPEN_DIALOGS)].filter(
    ({ style }) => style.display !== "none",
  );
  shown.at(-1)?.removeAttribute("aria-hidden");
}
