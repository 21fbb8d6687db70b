/*
 * Connects the port, updater, scheduler, preferences and notices for one host. Snapshots flow from
 * the updater to the window, its progress display and the notices, while failures go to the error
 * log. The order counts: the listener subscribes first, then a failed earlier installation is
 * reported, then the scheduler starts, and leftovers are removed at the end. What keeps running is
 * stopped through the host's quit cleanup.
 */
import path from "node:path";
import { onSlept } from "@corvane/client-sdk/async/sleep.ts";
import { desktopInsecureHttpEnabled } from "../../main/shell/endpoints.ts";
import { resolveDesktopUpdateSource } from "../../main/shell/applicationIdentity.ts";
import { DesktopUpdateScheduler } from "../../main/updates/scheduler.ts";
import { DesktopUpdater } from "../../main/updates/updater.ts";
import { DESKTOP_UPDATE_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { removeOldInstallers, updateCacheRoot, type UpdateSystem } from "./cache.ts";
import { createInstallation } from "./installation.ts";
import { createUpdateNotices } from "./notices.ts";
import { JsonUpdatePreferencesStore } from "./preferencesStore.ts";
import { previousInstall } from "./previousInstall.ts";
import { syncDesktopUpdateProgress } from "./progress.ts";
import { ShellUpdatePort } from "./updatePort.ts";

/** What an installer replaces. */
function applicationPath({ platform, shell }: DesktopHost): string {
  const { executable, resources } = shell.application.paths;
  // Two levels above the resources lies the bundle: /Applications/Name.app/Contents/Resources
  // gives /Applications/Name.app.
  return platform === "darwin" ? path.resolve(resources, "../..") : executable;
}

/** Never fails: what remains is in nobody's way. */
async function cleanUp(host: DesktopHost, cacheRoot: string, system: UpdateSystem): Promise<void> {
  const { packaged, paths, version } = host.shell.application;
  try {
    await removeOldInstallers(cacheRoot, version, system);
    // Old installers are removed on every platform, but only a packaged Windows application goes
    // on to the other artifacts.
    if (!packaged || host.platform !== "win32") return;
    const { cleanupStaleDesktopUpdateArtifacts } = await import("./windows/staleArtifacts.ts");
    await cleanupStaleDesktopUpdateArtifacts({
      applicationPath: paths.executable,
      applicationName: host.identity.productName,
      applicationData: paths.applicationData,
    });
  } catch (failure) {
    // Both removals share this handler, so a failure with the installers also skips the artifacts
    // until the next start.
    recordDesktopError("DESKTOP_UPDATE_ARTIFACT_CLEANUP_FAILED", failure);
  }
}

export interface DesktopUpdates {
  readonly updater: DesktopUpdater;
  readonly scheduler: DesktopUpdateScheduler;
}

export async function createDesktopUpdates(host: DesktopHost): Promise<DesktopUpdates> {
  const { environment, identity, platform } = host;
  const { application } = host.shell;
  const { packaged, paths, version: currentVersion } = application;
  const source = resolveDesktopUpdateSource(identity, environment, host.use(applicationEndpoints).appUrl);
  const system = { platform, architecture: process.arch };
  const cacheRoot = updateCacheRoot(paths.userData);
  // The hooks go to the updater, the rest to the port.
  const { hooks, ...installation } = createInstallation(host);

  const port = new ShellUpdatePort({
    ...system,
    ...installation,
    allowInsecureHttp: desktopInsecureHttpEnabled(environment),
    applicationPath: applicationPath(host),
    cacheRoot,
    currentVersion,
    manifestUrl: source.manifestUrl,
    expectedVariant: identity.variant,
    verifySharedCli: identity.variant === "production",
    // The message carries the whole failure as JSON, so that its fields reach the log.
    onDownloadFailure: (failure) =>
      recordDesktopError("DESKTOP_UPDATE_TRANSFER_FAILED", new Error(JSON.stringify(failure))),
  });
  const updater = new DesktopUpdater(port, {
    currentVersion,
    enabled: source.enabled,
    ...hooks,
  });
  // Lies among the installers, so whatever empties this folder has to spare it or the preferences
  // are lost.
  const preferences = new JsonUpdatePreferencesStore(path.join(cacheRoot, "preferences.json"));
  const scheduler = new DesktopUpdateScheduler(updater, preferences, {
    // Separate codes tell failed checks from failed downloads; whatever is not a check is logged
    // as a download.
    onAutomaticUpdateFailure: (reason, _count, operation) =>
      recordDesktopError(
        operation === "check" ? "DESKTOP_AUTO_UPDATE_CHECK_FAILED" : "DESKTOP_AUTO_UPDATE_DOWNLOAD_FAILED",
        new Error(reason),
      ),
  });

  const showNotice = createUpdateNotices(host);
  const unsubscribe = updater.subscribe((snapshot) => {
    sendToLiveWindow(host.mainWindow, DESKTOP_UPDATE_CHANGED_CHANNEL, snapshot);
    // The window may be missing or destroyed while updates go on. The notices get the snapshot
    // even then.
    if (host.mainWindow && !host.mainWindow.destroyed) {
      syncDesktopUpdateProgress(host.mainWindow, snapshot.state);
    }
    showNotice(snapshot);
  });
  // Before the first automatic check, which would only fetch the same installer again.
  const previous = host.find(previousInstall);
  if (previous?.kind === "failed") updater.fail(previous.reason);
  // Called even when updates are off, with false for an unpackaged application or a disabled
  // source.
  await scheduler.start(packaged && source.enabled);

  // Nothing awaits this promise, so resume has to deal with its own failures.
  const stopResuming = onSlept(() => void scheduler.resume());
  // Registered before the last await, so that a quit during the cleanup still stops the scheduler.
  host.quit.cleanup.push(() => scheduler.stop(), stopResuming, unsubscribe);
  // Before anything can be downloaded.
  await cleanUp(host, cacheRoot, system);
  return { updater, scheduler };
}
