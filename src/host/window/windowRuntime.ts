import path from "node:path";
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { readLastTheme } from "./lastTheme.ts";
import { placeWithin, readWindowPlace, rememberWindowPlace } from "./windowPlace.ts";

const DEFAULT_SIZE = { width: 1280, height: 820 };
const MINIMUM_SIZE = { minimumWidth: 800, minimumHeight: 560 };

export interface MainWindowOptions {
  /** The page's entry, the bridge's script, and the one that tells the page's scripts of the bridge. */
  readonly rendererHtml: string;
  readonly preloadScript: string;
  readonly pageScript: string;
  readonly applicationName: string;
  readonly windowIcon?: string;
}

export interface WindowRuntimeOptions extends MainWindowOptions {
  /** The window that start-up has already requested. */
  readonly firstWindow: Promise<ShellWindow>;
  /** The main window was opened by a plain launch, not to show a specific target. */
  onReopenWindow(window: ShellWindow): void;
  configureWindow(window: ShellWindow): void;
}

export interface DesktopRuntime {
  showWindow(): Promise<void>;
  reopenWindow(): Promise<void>;
  /** Whether there is a window at the front now. */
  activateWindow(): Promise<boolean>;
  /** Resolves once the window's place is kept. */
  readonly savePlace: () => Promise<void>;
}

/** Further windows have an entry of their own, without what only the main one needs at once. */
export function mainWindowOptions(
  { identity, shell }: DesktopHost,
  entry: "index.html" | "further.html" = "index.html",
): MainWindowOptions {
  const { paths, platform } = shell.application;
  return {
    rendererHtml: path.join(paths.application, "dist", "renderer", entry),
    preloadScript: path.join(paths.application, "dist", "bridge", "main.js"),
    pageScript: path.join(paths.application, "dist", "bridge", "page.js"),
    applicationName: identity.productName,
    ...(platform !== "darwin" && { windowIcon: path.join(paths.resources, "icon.png") }),
  };
}

const placeFile = ({ application }: DesktopShell) => path.join(application.paths.userData, "window.json");

/** What every window of the application's own page is opened with; its first picture has the last colours. */
export function ownPage(
  shell: DesktopShell,
  { rendererHtml, preloadScript, pageScript, windowIcon }: MainWindowOptions,
  query: Readonly<Record<string, string>> = {},
) {
  const theme = readLastTheme(shell.application.paths.userData);
  return {
    page: rendererHtml,
    query: { ...query, ...(theme && { theme }) },
    bridge: preloadScript,
    pageScript,
    ...(theme && { theme }),
    ...(windowIcon !== undefined && { icon: windowIcon }),
  };
}

/** Opens the main window where it was when it was last seen, in the colours and the size of text that it had. */
export async function openMainWindow(shell: DesktopShell, options: MainWindowOptions): Promise<ShellWindow> {
  // At a start nothing else goes on, and the browser waits for it.
  const place = readWindowPlace(placeFile(shell));
  const window = await shell.createWindow({
    ...ownPage(shell, options),
    title: options.applicationName,
    ...(place?.bounds ?? DEFAULT_SIZE),
    ...MINIMUM_SIZE,
    maximized: place?.maximized ?? false,
  });
  if (place?.zoomLevel) window.page.setZoomLevel(place.zoomLevel);
  return window;
}

/** A screen may have gone since the window stood on it. */
async function keepReachable(window: ShellWindow): Promise<void> {
  const area = await window.workArea();
  if (window.destroyed || window.maximized || window.fullScreen) return;
  const { bounds } = window;
  const reachable = placeWithin(area, bounds);
  if (reachable !== bounds) window.setBounds(reachable);
}

/** Configures the main window, and reopens it on demand after it has been closed. */
export async function wireShellRuntime(
  shell: DesktopShell,
  options: WindowRuntimeOptions,
): Promise<DesktopRuntime> {
  let window: ShellWindow;
  let savePlace: () => Promise<void>;
  let opening: Promise<boolean> | undefined;

  function adopt(opened: ShellWindow): void {
    window = opened;
    savePlace = rememberWindowPlace(window, placeFile(shell));
    options.configureWindow(window);
    // Without display information there is nothing to correct.
    keepReachable(window).catch(() => undefined);
  }

  async function reopen(): Promise<boolean> {
    adopt(await openMainWindow(shell, options));
    return true;
  }

  /** Returns whether the window is new. */
  async function bringForward(): Promise<boolean> {
    if (opening || window.destroyed) {
      opening ??= reopen().finally(() => (opening = undefined));
      return opening;
    }
    if (window.minimized) window.restore();
    window.show();
    window.focus();
    return false;
  }

  adopt(await options.firstWindow);

  return {
    async showWindow() {
      await bringForward();
    },
    async reopenWindow() {
      const isNew = await bringForward();
      if (isNew) window.page.once("loaded", () => options.onReopenWindow(window));
      else options.onReopenWindow(window);
    },
    async activateWindow() {
      await bringForward();
      return !window.destroyed && window.visible;
    },
    savePlace: () => savePlace(),
  };
}
