/*
 * Registers host supervision with the desktop while putting off nearly all of its work. The step
 * creates two lazy values, the resources and the supervisor, and publishes them under their
 * tokens; requests, quit, waking and restart are then wired to the supervisor. Requests that need
 * it load it, whereas quit, wake, session end and restart go through `ifLoaded` and leave an
 * unloaded one alone. Installing the terminal programs runs beside all this and does not hold up
 * the start.
 */
import path from "node:path";
import { onSlept } from "@corvane/client-sdk/async/sleep.ts";
import { resolveSharedCliConfigRoot } from "@corvane/node/cliConfigRoot.ts";
import { executionFoldersRoot } from "@corvane/node/executionFolders.ts";
import { withoutWorkbenchAccess } from "../../main/identity/ownerAccess.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { currentWorkspace } from "../../shared/identity/authState.ts";
import { DESKTOP_MANAGED_HOST_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { controlPlaneBridge } from "../controlPlaneBridge/start.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import type { HostProgramResources } from "./resources/resources.ts";
import { resolveDesktopHostStorageRoot } from "./storage/root.ts";
import { executionOrigin, hostProgramResources, hostSupervisor, restartRunningHost } from "./tokens.ts";

/**
 * The answer for as long as no supervisor is loaded.
 */
const STOPPED = { state: "stopped" } as const;

/** How long a quit waits for any sign of the platform. */
const REACH_LIMIT_MS = 3000;

/**
 * The host program gives its registration back to the platform. While that is out of reach there is nothing
 * to wait for, and the worker ends with the desktop.
 */
async function whileInReach(host: DesktopHost, drained: Promise<unknown>): Promise<void> {
  // Any response will do, an error status included: `fetch` rejects only when no response comes.
  const answer = fetch(host.use(applicationEndpoints).apiUrl, {
    method: "HEAD",
    signal: AbortSignal.timeout(REACH_LIMIT_MS),
  });
  // Only the timeout ends the wait early. A response or another failure, such as a refused
  // connection, hands over to `drained`, which then decides when and how the wait ends.
  const silence = answer.then(
    () => drained,
    (failure: Error) => {
      if (failure.name !== "TimeoutError") return drained;
      throw new Error("DESKTOP_QUIT_PLATFORM_OUT_OF_REACH", { cause: failure });
    },
  );
  // A drain that takes one second ends the wait after one second, whatever the request does. With
  // no sign of the platform, the wait fails after three.
  await Promise.race([drained, silence]);
}

/** Until somebody works in a workspace there is nothing to supervise, and none of its code is loaded. */
function connectRequests(host: DesktopHost): void {
  const supervisor = host.use(hostSupervisor);
  host.services.hostSupervisor = {
    // Reading the snapshot never loads the supervisor, so it can be asked for at any time.
    snapshot: () => supervisor.current?.snapshot() ?? STOPPED,
    isSettled: (state) => supervisor.current?.isSettled(state) ?? false,
    async reconcile(state) {
      // A state without a workspace, or one that arrives during a quit, does not load the
      // supervisor, but one already loaded still gets it and can act on it.
      const isNeeded = currentWorkspace(state) !== undefined && !host.quitRequested;
      // Either way through `ifLoaded`, so that calls reach the supervisor in their order of arrival.
      const [, snapshot] = await Promise.all([
        isNeeded && supervisor.load(),
        supervisor.ifLoaded((loaded) => loaded.reconcile(state)),
      ]);
      return snapshot ?? STOPPED;
    },
    prepareForSessionEnd: () => supervisor.ifLoaded((loaded) => loaded.prepareForSessionEnd()),
  };
  // Unlike `reconcile` above, these three load the supervisor in any case, even without a
  // workspace.
  const identity = async () => (await supervisor.load()).runtimeIdentity;
  host.services.runtimeIdentity = {
    reconcile: async (state) => (await identity()).reconcile(state),
    checkStorage: async () => (await identity()).checkStorage(),
    repair: async (state) => (await identity()).repair(state),
  };
  host.services.desktopHostEvents = {
    changed(snapshot) {
      // No late snapshot of the quit's drain reaches a page.
      if (!host.quitRequested)
        sendToLiveWindow(host.mainWindow, DESKTOP_MANAGED_HOST_CHANGED_CHANNEL, snapshot);
    },
  };
}

function connectLifecycle(host: DesktopHost): void {
  const supervisor = host.use(hostSupervisor);
  // `onSlept` returns the function that ends the subscription; it is handed to the quit's clean-up
  // below.
  const stopWaking = onSlept(() => {
    supervisor
      .ifLoaded((loaded) => loaded.wake())
      .catch((failure: unknown) => recordDesktopError("DESKTOP_HOST_RESUME_FAILED", failure));
  });
  // The drain has already begun when `whileInReach` sends its request, so the two run side by side
  // and the request costs a quick quit no time.
  host.quit.host.push(() => supervisor.ifLoaded((loaded) => whileInReach(host, loaded.prepareForQuit())));
  host.quit.cleanup.push(stopWaking);

  const restart = () =>
    supervisor.ifLoaded(async (loaded) => {
      // Only a running host is restarted; one that is stopped, starting or failed stays as it is.
      if (loaded.snapshot().state !== "running") return;
      const state = await host.use(desktopAuth).service.status();
      // Asked after the `await`, since a quit may have been requested while the status was being
      // fetched.
      if (!host.quitRequested) await loaded.restart(state);
    });
  // Callers learn nothing of a failed restart: the promise resolves either way.
  host.provide(restartRunningHost, () => withoutWorkbenchAccess(restart).catch(() => undefined));
}

/** An installed application also offers its programs in the user's terminal, in the same version. */
async function installTerminalPrograms(
  { shell, environment, identity, calm }: DesktopHost,
  resources: Lazy<HostProgramResources>,
  storageRoot: string,
): Promise<void> {
  const { paths, packaged, platform, version } = shell.application;
  if (!packaged) return;
  // Waits before any of the terminal code is imported, like the supervisor below.
  await calm;
  const { provisionDesktopTerminalCli } = await import("./terminal/provisioning.ts");
  const { resourcesRoot } = await resources.load();
  const result = await provisionDesktopTerminalCli({
    packaged,
    platform,
    home: paths.home,
    resourcesRoot,
    executablePath: paths.executable,
    statePath: path.join(storageRoot, "terminal-cli.json"),
    variant: identity.variant,
    desktopVersion: version,
    environment,
  });
  // Provisioning reports failure as a result; thrown, it reaches the same error log as any other
  // failure of this function.
  if (result.kind === "failed") throw new Error(result.message);
}

export const hostSupervision: StartStep = {
  name: "host supervision",
  after: [controlPlaneBridge],
  async run(host) {
    const { environment, identity, platform } = host;
    const { paths, packaged } = host.shell.application;
    // Awaited before anything is published, because the resources, the supervisor and the terminal
    // programs all keep their files below this directory.
    const storageRoot = await resolveDesktopHostStorageRoot(paths.userData, platform);
    const sharedCliConfigRoot = resolveSharedCliConfigRoot(platform, environment, paths.home, identity);
    // The preload, the terminal programs and the users of the token share this one value.
    const resources = lazy(async () => {
      const { loadHostProgramResources } = await import("./resources/resources.ts");
      return loadHostProgramResources({ paths, packaged, platform, environment, storageRoot });
    });
    const supervisor = lazy(async () => {
      // Whoever loads the supervisor, a request included, waits for this first.
      await host.calm;
      const { createHostSupervision } = await import("./supervision.ts");
      return createHostSupervision(host, { storageRoot, sharedCliConfigRoot });
    });
    // Both must be provided before `connectRequests` and `connectLifecycle`, which fetch the
    // supervisor by its token at once.
    host.provide(hostProgramResources, resources);
    host.provide(hostSupervisor, supervisor);
    // For the supervisor only the module is fetched in advance and no supervision is created; the
    // resources are loaded in full.
    host.preloads.push(
      () => import("./supervision.ts"),
      () => resources.load(),
    );
    host.provide(executionOrigin, {
      withOriginAssertion: async (workspaceId, requestIntentDigest, consume) =>
        (await supervisor.load()).withOriginAssertion(workspaceId, requestIntentDigest, consume),
    });
    host.memberFolder(executionFoldersRoot(environment), async (owner, folder) =>
      (await import("./executionFolders.ts")).executionFoldersOf(folder, owner),
    );
    connectRequests(host);
    connectLifecycle(host);
    // Not awaited: a failure is recorded, and the step succeeds all the same.
    installTerminalPrograms(host, resources, storageRoot).catch((failure: unknown) =>
      recordDesktopError("DESKTOP_CLI_INSTALL_FAILED", failure),
    );
  },
};
