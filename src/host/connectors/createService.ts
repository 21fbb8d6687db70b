import path from "node:path";
import {
  createDesktopConnectorsService,
  type DesktopConnectorsService,
} from "../../main/connectors/service.ts";
import { hostProgramResources } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { localConnections } from "./tokens.ts";
import { connectorToolDiscovery, DesktopLocalMcpToolDiscovery } from "./toolDiscovery.ts";

export function createConnectorsService(host: DesktopHost): DesktopConnectorsService {
  const { client, service: identity } = host.use(desktopAuth);
  const { environment } = host;
  const workDirectory = host.shell.application.paths.userData;
  return createDesktopConnectorsService({
    client,
    identity,
    environment,
    localConnections: async () => host.find(localConnections)?.load(),
    discoverConnectorTools: connectorToolDiscovery({ workDirectory, environment, fetchImpl: fetch }),
    async localDiscovery() {
      const { resourcesRoot, requesterV2AgenticNode: node } = await host.use(hostProgramResources).load();
      const builtinServerEntry = path.join(resourcesRoot, "agentic-cli/dist/mcp/builtin-server.js");
      return (
        node &&
        new DesktopLocalMcpToolDiscovery({ nodeExecutable: node.path, builtinServerEntry, workDirectory })
      );
    },
  });
}
