import { tell } from "./news.ts";

let cover: HTMLDialogElement | undefined;
let held = false;

/** Lays a veil over the page while a dialog in another window waits for its answer. */
export function hold(on: boolean): void {
  held = on;
  // A document that has only begun has no place for a veil yet.
  if (document.documentElement) cloak();
  else addEventListener("DOMContentLoaded", cloak, { once: true });
}

function cloak(): void {
  if (held === (cover !== undefined)) return;
  cover?.close();
  cover?.remove();
  cover = held ? spread() : undefined;
}

/** The browser itself makes dead what lies under an open dialog, and gives the focus back after it. */
function spread(): HTMLDialogElement {
  const veil = document.createElement("dialog");
  veil.style.cssText =
    "position: fixed; inset: 0; width: auto; height: auto; max-width: none; max-height: none;" +
    "margin: 0; border: 0; padding: 0; background: none; outline: none";
  veil.addEventListener("cancel", (event) => event.preventDefault());
  for (const type of ["pointerdown", "mousedown", "click"]) {
    veil.addEventListener(type, (event) => event.stopPropagation());
  }
  veil.addEventListener("pointerdown", () => tell({ held: true }));
  document.documentElement.append(veil);
  veil.showModal();
  return veil;
}

/** The page's own layers would take the veil's focus for a step outside them, and close. */
export function watchHold(): void {
  for (const type of ["focusin", "focusout"] as const) {
    addEventListener(
      type,
      (event) => {
        if (cover && (event.target === cover || event.relatedTarget === cover))
          event.stopImmediatePropagation();
      },
      { capture: true },
    );
  }
}
