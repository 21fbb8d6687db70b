/*
 * Builds the connectors service from the host's parts, and the port through which orchestration
 * calls local MCP servers. Both need the bundled script runtime for local servers: without it,
 * local discovery yields nothing and no port is created. Optional parts are looked up on the host
 * when they are called for, so they needn't exist when the service is built.
 */
import path from "node:path";
import { builtinIdOf, isStdioMcpServer } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { ControlPlaneFailure, isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { OrchestrationLocalMcpPort } from "../../main/connectors/ports.ts";
import {
  createDesktopConnectorsService,
  type DesktopConnectorsService,
} from "../../main/connectors/service.ts";
import { hostProgramResources } from "../hostProgram/tokens.ts";
import { findOnSearchPath } from "../processes/searchPath.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { OrchestrationLocalMcpInvoker } from "./localMcpInvoker.ts";
import type { LocalServerOptions } from "./localServers.ts";
import { localConnections, managedAuthorization } from "./tokens.ts";
import { connectorToolDiscovery, DesktopLocalMcpToolDiscovery } from "./toolDiscovery.ts";

/** Nothing without a verified script runtime. */
async function localServerOptions(host: DesktopHost): Promise<LocalServerOptions | undefined> {
  const { resourcesRoot, requesterV2AgenticNode: node } = await host.use(hostProgramResources).load();
  return (
    node && {
      nodeExecutable: node.path,
      builtinServerEntry: path.join(resourcesRoot, "agentic-cli/dist/mcp/builtin-server.js"),
      workDirectory: host.shell.application.paths.userData,
    }
  );
}

export function createConnectorsService(host: DesktopHost): DesktopConnectorsService {
  const { client, service: identity } = host.use(desktopAuth);
  const { environment } = host;
  const workDirectory = host.shell.application.paths.userData;
  return createDesktopConnectorsService({
    client,
    identity,
    environment,
    // Gives undefined when the host has no local connections.
    localConnections: async () => host.find(localConnections)?.load(),
    closeLoginBrowser: () =>
      void host.find(managedAuthorization)?.ifLoaded((authorization) => authorization.closeIsolated()),
    discoverConnectorTools: connectorToolDiscovery({ workDirectory, environment, fetchImpl: fetch }),
    async localDiscovery() {
      // The runtime is asked for on each call, and a new discovery object is made from the answer.
      const options = await localServerOptions(host);
      return options && new DesktopLocalMcpToolDiscovery(options);
    },
  });
}

export async function createLocalMcpPort(
  host: DesktopHost,
  service: Pick<DesktopConnectorsService, "resolveLocalOrchestrationMcpServer">,
): Promise<OrchestrationLocalMcpPort | undefined> {
  // Settled once, when the port is created; prepare reuses these options for every invoker.
  const options = await localServerOptions(host);
  if (!options) return undefined;
  return {
    async canCall(workspaceId, serverId) {
      try {
        const server = await service.resolveLocalOrchestrationMcpServer(workspaceId, serverId);
        // A server that isn't started as a local process, or is built in, needs no program from
        // the user's machine, so it's enough that it could be resolved. For the others the command
        // must be on the search path of the host's environment.
        if (!isStdioMcpServer(server) || builtinIdOf(server) !== undefined) return true;
        return (await findOnSearchPath(server.command, host.environment)) !== undefined;
      } catch (failure) {
        // A lost connection or a control plane error says nothing about the server itself, so it's
        // passed on. Answering false would make a brief outage look like a server that can't be
        // called. Other failures do count as no.
        if (isNetworkConnectionFailure(failure) || failure instanceof ControlPlaneFailure) throw failure;
        return false;
      }
    },
    async prepare(workspaceId, serverId, tool, args) {
      // Resolves the server afresh and doesn't rely on an earlier canCall, since its configuration
      // may have changed in between.
      const server = await service.resolveLocalOrchestrationMcpServer(workspaceId, serverId);
      const invoker = new OrchestrationLocalMcpInvoker({ ...options, environment: host.environment });
      return invoker.prepare(server, tool, args);
    },
  };
}
