/*
 * Carries one launch from its identity to a running host. Paths and environment variables are
 * settled first, because the diagnostics, the update record and the instance lock come after them.
 * A launch that does not get the lock notes this and quits; the one that does builds the host,
 * hooks up quitting and open requests, and runs the start steps. A failure of the lock or of a
 * step ends in the same inner function, which records it and quits.
 */
import type { DesktopShell, ShellApplication, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import {
  resolveDesktopApplicationIdentity,
  resolveDevelopmentAgenticHome,
  resolveDevelopmentUserDataPath,
  type DesktopApplicationIdentity,
} from "../../main/shell/applicationIdentity.ts";
import { DESKTOP_FILE_SELECTION_DIAGNOSTIC_CHANNEL } from "../../shared/files/fileSelection.ts";
import { DESKTOP_HOME_DIAGNOSTIC_CHANNEL } from "../../shared/ipc/channels.ts";
import { configureDesktopDiagnostics, recordDesktopError } from "../diagnostics/log.ts";
import {
  createFileSelectionDiagnosticHandler,
  createHomeDiagnosticHandler,
} from "../diagnostics/pageMessages.ts";
import { repairDesktopProcessPath } from "../processes/childEnvironment.ts";
import { UpdateLifecycle, updateLifecycle } from "../updates/lifecycle.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { endWithLastWindow } from "./lastWindow.ts";
import { acceptOpenRequests } from "./openRequests.ts";
import { installDesktopQuitLifecycle } from "./quit.ts";
import { startDesktop } from "./startDesktop.ts";
import { steps } from "./steps.ts";
import { firstWindow } from "./window.ts";

/** A development build keeps its data and its agents' apart from an installed application's. */
export function applyIdentity(
  application: ShellApplication,
  environment: NodeJS.ProcessEnv,
): DesktopApplicationIdentity {
  const { packaged, paths } = application;
  const identity = resolveDesktopApplicationIdentity(packaged, paths.executable);
  if (identity.variant === "development") {
    const instanceRoot = environment.CORVANE_DEV_INSTANCE_ROOT;
    application.name = identity.productName;
    application.setUserDataPath(resolveDevelopmentUserDataPath(paths.applicationData, instanceRoot));
    environment.CORVANE_AGENTIC_HOME = resolveDevelopmentAgenticHome(paths.home, instanceRoot);
  }
  // Set for both variants, whereas the agentic home above is written for development only, so an
  // installed application keeps whatever value the environment already had.
  environment.CORVANE_APP_VARIANT = identity.daemonVariant;
  application.setApplicationId(identity.applicationId);
  return identity;
}

/**
 * Typed as plain strings so that `includes` accepts any text, while `satisfies` still rejects a
 * name that Node does not know.
 */
const platforms: readonly string[] = ["darwin", "win32", "linux"] satisfies NodeJS.Platform[];

/**
 * The product's services know macOS and Windows. Run from sources on Linux they take it for macOS,
 * so that all of them can be used there, unless the developer wants another system.
 */
export function servicePlatform(
  { packaged, platform }: Pick<ShellApplication, "packaged" | "platform">,
  environment: NodeJS.ProcessEnv,
): NodeJS.Platform {
  // Counts only when unpackaged: with win32 chosen on Linux, a packaged build still gives linux,
  // while a run from sources gives win32.
  const chosen = environment.CORVANE_DEV_PLATFORM;
  if (packaged) return platform;
  if (chosen !== undefined && platforms.includes(chosen)) return chosen as NodeJS.Platform;
  return platform === "linux" ? "darwin" : platform;
}

function installQuit(host: DesktopHost): void {
  const { application } = host.shell;
  // Keyed by quit stage. The host and workbench stages share a code, so the code alone does not
  // tell which of them failed.
  const codes = {
    host: "DESKTOP_QUIT_DRAIN_FAILED",
    workbench: "DESKTOP_QUIT_DRAIN_FAILED",
    realtime: "DESKTOP_REALTIME_CLOSE_FAILED",
    cleanup: "DESKTOP_QUIT_CLEANUP_FAILED",
  };
  installDesktopQuitLifecycle(application, {
    plan: host.quit,
    // Asked again at each quit request, since the flag can change while the application runs.
    bypassGracefulShutdown: () => host.windowsUpdateExitRequested,
    // `startDesktop` looks at this flag before each step and the preloads before each load, so a
    // quit during start-up stops both.
    markQuitRequested: () => void (host.quitRequested = true),
    recordFailure: (stage, failure) => recordDesktopError(codes[stage], failure),
  });
}

/** One launch: it becomes the primary instance, or forwards its arguments to the running one. */
export async function enterDesktop(shell: DesktopShell, environment: NodeJS.ProcessEnv): Promise<void> {
  const { application } = shell;
  const identity = applyIdentity(application, environment);
  // Reads the user data path, which `applyIdentity` may just have moved, so these two calls cannot
  // trade places.
  configureDesktopDiagnostics(application.paths.userData);
  const lifecycle = new UpdateLifecycle(application);

  // Quitting comes last, so that the message has had its turn. `window` is a promise because the
  // first window may still be opening when start-up fails.
  async function fail(failure: unknown, window?: Promise<ShellWindow>): Promise<void> {
    await lifecycle.record("launch-failed");
    recordDesktopError("DESKTOP_MAIN_START_FAILED", failure);
    process.exitCode = 1;
    const headless = environment.CORVANE_HEADLESS === "1";
    await import("./startFailure.ts")
      .then(({ showStartFailure }) => showStartFailure(shell, failure, { window, headless }))
      // Without a browser or a display, the console has said it.
      .catch(() => undefined);
    application.quit();
  }

  let isFirst: boolean;
  try {
    isFirst = await application.requestSingleInstanceLock();
  } catch (failure) {
    return fail(failure);
  }
  const launchRecorded = lifecycle.record("launch-started");
  if (!isFirst) {
    // Both records are awaited before quitting; otherwise the process could end with them
    // unwritten.
    await Promise.all([launchRecorded, lifecycle.record("single-instance-rejected")]);
    application.quit();
    return;
  }

  const host = new DesktopHost({
    shell,
    identity,
    environment,
    platform: servicePlatform(application, environment),
    // The repair goes by the real platform, unlike `platform` above, which says darwin for a run
    // from sources on Linux.
    repairSearchPath: () =>
      repairDesktopProcessPath(environment, application.platform, application.paths.home),
  });
  shell.requests.on(DESKTOP_FILE_SELECTION_DIAGNOSTIC_CHANNEL, createFileSelectionDiagnosticHandler());
  shell.requests.on(DESKTOP_HOME_DIAGNOSTIC_CHANNEL, createHomeDiagnosticHandler());
  host.provide(updateLifecycle, lifecycle);
  // Installed before the steps run, so that a quit in the middle of start-up is already drained in
  // order.
  installQuit(host);
  endWithLastWindow(host);
  acceptOpenRequests(host);

  // The promise is kept because both the quit plan and the `try` below wait for it. The plan
  // swallows a failure, which `fail` reports instead.
  const started = startDesktop(host, steps);
  // A quit during start-up drains what has been built only after nothing more is being built.
  host.quit.host.push(() => started.catch(() => undefined));
  try {
    await started;
  } catch (failure) {
    // Looked up with `find`, as start-up may fail before a first window has been provided.
    await fail(failure, host.find(firstWindow));
  }
}
