import { PageGoneError, type ShellWindow } from "../../../platform/desktop-shell/index.ts";

/** Pushes to a window's page; false when window or page is gone, or goes while the push is sent. */
export function sendToLiveWindow(
  window: ShellWindow | undefined,
  channel: string,
  payload?: unknown,
): boolean {
  if (!window || window.destroyed || window.page.destroyed) return false;
  try {
    window.page.send(channel, payload);
    return true;
  } catch (failure) {
    if (failure instanceof PageGoneError) return false;
    throw failure;
  }
}
