import path from "node:path";
import { Application } from "./application/application.ts";
import { findBrowser } from "./browser/find.mjs";
import type { DesktopShell } from "./interface.ts";
import { createPageRoad } from "./road/road.ts";
import { Windows } from "./window/windows.ts";

export * from "./interface.ts";

export interface DesktopShellOptions {
  /** The application's name until it takes another one; its data lies in a folder of that name. */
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
  const road = createPageRoad();
  const application: Application = new Application({
    name,
    folder,
    environment,
    headless,
    async end() {
      await windows.end();
      await road.close();
    },
  });
  const windows = new Windows({
    road,
    headless,
    browser: () => ({
      executable: requireBrowser(environment),
      profile: path.join(application.paths.userData, "browser"),
      hardwareAcceleration: application.hardwareAcceleration,
      environment,
      applicationId: application.id,
    }),
    browserGone({ code, signal }) {
      const reason = signal === null ? "abnormal-exit" : "killed";
      application.emit("child-process-gone", { type: "Browser", reason, exitCode: code ?? -1 });
    },
    allClosed: () => application.allWindowsClosed(),
  });
  return {
    application,
    requests: road.requests,
    schemes: road.schemes,
    createWindow: (options) => windows.create(options),
    windows: () => windows.all(),
    dialogs: unavailable("dialogs"),
    notifications: unavailable("notifications"),
    clipboard: unavailable("clipboard"),
    opener: unavailable("opener"),
    secrets: unavailable("secrets"),
    // The window works without a menu until there is one.
    menus: { setApplicationMenu() {}, popup() {} },
    tray: undefined,
  };
}

/** Stands for a part of the shell that is still being built: it is never supported and always fails. */
function unavailable<Part extends object>(part: string): Part {
  const fail = () => {
    throw new Error(`The shell has no ${part} yet`);
  };
  return new Proxy({} as Part, { get: (_, name) => (name === "supported" ? false : fail) });
}

function requireBrowser(environment: NodeJS.ProcessEnv): string {
  const executable = findBrowser(environment);
  if (executable === undefined) {
    throw new Error(
      "No browser to draw the windows: install Chromium, Chrome or Edge, or name one in CORVANE_BROWSER",
    );
  }
  return executable;
}
