import { setTimeout as delay } from "node:timers/promises";
import path from "node:path";
import type { ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { DESKTOP_SHELL_COMMAND_CHANNEL } from "../../shared/ipc.ts";
import type { ShellCommand } from "../../shared/shell.ts";
import { updateLifecycle } from "../updates/lifecycle.ts";
import { configureWindow } from "../window/configureWindow.ts";
import { rememberTheme } from "../window/lastTheme.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { openMainWindow, wireShellRuntime, type MainWindowOptions } from "../window/windowRuntime.ts";
import { desktopRuntime } from "./desktopWindow.ts";
import { product, type DesktopHost, type StartStep } from "./host.ts";
import { requestInvocation } from "./requests.ts";

export const firstWindow = product<Promise<ShellWindow>>("DESKTOP_WINDOW_UNAVAILABLE");

const OPEN_HOME: ShellCommand = "app.open-home";

function mainWindowOptions({ identity, shell }: DesktopHost): MainWindowOptions {
  const { paths, platform } = shell.application;
  return {
    rendererHtml: path.join(paths.application, "dist", "renderer", "index.html"),
    preloadScript: path.join(paths.application, "dist", "bridge", "main.js"),
    applicationName: identity.productName,
    ...(platform !== "darwin" && { windowIcon: path.join(paths.resources, "icon.png") }),
  };
}

/** The browser takes longest to start, so the services are built meanwhile. */
export const openWindow: StartStep = {
  name: "main window",
  run(host) {
    // A quit waits for no browser that takes its time, or never comes.
    const quit = Promise.withResolvers<never>();
    host.quit.atOnce.push(() => quit.reject(new Error("DESKTOP_QUIT_REQUESTED")));
    const opening = Promise.race([openMainWindow(host.shell, mainWindowOptions(host)), quit.promise]);
    // Its failure counts where the window is taken over.
    opening.catch(() => undefined);
    host.provide(firstWindow, opening);
    host.identityFollowers.push(rememberTheme(host.shell.application.paths.userData));
  },
};

export const readiness: StartStep = {
  name: "readiness",
  run: ({ shell }) => shell.application.whenReady(),
};

/** From here on pages get answers. */
export const handOver: StartStep = {
  name: "hand-over to the window",
  async run(host) {
    const runtime = await wireShellRuntime(host.shell, {
      ...mainWindowOptions(host),
      firstWindow: host.use(firstWindow),
      invoke: host.use(requestInvocation),
      configureWindow: (window) => configureWindow(host, window),
      onReopenWindow: (window) => void sendToLiveWindow(window, DESKTOP_SHELL_COMMAND_CHANNEL, OPEN_HOME),
    });
    host.provide(desktopRuntime, runtime);
    host.quit.cleanup.push(runtime.savePlace);
    if (host.mainWindow?.visible) void host.use(updateLifecycle).record("main-window-visible");
  },
};

/** The window's page gets this long for itself. */
const LINKS_DELAY_MS = 3000;

/** Web pages and mails can then open the application; nobody waits for it. */
export const registerLinks: StartStep = {
  name: "links",
  run(host) {
    void delay(LINKS_DELAY_MS, undefined, { ref: false })
      .then(() => host.searchPath)
      .then(() => host.shell.application.registerUrlScheme(host.identity.urlScheme))
      // Where the system does not allow it, links open nothing.
      .catch(() => undefined);
  },
};
