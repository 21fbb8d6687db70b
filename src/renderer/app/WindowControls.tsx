import type { Translate } from "@corvane/localization";
import { WindowsWindowControls } from "@corvane/product-ui/shell/WindowsWindowControls.tsx";
import type { DesktopFrame } from "./desktopFrame.ts";
import type { FrameState } from "./frameState.ts";

/** This is how the browser reports a window with a system frame, which already has these buttons. */
const framed = matchMedia("(display-mode: standalone)");

const isWindows = ({ applicationInfo }: FrameState) =>
  applicationInfo ? applicationInfo.os === "windows" : /windows/i.test(navigator.userAgent);

export const hasWindowControls = (state: FrameState): boolean => !framed.matches && isWindows(state);

interface WindowControlsProps {
  readonly frame: DesktopFrame;
  readonly state: FrameState;
  readonly floating?: boolean;
  readonly translate: Translate;
}

/** The buttons of a window that has none of its own, which there is on Windows only. */
export function WindowControls({ frame, state, floating, translate }: WindowControlsProps) {
  const { shell } = frame.desktop;
  if (!hasWindowControls(state)) return undefined;
  return (
    <WindowsWindowControls
      floating={floating}
      maximized={state.windowMaximized}
      onMinimize={() => void shell.minimizeWindow()}
      onToggleMaximize={() => void shell.toggleMaximizeWindow()}
      onClose={() => void shell.closeWindow()}
      translate={translate}
    />
  );
}
