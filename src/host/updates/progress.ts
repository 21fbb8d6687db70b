import type { ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { DesktopUpdateState } from "../../shared/updates/types.ts";

const IN_PROGRESS = new Set(["downloading", "checking", "installing", "restarting"]);

function windowProgress(state: DesktopUpdateState): number | "indeterminate" | undefined {
  if (state.kind === "downloading" && state.progress > 0) return Math.min(1, state.progress / 100);
  return IN_PROGRESS.has(state.kind) ? "indeterminate" : undefined;
}

/** Shows on the taskbar or dock what happens while the window is covered. */
export const syncDesktopUpdateProgress = (window: ShellWindow, state: DesktopUpdateState): void =>
  window.setProgress(windowProgress(state));
