import { setImmediate as nextTurn } from "node:timers/promises";
import { matchLocale } from "@corvane/localization/locales.ts";
import { messageTable } from "@corvane/localization/messageTables.ts";
import { DESKTOP_SHELL_COMMAND_CHANNEL } from "../../shared/ipc/channels.ts";
import type { ShellCommand } from "../../shared/shell/types.ts";
import { configuration } from "../configuration/configuration.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { networkDiagnostics } from "../network/diagnostics/start.ts";
import { configureWindow } from "../window/configureWindow.ts";
import { desktopRuntime } from "../window/desktopWindow.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { mainWindowOptions, wireShellRuntime } from "../window/windowRuntime.ts";
import { firstWindow } from "./window.ts";

const OPEN_HOME: ShellCommand = "app.open-home";

export const windowAdopted = serviceToken<Promise<void>>("DESKTOP_WINDOW_UNAVAILABLE");

/** The window gets its navigation policy, menus and recovery as soon as it opens, however long services take. */
export const adoptWindow: StartStep = {
  name: "window configuration",
  run(host) {
    const adopted = wireShellRuntime(host.shell, {
      ...mainWindowOptions(host),
      firstWindow: host.use(firstWindow),
      configureWindow: (window) => configureWindow(host, window),
      onReopenWindow: (window) => void sendToLiveWindow(window, DESKTOP_SHELL_COMMAND_CHANNEL, OPEN_HOME),
    }).then((runtime) => {
      host.provide(desktopRuntime, runtime);
      host.quit.cleanup.push(runtime.savePlace);
    });
    // The hand-over step reports a failure.
    adopted.catch(() => undefined);
    host.provide(windowAdopted, adopted);
  },
};

/** What the first page needs, whether or not somebody is signed in, is loaded while the browser starts. */
export const preloadForWindow: StartStep = {
  name: "preload for the window",
  async run({ shell }) {
    const loads = [
      // The window's menus need it, just when the page requests its code.
      () => messageTable(matchLocale(shell.application.preferredLanguages())),
      // Node loads its network client when one of its classes is first used.
      () => new Headers(),
    ];
    for (const load of loads) {
      await nextTurn();
      load();
    }
  },
};

export const steps: readonly StartStep[] = [...configuration, networkDiagnostics, adoptWindow];
