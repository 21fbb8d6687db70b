import { setTimeout as delay } from "node:timers/promises";
import { DESKTOP_SHELL_COMMAND_CHANNEL } from "../../shared/ipc/channels.ts";
import type { ShellCommand } from "../../shared/shell/types.ts";
import { updateLifecycle } from "../updates/lifecycle.ts";
import { configureWindow } from "../window/configureWindow.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { wireShellRuntime } from "../window/windowRuntime.ts";
import { desktopRuntime } from "./desktopWindow.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { requestInvocation } from "./requests.ts";
import { firstWindow, mainWindowOptions } from "./window.ts";

const OPEN_HOME: ShellCommand = "app.open-home";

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
