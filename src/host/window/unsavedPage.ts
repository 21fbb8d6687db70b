import type { ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { DESKTOP_SHELL_COMMAND_CHANNEL } from "../../shared/ipc/channels.ts";
import type { ShellCommand } from "../../shared/shell/types.ts";
import { serviceToken, type DesktopHost } from "../lifecycle/host.ts";
import { meetingWindows } from "../meetings/tokens.ts";
import { focusDesktopWindow } from "./desktopWindow.ts";
import { sendToLiveWindow } from "./sendToLiveWindow.ts";

/** What the main window's page holds and nobody has saved. */
export interface UnsavedPage {
  report(hasUnsaved: boolean): void;
  /** What the page's user has said when they were asked. */
  answer(mayLeave: boolean): void;
  /** Lets the page ask; it goes on when nothing is to stay. False when there is nothing to ask about. */
  askBeforeLeaving(proceed: () => void): boolean;
}

export const unsavedPage = serviceToken<UnsavedPage>("IPC_CAPABILITY_UNAVAILABLE");

/** A window asks once more when it closes. Should it stay, what is typed there later counts. */
const PROCEEDS_WITHIN_MS = 5000;

export function followUnsaved(window: ShellWindow): UnsavedPage {
  let hasUnsaved = false;
  let afterAnswer: (() => void) | undefined;
  /** Until then, what was asked about proceeds without another question. */
  let mayLeaveUntil = 0;
  const forget = () => {
    hasUnsaved = false;
    afterAnswer = undefined;
  };
  // Another page has none of it, and one that has crashed can't ask.
  window.page.on("loaded", forget);
  window.page.on("process-gone", forget);
  return {
    report(next) {
      hasUnsaved = next;
    },
    answer(next) {
      const proceed = afterAnswer;
      afterAnswer = undefined;
      if (!next || !proceed) return;
      mayLeaveUntil = performance.now() + PROCEEDS_WITHIN_MS;
      proceed();
    },
    askBeforeLeaving(proceed) {
      const command: ShellCommand = "window.leave";
      const isAnswered = performance.now() < mayLeaveUntil;
      mayLeaveUntil = 0;
      if (isAnswered || !hasUnsaved || !sendToLiveWindow(window, DESKTOP_SHELL_COMMAND_CHANNEL, command))
        return false;
      afterAnswer = proceed;
      return true;
    },
  };
}

/**
 * A recording or a text would end with the main window's page: has the page ask, and proceeds after a yes. False when
 * nothing would end.
 */
export function askBeforePageEnds(host: DesktopHost, proceed: () => void): boolean {
  if (host.find(meetingWindows)?.askBeforeEnding(proceed)) return true;
  const asks = host.find(unsavedPage)?.askBeforeLeaving(proceed) ?? false;
  if (asks) focusDesktopWindow(host);
  return asks;
}
