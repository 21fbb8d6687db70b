import { DESKTOP_DEEP_LINK_AVAILABLE_CHANNEL } from "../../shared/ipc/channels.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import type { DesktopRuntime } from "./windowRuntime.ts";
import { serviceToken, type DesktopHost } from "../lifecycle/host.ts";
import { sendToLiveWindow } from "./sendToLiveWindow.ts";

export const desktopRuntime = serviceToken<DesktopRuntime>("DESKTOP_WINDOW_UNAVAILABLE");

/** Brings the existing main window to the front. */
export function focusDesktopWindow({ mainWindow: window, quitRequested }: DesktopHost): void {
  if (quitRequested || !window || window.destroyed) return;
  if (window.minimized) window.restore();
  window.show();
  window.focus();
}

function bringBack(host: DesktopHost, how: (runtime: DesktopRuntime) => Promise<void>): void {
  const runtime = host.find(desktopRuntime);
  if (!runtime) return focusDesktopWindow(host);
  if (host.quitRequested) return;
  how(runtime).catch((failure) => recordDesktopError("DESKTOP_WINDOW_RESTORE_FAILED", failure));
}

/** Brings the main window back where the user left it, from nothing if need be. */
export function showDesktopWindow(host: DesktopHost): void {
  bringBack(host, (runtime) => runtime.showWindow());
}

/** Brings the main window back with one of its pages. */
export function showDesktopPage(host: DesktopHost, route: string): void {
  showDesktopWindow(host);
  try {
    host.services.deepLinks?.openPage(route);
    // A window that is still opening asks by itself.
    sendToLiveWindow(host.mainWindow, DESKTOP_DEEP_LINK_AVAILABLE_CHANNEL);
  } catch {
    // No page, pending already, or one too many.
  }
}

/** Brings the main window back at its home page; only for a plain start, which names no place. */
export function reopenDesktopWindow(host: DesktopHost): void {
  bringBack(host, (runtime) => runtime.reopenWindow());
}
