import type { ShellCommand } from "../../shared/shell/types.ts";
import type { DesktopFrame } from "./desktopFrame.ts";
import { gateOf } from "./gates.ts";

/** What menus and shortcuts ask of the page, as far as there is something to do it with. */
const commands: Partial<Record<ShellCommand, (frame: DesktopFrame) => void>> = {
  // Without tabs it is the window that the user means.
  "tab.close": ({ desktop }) => void desktop.shell.closeWindow().catch(() => undefined),
  "overlay.workspace"(frame) {
    if (gateOf(frame.state()).shows === "shell") frame.change({ workspaceOverlay: "select" });
  },
};

export const obeyShellCommand = (frame: DesktopFrame, command: ShellCommand): void =>
  commands[command]?.(frame);
