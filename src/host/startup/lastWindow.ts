import { recordDesktopError, recordDesktopProcessGone } from "../diagnostics/log.ts";
import { desktopRuntime } from "./desktopWindow.ts";
import type { DesktopHost } from "./host.ts";
import { desktopTray } from "./tray.ts";

/** A browser that is lost again so soon would only be lost once more. */
const STABLE_MS = 60_000;

/**
 * Ends the application with its last window, unless a tray icon still leads to it. What only lost its
 * browser gets a new window: agents may be at work behind it.
 */
export function endWithLastWindow(host: DesktopHost): void {
  const { application } = host.shell;
  let isLost = false;
  let lastLoss = -Infinity;

  application.on("child-process-gone", (details) => {
    if (details.type !== "Browser") return;
    recordDesktopProcessGone("DESKTOP_BROWSER_PROCESS_GONE", details);
    const now = performance.now();
    isLost = now - lastLoss > STABLE_MS;
    lastLoss = now;
  });

  application.on("window-all-closed", () => {
    const runtime = isLost ? host.find(desktopRuntime) : undefined;
    isLost = false;
    if (!runtime) {
      if (!host.find(desktopTray)) application.quit();
      return;
    }
    runtime.showWindow().catch((failure: unknown) => {
      recordDesktopError("DESKTOP_WINDOW_RESTORE_FAILED", failure);
      application.quit();
    });
  });
}
