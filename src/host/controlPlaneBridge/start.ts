import { randomBytes } from "node:crypto";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { serviceToken, type DesktopHost, type StartStep } from "../lifecycle/host.ts";
import { isolatedControlPlaneFetch } from "../network/mainProcessFetch.ts";
import { desktopRuntime } from "../window/desktopWindow.ts";
import type { DocumentPageRenderer, KnowledgeBrowser, TaskKeltTool } from "./exchange.ts";
import { resolveDesktopControlPlaneBridgePort, startDesktopControlPlaneBridge } from "./server.ts";

/** Where the host program reaches the control plane. The token is never stored or logged. */
export const requesterRuntimeBridge = serviceToken<{ readonly serverUrl: string; readonly token: string }>(
  "DESKTOP_CONTROL_PLANE_BRIDGE_FAILED",
);

/** Provided by the domains behind the bridge's local routes. */
export const knowledgeBrowser = serviceToken<KnowledgeBrowser>("sourceBridgeUnavailable");
export const taskDocumentPages = serviceToken<DocumentPageRenderer>("DOCUMENT_PAGE_HOST_UNAVAILABLE");
export const taskKeltTool = serviceToken<TaskKeltTool>("OSTREL_KELT_TASK_HOST_UNAVAILABLE");

function configuredPort({ environment, shell }: DesktopHost): string | undefined {
  if (shell.application.packaged) return undefined;
  // Checkouts that run side by side cannot share the fixed port.
  return environment.CORVANE_DESKTOP_BRIDGE_PORT ?? (environment.CORVANE_DEV_INSTANCE_ROOT ? "0" : undefined);
}

async function showWindow(host: DesktopHost): Promise<void> {
  if (host.quitRequested) throw new Error("DESKTOP_WINDOW_UNAVAILABLE");
  if (!(await host.use(desktopRuntime).activateWindow())) throw new Error("DESKTOP_WINDOW_NOT_ACTIVATED");
}

export const controlPlaneBridge: StartStep = {
  name: "control-plane bridge",
  async run(host) {
    const { apiUrl, appUrl } = host.use(applicationEndpoints);
    const isolatedFetch = host.use(isolatedControlPlaneFetch);
    const token = randomBytes(32).toString("hex");
    const port = configuredPort(host);
    const { serverUrl, close } = await startDesktopControlPlaneBridge({
      taskBridgeToken: token,
      upstreamUrl: apiUrl,
      port: resolveDesktopControlPlaneBridgePort(host.identity.variant, port),
      // The fixed port can belong to another user's desktop or be kept for virtual machines. Somebody relies on a
      // configured one.
      fallbackPort: port === undefined ? 0 : undefined,
      activation: { appUrl, showWindow: () => showWindow(host) },
      fetcher: (input, init) => globalThis.fetch(input, init),
      executionControlFetcher: isolatedFetch("execution-control"),
      modelStreamFetcher: isolatedFetch("model-stream"),
      executionClaimFetcher: isolatedFetch("execution-claim"),
      get knowledgeBrowser() {
        return host.find(knowledgeBrowser);
      },
      get documentPages() {
        return host.find(taskDocumentPages);
      },
      get taskKelt() {
        return host.find(taskKeltTool);
      },
    });
    host.provide(requesterRuntimeBridge, { serverUrl, token });
    // Only after the host has drained: until then its worker reports to the control plane through here.
    host.quit.cleanup.push(close);
  },
};
