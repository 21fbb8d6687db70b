/*
 * Builds the object that lists, saves, unbinds and queries MCP connectors in a workspace. The
 * methods written here resolve the workspace id to a scope holding tenant, bearer and role, then
 * use a repository or client call made for that one request, so no scope outlives it. An agent id
 * switches the same methods from the user's own connectors to that agent's. Connectors held on
 * this computer take part in the user's own list and in changes to the user's existing connectors.
 */
import { TRAIN_COMMAND } from "@corvane/client-sdk/connectors/catalog.ts";
import { validateEmployeeMcpRequest } from "@corvane/client-sdk/connectors/employeeMcp.ts";
import { validateMcpConnectorInput } from "@corvane/client-sdk/connectors/input.ts";
import {
  canConfigurePersonalMcp,
  type McpConnectorRecord,
  type McpConnectorVersion,
} from "@corvane/client-sdk/connectors/records.ts";
import { createMcpRepository } from "@corvane/client-sdk/connectors/repository.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { requireSkillIds, skillScope, type SkillServiceScope } from "../skills/scope.ts";
import { ACCESS_DENIED, ownerOf, type ConnectorsContext } from "./context.ts";
import { toolDiscovery, type DiscoveryPorts } from "./discovery.ts";
import { readLocalCliToolSettings, ZSXQ_CONNECTOR } from "./localCliToolSettings.ts";
import { managedConnections } from "./managedConnections.ts";
import { serverResolution } from "./resolution.ts";

export interface ConnectorsServiceOptions extends Omit<ConnectorsContext, "scope">, DiscoveryPorts {
  readonly identity: ScopeIdentity & Pick<DesktopAuthService, "readWithAccessToken">;
}

/** MCP connectors: the user's own and, with an agent id, that agent's. */
export function createDesktopConnectorsService(options: ConnectorsServiceOptions) {
  const { client, identity, localConnections } = options;
  const scopeOf = skillScope(identity);
  const context: ConnectorsContext = { ...options, scope: scopeOf };

  function repository({ tenantId, workspaceId, bearer }: SkillServiceScope, agentId: string | undefined) {
    // An empty id would be left out of the request, which then means the user's own list.
    if (agentId !== undefined) requireSkillIds(agentId);
    return createMcpRepository(client, tenantId, workspaceId, bearer, agentId);
  }

  // Later keys win in an object literal, so a method written below would replace a spread one of
  // the same name.
  return {
    ...managedConnections(context),
    ...serverResolution(context),
    discoverMcpTools: toolDiscovery(context, options),

    async listMcpConnectors(workspaceId: string, agentId?: string): Promise<readonly McpConnectorRecord[]> {
      requireSkillIds(workspaceId);
      return identity.readWithAccessToken(async (bearer) => {
        const scope = await scopeOf(workspaceId, bearer);
        // Undefined for an agent's list, which also skips the extra local rows further down.
        const local = agentId === undefined ? await localConnections() : undefined;
        /** What is installed on another computer can't be used here. */
        async function asUsableHere(record: McpConnectorRecord): Promise<McpConnectorRecord> {
          if (agentId !== undefined || record.command !== TRAIN_COMMAND) return record;
          // A failed lookup counts the same as a missing one: the record loses its USE action, but
          // the rest of the list still loads.
          const server = await local?.resolveTrain(ownerOf(scope), record.id).catch(() => undefined);
          if (server) return record;
          // The record stays visible with its other actions: ["USE", "X"] becomes ["X"], on a
          // copy.
          return { ...record, allowedActions: record.allowedActions.filter((action) => action !== "USE") };
        }
        // Both sources load at once, and a failure of either fails the list. Without local
        // connections the second result is undefined, hence the default.
        const [records, connections = []] = await Promise.all([
          repository(scope, agentId)
            .load()
            .then((loaded) => Promise.all(loaded.map(asUsableHere))),
          local?.workbenchConnectors(ownerOf(scope)),
        ]);
        return [...records, ...connections];
      });
    },

    async saveMcpConnector(
      workspaceId: string,
      connector: unknown,
      current?: McpConnectorVersion,
      agentId?: string,
    ): Promise<McpConnectorRecord> {
      // Just an update of the user's own connector can end in local tool settings. A new
      // connector, or an agent's, goes to the repository.
      const isOwnChange = current !== undefined && agentId === undefined;
      const input =
        isOwnChange && valueAt(connector, "command") === ZSXQ_CONNECTOR.command
          ? readLocalCliToolSettings(connector)
          : validateMcpConnectorInput(connector, current !== undefined);
      // Input is validated before the scope is resolved, so malformed input fails early.
      const scope = await scopeOf(workspaceId);
      if (isOwnChange) {
        // Must come before saveToolSettings, so that a refused role changes nothing locally.
        if (!canConfigurePersonalMcp(scope.role)) throw new Error(ACCESS_DENIED);
        const saved = await (await localConnections())?.saveToolSettings(ownerOf(scope), input, current);
        // No result, also when there are no local connections, means the change belongs to the
        // repository.
        if (saved) return saved;
      }
      return repository(scope, agentId).save(input, current);
    },

    async unbindMcpConnector(workspaceId: string, current: McpConnectorVersion, agentId?: string) {
      await repository(await scopeOf(workspaceId), agentId).unbind(current);
    },

    loadMcpToolSnapshot: async (workspaceId: string, id: string, agentId?: string) =>
      repository(await scopeOf(workspaceId), agentId).loadToolSnapshot(id),

    async employeeMcp(workspaceId: string, employeeId: string, request: unknown) {
      const valid = validateEmployeeMcpRequest(request);
      const { tenantId, bearer } = await scopeOf(workspaceId);
      requireSkillIds(employeeId);
      return client.executeEmployeeMcpV1(tenantId, workspaceId, employeeId, valid, bearer);
    },
  };
}

export type DesktopConnectorsService = ReturnType<typeof createDesktopConnectorsService>;
