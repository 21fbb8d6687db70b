import path from "node:path";
import { DESKTOP_MANAGED_AUTHORIZATION_COMPLETED_CHANNEL } from "../../../shared/ipc/channels.ts";
import { recordDesktopError } from "../../diagnostics/log.ts";
import { hostProgramResources } from "../../hostProgram/tokens.ts";
import type { DesktopHost } from "../../lifecycle/host.ts";
import { sendToLiveWindow } from "../../window/sendToLiveWindow.ts";
import { connectorsService, managedAuthorization } from "../tokens.ts";
import { ManagedLocalConnectors } from "./connectors.ts";
import { readRelease } from "./release.ts";
import { unofferedStandIns, withStandInPackages } from "./standIns.ts";

export async function createManagedLocalConnectors(
  host: DesktopHost,
  root: string,
): Promise<ManagedLocalConnectors> {
  const { resourcesRoot, agenticNodePath } = await host.use(hostProgramResources).load();
  const resources = path.join(resourcesRoot, "managed-connectors");
  const authorization = () => host.use(managedAuthorization).load();
  const service = () => host.use(connectorsService).load();
  // The platform key has the form of the keys in the release, for example darwin-arm64. A platform
  // the release has no package for fails at install, not here.
  return new ManagedLocalConnectors({
    root,
    resources,
    unoffered: unofferedStandIns(await readRelease(resources), host.environment),
    nodeExecutable: agenticNodePath,
    platformKey: `${host.platform}-${process.arch}`,
    environment: host.environment,
    fetchImpl: withStandInPackages(resources, fetch),
    openExternal: async (url) => (await authorization()).open(url),
    closeAuthorization: async (url) => (await authorization()).close(url),
    authorizationVerified: async (url, locale) => (await authorization()).completeConnector(url, locale),
    // Completes the page first and then tells the window. If the page can't be completed, this
    // rejects and the window gets no message.
    async authorizationCompleted(url, connectionId, workspaceId, locale) {
      await (await authorization()).completeConnector(url, locale);
      const payload = { connectionId, workspaceId };
      // An install can finish while there is no main window. The message is then dropped, and the
      // saved state still tells the outcome.
      if (host.mainWindow)
        sendToLiveWindow(host.mainWindow, DESKTOP_MANAGED_AUTHORIZATION_COMPLETED_CHANNEL, payload);
    },
    registerTrain: async (owner) => (await service()).registerLocalTrain(owner),
    archiveTrain: async (owner, serverId) => (await service()).archiveLocalTrain(owner, serverId),
    // The report isn't awaited, so a slow log holds up no connector.
    reportFailure: (failure) => void recordDesktopError("DESKTOP_MANAGED_CONNECTOR_FAILED", failure),
  });
}
