/*
 * Assembles the orchestration service behind the desktop's page requests. One scope, built from
 * the client and the signed-in identity, is handed to nearly every group of operations, which
 * resolve the workspace through it. The groups are spread into a single flat object, so their
 * method names must not clash: a later group would replace an earlier one's method.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  enabledMcpToolDiscovery,
  type McpToolDiscovery,
  type McpToolPaging,
} from "@corvane/client-sdk/connectors/records.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { assistantOperations } from "./assistant.ts";
import { collectionOperations } from "./collection.ts";
import { definitionOperations } from "./definitions.ts";
import { governanceOperations } from "./governance.ts";
import { lifecycleOperations } from "./lifecycle.ts";
import { runFollowing } from "./runs/following.ts";
import { workbenchLaunches, type LaunchPorts } from "./runs/launches.ts";
import { localMcpRuns, type LocalMcpPorts } from "./runs/localMcp.ts";
import { runStarts, type RunStartPorts } from "./runs/starts.ts";
import { orchestrationScope, requireUuid } from "./scope.ts";
import { templateOperations } from "./templates.ts";

/**
 * Supplied by the caller of the service; paging tells it whether to fetch a single page and from
 * which cursor.
 */
type DiscoverMcpTools = (
  workspaceId: string,
  serverId: string,
  paging: McpToolPaging,
) => Promise<McpToolDiscovery>;

/** The tools that the panel of an MCP node offers. The discovery checks the caller itself. */
function mcpToolOperations(discover: DiscoverMcpTools | undefined) {
  // The id is checked first, so a malformed one is reported as such even when no discovery was
  // supplied. Disabled tools are dropped from the answer before it is returned.
  async function load(workspaceId: string, serverId: string, paging: McpToolPaging) {
    requireUuid(serverId, "DESKTOP_MCP_SERVER_ID_INVALID");
    if (!discover) throw new Error("DESKTOP_MCP_DISCOVERY_UNAVAILABLE");
    return enabledMcpToolDiscovery(await discover(workspaceId, serverId, paging));
  }
  return {
    // An absent or empty cursor is left out of the paging, which then asks for one page with no
    // cursor.
    loadMcpToolPage: (workspaceId: string, serverId: string, cursor?: string) =>
      load(workspaceId, serverId, { singlePage: true, ...(cursor && { cursor }) }),
    // Empty paging sets no single-page limit, and the caller gets the tools without the rest of
    // the record.
    discoverMcpTools: async (workspaceId: string, serverId: string) =>
      (await load(workspaceId, serverId, {})).tools,
  };
}

export interface OrchestrationRunPorts extends RunStartPorts, LaunchPorts {
  readonly localMcp?: LocalMcpPorts | undefined;
}

/** Orchestrations as pages edit, keep and run them. It holds no data of its own: the control plane has it all. */
export function createDesktopOrchestrationService(
  client: ControlPlaneClient,
  identity: ScopeIdentity,
  runs: OrchestrationRunPorts,
  discoverMcpTools?: DiscoverMcpTools,
) {
  const scope = orchestrationScope(client, identity);
  // One instance is shared by starts, following and launches, so they work with the same local
  // runs. It takes anyContext because its work goes on in the background, across workspaces.
  const localRuns = localMcpRuns(scope.anyContext, runs.localMcp);
  return {
    ...definitionOperations(scope),
    ...lifecycleOperations(scope),
    ...collectionOperations(scope),
    ...templateOperations(scope),
    ...governanceOperations(scope),
    ...assistantOperations(scope, runs.executionOrigin),
    ...runStarts(scope, runs, localRuns),
    ...runFollowing(scope, localRuns),
    serveLocalMcpCalls: (workspaceId: string) => localRuns.serveLocalMcpCalls(workspaceId),
    ...workbenchLaunches(scope, runs, localRuns),
    ...mcpToolOperations(discoverMcpTools),
  };
}

export type DesktopOrchestrationService = ReturnType<typeof createDesktopOrchestrationService>;
