import type { Rectangle, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { DesktopShellDependencies } from "../../main/dependencies.ts";

/** The home page's two columns beside the navigation. */
const TODAY_HOME_EXPANDED_WINDOW_WIDTH = 960;

/** Widens the window for the home page's report, without leaving the work area. */
export function expandTodayHomeWindow(window: ShellWindow, area: Rectangle): void {
  if (window.destroyed || window.maximized || window.fullScreen) return;
  const width = Math.min(TODAY_HOME_EXPANDED_WINDOW_WIDTH, area.width);
  if (window.bounds.width >= width) return;
  window.setBounds({ x: Math.max(area.x, Math.min(window.bounds.x, area.x + area.width - width)), width });
}

/** Lets pages that draw their own title bar drive the main window; without one, nothing happens. */
export function createWindowControl(host: { readonly mainWindow: ShellWindow | undefined }) {
  const liveWindow = () => (host.mainWindow?.destroyed ? undefined : host.mainWindow);
  return {
    closeWindow: () => liveWindow()?.close(),
    minimizeWindow: () => liveWindow()?.minimize(),
    toggleMaximizeWindow() {
      const window = liveWindow();
      if (window?.maximized) window.unmaximize();
      else window?.maximize();
    },
    windowState: () => ({ maximized: liveWindow()?.maximized ?? false }),
    async expandHomeWindow() {
      const window = liveWindow();
      if (window) expandTodayHomeWindow(window, await window.workArea());
    },
  } satisfies DesktopShellDependencies["windowControl"];
}
