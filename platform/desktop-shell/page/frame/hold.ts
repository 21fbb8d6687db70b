import { notifyHost } from "./events.ts";

let overlay: HTMLDialogElement | undefined;
let held = false;

/** Covers the page with an overlay while a modal dialog is open in another window. */
export function hold(on: boolean): void {
  held = on;
  // A document that has just started loading has no root element yet.
  if (document.documentElement) updateOverlay();
  else addEventListener("DOMContentLoaded", updateOverlay, { once: true });
}

function updateOverlay(): void {
  if (held === (overlay !== undefined)) return;
  overlay?.close();
  overlay?.remove();
  overlay = held ? showOverlay() : undefined;
}

/** The browser makes everything under an open dialog inert, and restores the focus afterwards. */
function showOverlay(): HTMLDialogElement {
  const dialog = document.createElement("dialog");
  dialog.style.cssText =
    "position: fixed; inset: 0; width: auto; height: auto; max-width: none; max-height: none;" +
    "margin: 0; border: 0; padding: 0; background: none; outline: none";
  dialog.addEventListener("cancel", (event) => event.preventDefault());
  for (const type of ["pointerdown", "mousedown", "click"]) {
    dialog.addEventListener(type, (event) => event.stopPropagation());
  }
  dialog.addEventListener("pointerdown", () => notifyHost({ held: true }));
  document.documentElement.append(dialog);
  dialog.showModal();
  return dialog;
}

/** The page's popovers would treat the overlay's focus as an outside interaction and close. */
export function watchHold(): void {
  for (const type of ["focusin", "focusout"] as const) {
    addEventListener(
      type,
      (event) => {
        if (overlay && (event.target === overlay || event.relatedTarget === overlay))
          event.stopImmediatePropagation();
      },
      { capture: true },
    );
  }
}
