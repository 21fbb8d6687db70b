import type { LocalConnections, OrchestrationLocalMcpPort } from "../../main/connectors/ports.ts";
import type { DesktopConnectorsService } from "../../main/connectors/service.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";

export const connectorsService = serviceToken<Lazy<DesktopConnectorsService>>("IPC_CAPABILITY_UNAVAILABLE");

/** Runs the local MCP nodes of orchestrations. */
export const orchestrationLocalMcp = serviceToken<Lazy<OrchestrationLocalMcpPort>>(
  "IPC_CAPABILITY_UNAVAILABLE",
);

/** Optional: the managed connectors of this desktop. */
export const localConnections = serviceToken<Lazy<LocalConnections>>("IPC_CAPABILITY_UNAVAILABLE");
