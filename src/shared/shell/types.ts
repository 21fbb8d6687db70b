import { hasExactKeys, isOneOf, isRecord } from "@corvane/client-sdk/validation/values.ts";

/** Commands that menus, shortcuts and other windows send to the main window's page. */
export const shellCommands = [
  "tab.new",
  "tab.close",
  "tab.next",
  "tab.previous",
  "overlay.workspace",
  "workflow-recorder.open",
  "view.immersive",
  "app.open-home",
  "app.check-updates",
  /** The window closes or reloads, unless what is unsaved there is to stay. */
  "window.leave",
] as const;

export type ShellCommand = (typeof shellCommands)[number];

export const isShellCommand = (value: unknown): value is ShellCommand => isOneOf(value, shellCommands);

export interface DesktopWindowState {
  readonly maximized: boolean;
}

export function isDesktopWindowState(value: unknown): value is DesktopWindowState {
  return isRecord(value) && hasExactKeys(value, ["maximized"]) && typeof value["maximized"] === "boolean";
}
