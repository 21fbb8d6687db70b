import type { ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { rememberTheme } from "../window/lastTheme.ts";
import { mainWindowOptions, openMainWindow } from "../window/windowRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";

export const firstWindow = serviceToken<Promise<ShellWindow>>("DESKTOP_WINDOW_UNAVAILABLE");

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
