import type { ShellWindow, ShellWindowOptions } from "../../../platform/desktop-shell/index.ts";
import { DESKTOP_AUTH_STATE_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { serviceToken, type DesktopHost, type StartStep } from "../lifecycle/host.ts";
import { sendToLiveWindow } from "./sendToLiveWindow.ts";
import { desktopTray } from "./tray.ts";
import { mainWindowOptions, ownPage } from "./windowRuntime.ts";

export interface SurfaceOptions extends Omit<ShellWindowOptions, "page" | "bridge" | "icon" | "theme"> {
  /** Names the window's page in `src/renderer/surfaces.ts`. */
  readonly surface: string;
  /** Called before the page loads, for requests that it may send at once and for another navigation policy. */
  readonly created?: (window: ShellWindow) => void;
}

/** The application's windows beside the main one. */
export class SurfaceWindows {
  readonly #host: DesktopHost;
  readonly #windows = new Set<ShellWindow>();

  constructor(host: DesktopHost) {
    this.#host = host;
  }

  /**
   * Resolves once the page is loaded. The window opens no other, stays on its page and has no frames, unless
   * it gets another navigation policy; it closes when its page is lost.
   */
  async open({ surface, query, created, ...options }: SurfaceOptions): Promise<ShellWindow> {
    const { shell } = this.#host;
    const window = await shell.createWindow({
      ...options,
      ...ownPage(shell, mainWindowOptions(this.#host, "further.html"), {
        ...query,
        surface,
        ...(options.frameless && { frameless: "" }),
      }),
    });
    this.#windows.add(window);
    const loaded = Promise.withResolvers<void>();
    const fail = () => loaded.reject(new Error("DESKTOP_WINDOW_UNAVAILABLE"));
    window.once("closed", () => {
      this.#windows.delete(window);
      fail();
    });
    window.page.setNavigationPolicy({ newWindow() {}, leave() {}, frame: () => false });
    created?.(window);
    window.page.on("process-gone", () => window.destroy());
    window.page.on("load-failed", ({ mainFrame }) => mainFrame && fail());
    window.page.once("loaded", loaded.resolve);
    if (this.#host.quitRequested) fail();
    try {
      await loaded.promise;
      return window;
    } catch (failure) {
      window.destroy();
      throw failure;
    }
  }

  destroy(which: (window: ShellWindow) => boolean = () => true): void {
    for (const window of [...this.#windows].filter(which)) window.destroy();
  }

  send(channel: string, payload: unknown): void {
    for (const window of this.#windows) sendToLiveWindow(window, channel, payload);
  }
}

export const surfaceWindows = serviceToken<SurfaceWindows>("DESKTOP_WINDOW_UNAVAILABLE");

/** Without a tray icon, nothing would lead to a hidden window once the main one is closed. */
export function closeHiddenSurfaces(host: DesktopHost, mainWindow: ShellWindow): void {
  mainWindow.once("closed", () => {
    if (!host.find(desktopTray)) host.find(surfaceWindows)?.destroy(({ visible }) => !visible);
  });
}

export const surfaces: StartStep = {
  name: "further windows",
  run(host) {
    const windows = new SurfaceWindows(host);
    host.provide(surfaceWindows, windows);
    host.quit.cleanup.push(() => windows.destroy());
    host.identityFollowers.push({
      failureCode: "DESKTOP_WINDOW_STATE_PUSH_FAILED",
      reconcile: (state) => windows.send(DESKTOP_AUTH_STATE_CHANGED_CHANNEL, state),
    });
  },
};
