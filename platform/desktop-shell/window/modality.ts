import type { OwnPage } from "./ownPages.ts";
import type { BrowserWindow } from "./window.ts";

const dialogs = new WeakMap<BrowserWindow, Set<OwnPage>>();

/** The window takes no input until the dialog over it, and every other one, is closed. */
export function holdFor(window: BrowserWindow, dialog: OwnPage): void {
  const open = dialogs.get(window) ?? new Set();
  dialogs.set(window, open.add(dialog));
  const focusModal = () => [...open].at(-1)?.focus();
  window.page.input.hold(focusModal);
  const stopFocusing = window.on("focus", focusModal);
  const stopClosing = window.once("closed", () => dialog.close());
  void dialog.closed.then(() => {
    stopFocusing();
    stopClosing();
    open.delete(dialog);
    if (open.size === 0) window.page.input.hold(undefined);
  });
}
