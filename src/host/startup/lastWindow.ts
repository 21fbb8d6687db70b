import { recordDesktopProcessGone } from "../diagnostics/log.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { desktopTray } from "../window/tray.ts";

/** Ends the application with its last window, also one that was lost, unless a tray icon still leads to it. */
export function endWithLastWindow(host: DesktopHost): void {
  const { application } = host.shell;
  application.on("child-process-gone", (details) => {
    if (details.type === "Browser") recordDesktopProcessGone("DESKTOP_BROWSER_PROCESS_GONE", details);
  });
  application.on("window-all-closed", () => {
    if (!host.find(desktopTray)) application.quit();
  });
}
