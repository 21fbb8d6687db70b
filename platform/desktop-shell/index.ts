import path from "node:path";
import { matchLocale } from "@corvane/localization/locales.ts";
import { Application } from "./application/application.ts";
import { findBrowser } from "./browser/find.mjs";
import type { SeparateBrowsers } from "./browser/separate.ts";
import { withUtf8Locale } from "./browser/utf8Locale.ts";
import { Clipboard, pageImages } from "./os/clipboard.ts";
import { Dialogs } from "./os/dialogs/dialogs.ts";
import { Menus } from "./os/input/menus.ts";
import { openKeyring } from "./os/keyring.ts";
import { Notifications } from "./os/notifications.ts";
import { Opener } from "./os/opener.ts";
import { Secrets } from "./os/secrets.ts";
import type { DesktopShell } from "./interface.ts";
import { createPageTransport } from "./transport/pageTransport.ts";
import { Windows } from "./window/windows.ts";

export * from "./interface.ts";

export interface DesktopShellOptions {
  /** The application's initial name, which also names its data folder. */
  readonly name: string;
  /** The folder that holds the application's `package.json`. */
  readonly folder: string;
  readonly environment?: NodeJS.ProcessEnv;
}

/** The one desktop shell of this process. Nothing of it is seen before the first window. */
export function openDesktopShell({
  name,
  folder,
  environment = process.env,
}: DesktopShellOptions): DesktopShell {
  const headless = environment.CORVANE_HEADLESS === "1";
  const { platform } = process;
  const { DISPLAY: display } = environment;
  const transport = createPageTransport();
  let separate: SeparateBrowsers | undefined;
  const application: Application = new Application({
    name,
    folder,
    environment,
    headless,
    async end() {
      await Promise.all([windows.end(), separate?.end()]);
      await transport.close();
    },
  });
  const menus = new Menus(platform, () => application.quit());
  let browserEnvironment: NodeJS.ProcessEnv | undefined;
  const browser = () => ({
    executable: requireBrowser(environment, headless),
    profile: path.join(application.paths.userData, "browser"),
    hardwareAcceleration: application.hardwareAcceleration,
    environment: (browserEnvironment ??= platform === "linux" ? withUtf8Locale(environment) : environment),
    applicationId: application.id,
    languages: application.preferredLanguages(),
  });
  const windows = new Windows({
    transport,
    menus,
    headless,
    overlays:
      platform === "linux" && display && !headless && !environment.WAYLAND_DISPLAY
        ? async () => (await import("./window/overlay/overlays.ts")).Overlays.open(display)
        : undefined,
    browser,
    browserGone({ code, signal }) {
      const reason = signal === null ? "abnormal-exit" : "killed";
      application.emit("child-process-gone", { type: "Browser", reason, exitCode: code ?? -1 });
    },
    allClosed: () => application.allWindowsClosed(),
  });
  const openBrowser: DesktopShell["openBrowser"] = async (options) => {
    const { SeparateBrowsers } = await import("./browser/separate.ts");
    const folder = path.join(application.paths.userData, "browsers");
    separate ??= new SeparateBrowsers(() => ({ ...browser(), headless }), folder);
    return separate.open(options);
  };
  return {
    application,
    requests: transport.requests,
    schemes: transport.schemes,
    createWindow: (options) => windows.create(options),
    windows: () => windows.all(),
    openBrowser,
    printToPdf: async (job) => (await import("./browser/print.ts")).printToPdf(openBrowser, job),
    dialogs: new Dialogs({
      open: (parent, size) => windows.openOver(parent, size),
      icon: path.join(application.paths.resources, "icon.png"),
      paths: application.paths,
      locale: () => matchLocale(application.preferredLanguages()),
      async fatalError(box) {
        const { showFatalError } = await import("./os/dialogs/fatalError.ts");
        await showFatalError(browser(), box);
      },
    }),
    notifications: new Notifications(!headless, (path) => windows.openHidden(path)),
    clipboard: new Clipboard((path) => windows.openHidden(path), platform, environment),
    images: pageImages(() => windows.openHidden()),
    opener: new Opener(platform, environment),
    secrets: new Secrets(() =>
      openKeyring({
        platform,
        environment,
        applicationId: application.id,
        folder: application.paths.userData,
      }),
    ),
    menus,
    // A browser has no place in the system's tray.
    tray: undefined,
  };
}

/** The program that draws the windows, where it can. */
function requireBrowser(environment: NodeJS.ProcessEnv, headless: boolean): string {
  if (process.platform === "linux" && !headless && !environment.DISPLAY && !environment.WAYLAND_DISPLAY) {
    throw new Error("There is no display to open a window on; CORVANE_HEADLESS=1 does without");
  }
  const executable = findBrowser(environment);
  if (executable === undefined) {
    throw new Error(
      "No browser to draw the windows: install Chromium, Chrome or Edge, or name one in CORVANE_BROWSER",
    );
  }
  return executable;
}
