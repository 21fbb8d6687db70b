/*
 * Connects the cloud session store and the sandbox gateway to the desktop host when it starts.
 * Most of it is set up lazily: the modules are imported when a port is first used, not during the
 * start. The hooks for ending conversations and for quitting may therefore run before there is a
 * store or a gateway, and then have nothing to do for it.
 */
import path from "node:path";
import type { CloudSyncedWorkbenchSessionStore } from "../../main/cloud/sessions/store.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { waitForSettlement } from "../../shared/async/waitFor.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { trustedDesktopUrls } from "../window/configureWindow.ts";
import { workbenchPorts, type SessionStoreDecorator } from "../workbench/ports.ts";
import { agentRuntimeLifecycle } from "../workbench/tokens.ts";

async function loadControlPlane(host: DesktopHost) {
  const { cloudSandboxControlPlane } = await import("../../main/workbench/access/workspacePolicies.ts");
  const { service, baseUrl } = host.use(desktopAuth);
  return cloudSandboxControlPlane(service, baseUrl);
}

/**
 * Bounds the wait when conversations end and again at the quit, so that a slow network can't hold
 * up either for long.
 */
const UPLOAD_LIMIT_MS = 3000;

function provideSessions(host: DesktopHost): void {
  // Assigned once the decorator has been applied, and read by the hooks below. If it is applied
  // again, they see the newer store.
  let store: CloudSyncedWorkbenchSessionStore | undefined;
  const sessionClient = lazy(async () => {
    const { createCloudWorkbenchSessionClient } = await import("@corvane/client-sdk/cloud/sessionClient.ts");
    return createCloudWorkbenchSessionClient(host.use(desktopAuth).baseUrl);
  });
  const decorator = lazy(async (): Promise<SessionStoreDecorator> => {
    // The three loads don't depend on each other, so they run side by side.
    const [{ CloudSyncedWorkbenchSessionStore }, client, controlPlane] = await Promise.all([
      import("../../main/cloud/sessions/store.ts"),
      sessionClient.load(),
      loadControlPlane(host),
    ]);
    return (local, workbench) =>
      (store = new CloudSyncedWorkbenchSessionStore(local, {
        client,
        // A conversation goes on, and is uploaded, after the user has moved to another workspace.
        resolve: controlPlane.resolvePreparationCleanup,
        isSilent: () => host.use(desktopAuth).network.isSilent,
        onError: (error) => void recordDesktopError("WORKBENCH_CLOUD_SESSION_SYNC_FAILED", error),
        onOwnershipLost: (id) => workbench().detachCloudSession(id),
        onRenamed: (id, title) => workbench().renameSession(id, title),
        onDeleted: (id) => workbench().deleteSession(id),
      }));
  });
  // A turn ends with its user's login. Another desktop would show one that ends later at work for good.
  async function endTurns(): Promise<void> {
    const neverAborted = new AbortController().signal;
    // The turns are suspended before the upload, so that the upload includes what they wrote last.
    await host.use(agentRuntimeLifecycle).suspend(neverAborted);
    await store?.uploadAll();
  }
  // Uploads once at once and once more after the turns have ended. If suspending them used up the
  // whole three seconds, the first upload would still have had its chance. Both share the one
  // limit: after a suspension of 2.5 seconds, half a second is left for the second.
  host.services.endConversations = () =>
    waitForSettlement(Promise.allSettled([store?.uploadAll(), endTurns()]), UPLOAD_LIMIT_MS);
  // The workbench has saved by then.
  host.quit.realtime.push(() => waitForSettlement(store?.uploadAll(), UPLOAD_LIMIT_MS));
  host.provide(workbenchPorts.cloudSessionMetadata, sessionClient);
  host.provide(workbenchPorts.cloudSessionStore, decorator);
}

function provideSandbox(host: DesktopHost): void {
  // The folder's last part is a key derived from the owner, which separates the files of different
  // owners.
  const root = host.memberFolder("workbench/cloud-sandbox", async (owner, folder) => [
    path.join(folder, (await import("./gateway.ts")).cloudDirectoryKey(owner)),
  ]);
  const gateway = lazy(async () => {
    const [{ ShellCloudSandboxGateway }, controlPlane] = await Promise.all([
      import("./gateway.ts"),
      loadControlPlane(host),
    ]);
    return new ShellCloudSandboxGateway(controlPlane, root);
  });
  host.services.cloudSandbox = gateway;
  host.provide(workbenchPorts.cloudSandbox, gateway);
  // Until the gateway has been loaded, no address counts as one of its desktop frames.
  host.provide(trustedDesktopUrls, (url) => gateway.current?.isDesktopFrameUrl(url) ?? false);
  // The quit doesn't wait: a lease that isn't released in time expires.
  host.quit.atOnce.push(() => void gateway.current?.close());
}

export const cloud: StartStep = {
  name: "cloud",
  run(host) {
    provideSessions(host);
    provideSandbox(host);
  },
};
