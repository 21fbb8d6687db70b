import type { ShellWindow } from "../../../platform/desktop-shell/index.ts";

interface CloseToTrayOptions {
  readonly platform: NodeJS.Platform;
  readonly markQuitRequested: () => void;
  readonly quitRequested: () => boolean;
}

/** On Windows closing the main window only hides it, until the application quits. */
export function installWindowsCloseToTray(
  window: ShellWindow,
  { platform, markQuitRequested, quitRequested }: CloseToTrayOptions,
): void {
  if (platform !== "win32") return;
  // Windows closes the windows of a session that ends without a word to the application.
  window.on("session-end", markQuitRequested);
  window.on("close", (event) => {
    if (quitRequested() || !window.closeCancellable) return;
    event.preventDefault();
    if (!window.destroyed) window.hide();
  });
}
