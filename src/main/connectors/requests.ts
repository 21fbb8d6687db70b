/*
 * Ties the shared connector requests to the desktop's connectors service.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { connectorsRequests } from "../../shared/connectors/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopConnectorsService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly connectors?: Lazy<DesktopConnectorsService>;
  }
}

/**
 * Discovery gets a row of its own because this caller wants the snapshot saved, which the service
 * does not do by default.
 */
export const connectorsRows = requestRows(connectorsRequests, "connectors", {
  discoverMcpTools: (connectors) => (workspaceId, id, agentId) =>
    connectors.discoverMcpTools(workspaceId, id, agentId, { saveSnapshot: true }),
});
