import { serviceToken, type DesktopHost, type StartStep } from "../lifecycle/host.ts";
import { updateCacheRoot } from "./cache.ts";
import type { PreviousInstallResult } from "./windows/status.ts";

export const previousInstall = serviceToken<PreviousInstallResult>("UPDATE_INSTALL_LOG_UNAVAILABLE");

/**
 * Somebody may start the old version while the installer still replaces its files. That start ends before it
 * opens any of them; the installer shows its own progress, and starts the new version.
 */
export const installerGuard: StartStep = {
  name: "installer guard",
  async run(host: DesktopHost) {
    const { application } = host.shell;
    if (host.platform !== "win32") return;
    const { consumePreviousWindowsInstallResult } = await import("./windows/status.ts");
    const result = await consumePreviousWindowsInstallResult({
      cacheRoot: updateCacheRoot(application.paths.userData),
      currentVersion: application.version,
      platform: host.platform,
    });
    host.provide(previousInstall, result);
    if (result.kind === "in-progress") application.quit();
  },
};
