import type { LocalConnections, OrchestrationLocalMcpPort } from "../../main/connectors/ports.ts";
import type { DesktopConnectorsService } from "../../main/connectors/service.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";
import type { ManagedAuthorizationWindowController } from "./authorization/controller.ts";
import type { AssistantWindows, IsolatedBrowser } from "./authorization/ports.ts";

export const connectorsService = serviceToken<Lazy<DesktopConnectorsService>>("IPC_CAPABILITY_UNAVAILABLE");

/** Runs the local MCP nodes of orchestrations. Loads nothing without a verified script runtime. */
export const orchestrationLocalMcp = serviceToken<Lazy<OrchestrationLocalMcpPort | undefined>>(
  "IPC_CAPABILITY_UNAVAILABLE",
);

export const managedAuthorization = serviceToken<Lazy<ManagedAuthorizationWindowController>>(
  "IPC_CAPABILITY_UNAVAILABLE",
);

/** Optional: the WPS login opens nowhere else. */
export const isolatedBrowsers = serviceToken<() => IsolatedBrowser>(
  "OSTREL_KELT_EXTERNAL_BROWSER_UNAVAILABLE",
);

/** Optional: where assistant channels show their authorisation pages. */
export const assistantWindows = serviceToken<AssistantWindows>("IPC_CAPABILITY_UNAVAILABLE");

/** The managed connectors of this desktop. */
export const localConnections = serviceToken<Lazy<LocalConnections>>("IPC_CAPABILITY_UNAVAILABLE");
