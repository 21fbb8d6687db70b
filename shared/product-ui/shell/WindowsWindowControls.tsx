/*
 * Draws three window buttons that hold no state of their own. The owner passes `maximized` and
 * hears of each click through a callback, so the middle button's icon and label change only when
 * the owner renders again with the new value. With `floating` the group is fixed to the window's
 * top right corner; otherwise it takes its place in its parent's layout.
 */
import type { Translate } from "@corvane/localization";
import Copy from "lucide-react/icons/copy";
import Minus from "lucide-react/icons/minus";
import Square from "lucide-react/icons/square";
import X from "lucide-react/icons/x";

interface WindowsWindowControlsProps {
  /** Over a screen that has no bar of its own for them. */
  readonly floating?: boolean;
  /**
   * `onToggleMaximize` gets no argument, so the owner must know the current state itself.
   */
  readonly maximized: boolean;
  readonly onMinimize: () => void;
  readonly onToggleMaximize: () => void;
  readonly onClose: () => void;
  readonly translate: Translate;
}

const buttonClass =
  "window-control windows-window-control grid h-8 w-11 place-items-center hover:bg-fill focus-visible:-outline-offset-2";

/** What a window's frame offers on Windows, for a window without one. */
export function WindowsWindowControls({
  floating = false,
  maximized,
  onMinimize,
  onToggleMaximize,
  onClose,
  translate: t,
}: WindowsWindowControlsProps) {
  // The name has a capital because JSX takes a lower-case one for an HTML tag.
  const Size = maximized ? Copy : Square;
  // `floating || undefined` leaves the attribute out, where `false` would be written as the text
  // "false". The selector in geometry.ts asks only whether `data-floating` is there, so it would
  // match either way.
  return (
    <div
      data-floating={floating || undefined}
      className={`windows-window-controls flex shrink-0 [app-region:no-drag] ${floating ? "fixed top-0 right-0 z-50" : "-mr-2 self-start"}`}
    >
      <button
        type="button"
        className={buttonClass}
        aria-label={t("desktop.shell.minimizeWindow")}
        title={t("desktop.shell.minimizeWindow")}
        aria-description=""
        onClick={onMinimize}
      >
        <Minus aria-hidden="true" className="size-4" />
      </button>
      <button
        type="button"
        className={buttonClass}
        aria-label={t(maximized ? "desktop.shell.restoreWindow" : "desktop.shell.maximizeWindow")}
        title={t(maximized ? "desktop.shell.restoreWindow" : "desktop.shell.maximizeWindow")}
        aria-description=""
        onClick={onToggleMaximize}
      >
        <Size aria-hidden="true" className={`size-3.5 ${maximized ? "-scale-x-100" : ""}`} />
      </button>
      <button
        type="button"
        className={`${buttonClass} windows-window-close hover:bg-danger-soft hover:text-danger-ink`}
        aria-label={t("desktop.shell.closeWindow")}
        title={t("desktop.shell.closeWindow")}
        aria-description=""
        onClick={onClose}
      >
        <X aria-hidden="true" className="size-4" />
      </button>
    </div>
  );
}
