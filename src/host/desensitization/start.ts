/*
 * Connects file redaction to the desktop host while putting off the work of creating its service.
 * The first step registers a lazy service, a port for preparing files, the member's folders and a
 * follower of identity changes; the second, which runs after it, loads the service. Both use the
 * one lazy value in host.services, so createService can be set off by a port call or by the second
 * step. It joins installer, engine, storage and files, then subscribes the windows and the error
 * log.
 */
import { configureDesensitizationPreparation } from "../../main/desensitization/gateway.ts";
import type { DesensitizationPreparationPort } from "../../main/desensitization/port.ts";
import type { DesktopDesensitizationService } from "../../main/desensitization/service.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import {
  DESKTOP_DESENSITIZATION_CHANGED_CHANNEL,
  DESKTOP_DESENSITIZATION_STATUS_CHANGED_CHANNEL,
} from "../../shared/ipc/channels.ts";
import { productionErrorLog } from "../diagnostics/errorReports.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";

async function createService(host: DesktopHost): Promise<DesktopDesensitizationService> {
  const { client, service: identity, baseUrl: apiUrl } = host.use(desktopAuth);
  // These modules are imported here, side by side, so that registering the steps does not load
  // them; the imports of the same service at the top are types only.
  const [
    { DesktopDesensitizationService },
    { createDesensitizationInstaller },
    { createDesensitizationEngine },
    { ApplicationDesensitizationSecureStorage },
    { createRedactionFiles },
  ] = await Promise.all([
    import("../../main/desensitization/service.ts"),
    import("./installer/create.ts"),
    import("./engineRunner.ts"),
    import("../files/sealedStorage.ts"),
    import("./files.ts"),
  ]);
  // The service, its storage and its files share this installer, and the storage opens in the
  // installer's state home.
  const installer = createDesensitizationInstaller(host);
  const service = new DesktopDesensitizationService({
    apiUrl,
    client,
    identity,
    installer,
    engine: createDesensitizationEngine(),
    storage: await ApplicationDesensitizationSecureStorage.open(installer.stateHome),
    files: createRedactionFiles(installer),
  });
  // Asks for the windows at each event, so one opened after the subscription is reached too.
  const broadcast = (channel: string) => () => {
    for (const window of host.shell.windows()) sendToLiveWindow(window, channel);
  };
  // The first two entries are what the subscriptions return, kept for quitting along with the
  // closing of file jobs.
  host.quit.cleanup.push(
    service.onFileJobsChanged(broadcast(DESKTOP_DESENSITIZATION_CHANGED_CHANNEL)),
    service.onStatusChanged(broadcast(DESKTOP_DESENSITIZATION_STATUS_CHANGED_CHANNEL)),
    () => service.closeFileJobs(),
  );
  service.setInstallationErrorReporter(async (scope, diagnostic, errorCode) => {
    // Only the first failure supplies the type and stack, with "Error" and an empty stack if there
    // is none; the diagnostic goes along whole.
    const [failure] = diagnostic.failures;
    const report = {
      level: "ERROR",
      errorCode,
      exceptionType: failure?.type ?? "Error",
      message: errorCode,
      stack: failure?.stack ?? [],
      route: "desktop://desensitization/install",
      diagnostic,
    } as const;
    return host.use(productionErrorLog)(scope.workspaceId, report, scope);
  });
  // Is not awaited, so the service can be used while the engine is still being initialized, and a
  // failure gives a warning instead of failing the load.
  service.initializeBundledEngine().catch(() => {
    console.warn("[desensitization] 应用内引擎未激活，详情见本机脱敏环境状态。");
  });
  return service;
}

/** Loads the service with the first file or the first look at its status. */
function preparationPort(service: Lazy<DesktopDesensitizationService>): DesensitizationPreparationPort {
  return {
    prepare: async (...request) => (await service.load()).prepare(...request),
    prepareBatch: async (...request) => (await service.load()).prepareBatch(...request),
    runFileOperation: async (...request) => (await service.load()).runFileOperation(...request),
    runFileTransfer: async (...request) => (await service.load()).runFileTransfer(...request),
    runInFileBatch: async (...request) => (await service.load()).runInFileBatch(...request),
    contextKey: async () => (await service.load()).contextKey(),
    requiresOriginals: async (workspaceId) => (await service.load()).requiresOriginals(workspaceId),
  };
}

export const desensitization: StartStep = {
  name: "file redaction",
  run(host) {
    const service = lazy(() => createService(host));
    host.services.desensitization = service;
    configureDesensitizationPreparation(preparationPort(service));
    host.memberFolder("desensitization", async (owner, stateHome) => {
      // Needs only the paths and the scope key, so a member's folders can be found without loading
      // the service.
      const [{ redactionPlaces }, { desensitizationScopeKey }] = await Promise.all([
        import("./files.ts"),
        import("../../main/desensitization/scope.ts"),
      ]);
      const key = desensitizationScopeKey(new URL(owner.controlPlane).origin, owner);
      return Object.values(redactionPlaces(stateHome, key));
    });
    host.identityFollowers.push({
      failureCode: "DESENSITIZATION_SCOPE_FOLLOW_FAILED",
      // An identity change does not load a service that has not been used yet.
      reconcile: () => service.ifLoaded((loaded) => loaded.followIdentity()),
    });
  },
};

/** Removes the working copies of a killed run, and makes the installed engine ready. */
export const redactionActivation: StartStep = {
  name: "redaction engine",
  after: [desensitization],
  afterWindow: "calm",
  async run(host) {
    // Relies on the first step having set the service, and does nothing if it is absent.
    await host.services.desensitization?.load();
  },
  contain: (failure) => void recordDesktopError("DESENSITIZATION_START_FAILED", failure),
};
