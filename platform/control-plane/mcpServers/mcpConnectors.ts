import type { InvocationContext, WorkerAction } from "@corvane/client-sdk/agents/workers.ts";
import {
  STORED_VALUE_REFERENCE,
  type McpConnectorRecord,
  type McpToolSnapshot,
} from "@corvane/client-sdk/connectors/records.ts";
import { mcpConnectorOperations } from "@corvane/client-sdk/controlPlane/operations/mcpConnectors.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { entityTagVersion } from "@corvane/client-sdk/validation/schemas.ts";
import { requireInvokable, requireWorker } from "../agents/access.ts";
import { workersWithServers, type Member, type Worker } from "../agents/services.ts";
import { executionResources } from "../executions/services.ts";
import type { OperationAudit } from "../governance/auditedOperations.ts";
import { controlPlaneModule, requireVersion, type ControlPlane } from "../module.ts";
import { provide } from "../services.ts";
import { allRows, fragment, runStatement } from "../storage/fragments.ts";
import { archiveServer, isBound, serversOf, setBound } from "./bindings.ts";
import { createConnector, updateConnector } from "./connectorEdits.ts";
import { placeExistingServers } from "./existingPlacements.ts";
import { executeEmployeeMcp, formerMemberKeysMigration, memberKeysMigration } from "./memberKeys.ts";
import { placementsMigration } from "./placements.ts";
import { agreedUseOf, executionServers, runtimeRecordOf } from "./runtimeRecords.ts";
import { standInAccounts, standInRoutes } from "./standInAccounts.ts";
import {
  describeServer,
  findActiveServer,
  hasNoOwner,
  listOwnServers,
  listServersOfFormerMembers,
  mayEdit,
  mayStop,
  ownerNameOf,
  serverDenied,
  serverInvalid,
  serverNotFound,
  settingsOf,
  targetOf,
  type Server,
} from "./store.ts";

/** MCP servers as a member's or an agent's connectors. They are only recorded here, never started. */

const MAX_BINDINGS = 128;

const snapshotsMigration = `
  CREATE TABLE mcp_tool_snapshots (
    server_id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    target TEXT NOT NULL,
    snapshot TEXT NOT NULL
  ) STRICT`;

function viewsOf(plane: ControlPlane, member: Member): (server: Server) => McpConnectorRecord {
  const workers = workersWithServers(plane, member).filter(({ lifecycle }) => lifecycle === "ACTIVE");
  return (server) => {
    const isEditor = mayEdit(member, server);
    const isStoppable = mayStop(plane, member, server);
    const references = Object.keys(server.environmentReferences).map((key) => [key, STORED_VALUE_REFERENCE]);
    return {
      id: server.id,
      version: server.version,
      name: server.name,
      catalogId: server.catalogId,
      transport: server.transport,
      // Some services take their key in the address.
      command:
        isEditor || server.transport === "STDIO" ? server.command : server.command.replace(/[?#].*/, ""),
      arguments: isEditor ? server.arguments : [],
      environmentReferences: isEditor ? server.environmentReferences : Object.fromEntries(references),
      settings: settingsOf(plane, server),
      timeoutMs: server.timeoutMs,
      disabled: server.disabled,
      disabledTools: server.disabledTools,
      autoApprove: server.autoApprove,
      literalHeaders: server.literalHeaders,
      lifecycle: server.lifecycle,
      boundAgentCount: workers.filter((worker) => isBound(worker, server.id)).length,
      ...(hasNoOwner(plane, server) && { formerOwnerName: ownerNameOf(plane, server) }),
      allowedActions: isEditor ? ["READ", "USE", "UPDATE"] : isStoppable ? ["READ", "STOP"] : ["READ", "USE"],
    };
  };
}

function invocationOf(
  { squadId, rootWorkerId }: { readonly squadId?: string; readonly rootWorkerId?: string },
  tag: string,
): InvocationContext | undefined {
  const id = (squadId || rootWorkerId)?.toLowerCase();
  if (!id) return undefined;
  const version = tryParse(entityTagVersion, tag);
  if (version === undefined) throw serverInvalid();
  return squadId ? { squadId: id, squadVersion: version } : { rootWorkerId: id, rootVersion: version };
}

const auditConnector = (change: string): Omit<OperationAudit, "target"> => ({
  action: `mcp-server.${change}`,
  targetType: "mcp-server",
  name: (plane, caller, id) => findActiveServer(plane, caller, id)?.name,
  riskLevel: "MEDIUM",
});

export const mcpConnectors = controlPlaneModule({
  name: "mcpConnectors",
  dependsOn: ["mcpServers", "agents", "orchestrations"],
  operations: mcpConnectorOperations,
  migrations: {
    "create-tool-snapshots": snapshotsMigration,
    "create-member-keys": memberKeysMigration,
    "forget-keys-of-former-members": formerMemberKeysMigration,
    "create-placements": placementsMigration,
    "place-existing-servers": placeExistingServers,
  },
  audits: {
    createMcpConnectorV1: { ...auditConnector("registered"), shows: ["autoApprove"] },
    updateMcpConnectorV1: {
      ...auditConnector("updated"),
      target: "serverId",
      shows: ["command", "autoApprove", "disabledTools", "disabled"],
      state: describeServer,
    },
    unbindMcpConnectorV1: { ...auditConnector("removed"), target: "serverId" },
  },
  provides: [
    provide(executionResources, (plane) => (execution, worker) => ({
      mcpServers: executionServers(plane, execution, worker),
    })),
  ],
  rawRoutes: () => standInRoutes,
  handlers(plane) {
    const accounts = standInAccounts(plane);
    const agentOf = (member: Member, agentId: string, action: WorkerAction) =>
      agentId ? requireWorker(plane, member, agentId, action) : undefined;

    /** One of the worker's servers, or without a worker one of the member's own or one that they may end. */
    function reach(member: Member, id: string, worker: Worker | undefined): Server {
      const server = findActiveServer(plane, member, id);
      if (!server) throw serverNotFound();
      const isReached = worker
        ? isBound(worker, id)
        : server.ownerActorId === member.actorId || mayStop(plane, member, server);
      if (!isReached) throw serverDenied();
      return server;
    }

    return {
      listMcpConnectorsV1(caller, _tenant, _workspace, agentId) {
        const worker = agentOf(caller, agentId, "VIEW");
        const servers = worker
          ? serversOf(plane, worker)
          : [...listOwnServers(plane, caller), ...listServersOfFormerMembers(plane, caller)];
        return servers.map(viewsOf(plane, caller));
      },
      createMcpConnectorV1: (caller, _tenant, _workspace, agentId, body) =>
        plane.transaction(() => {
          const worker = agentOf(caller, agentId, "UPDATE");
          if (worker && worker.configuration.toolServerReferences.length >= MAX_BINDINGS)
            throw serverInvalid();
          const server = createConnector(plane, caller, body);
          if (worker) setBound(plane, caller, worker, server.id, true);
          return viewsOf(plane, caller)(server);
        }),
      updateMcpConnectorV1(caller, _tenant, _workspace, id, agentId, tag, body) {
        reach(caller, id, agentOf(caller, agentId, "VIEW"));
        return viewsOf(plane, caller)(updateConnector(plane, caller, id, tag, body));
      },
      unbindMcpConnectorV1(caller, _tenant, _workspace, id, agentId, tag) {
        const worker = agentOf(caller, agentId, "UPDATE");
        const server = reach(caller, id, worker);
        requireVersion(tag, server.version, "RUDUZOROR_MCP_VERSION_CONFLICT");
        if (worker) setBound(plane, caller, worker, server.id, false);
        else archiveServer(plane, caller, id, tag);
      },
      getMcpToolSnapshotV1(caller, _tenant, _workspace, id, agentId) {
        const server = reach(caller, id, agentOf(caller, agentId, "VIEW"));
        const [row] = allRows(
          plane,
          fragment`SELECT snapshot FROM mcp_tool_snapshots
            WHERE server_id = ${server.id} AND target = ${targetOf(plane, server)}`,
        );
        return row ? (JSON.parse(String(row["snapshot"])) as McpToolSnapshot) : { status: "empty" };
      },
      saveMcpToolSnapshotV1(caller, _tenant, _workspace, id, agentId, { tools }) {
        const server = reach(caller, id, agentOf(caller, agentId, "VIEW"));
        if (!mayEdit(caller, server)) throw serverDenied();
        const discoveredAt = new Date(plane.now()).toISOString();
        const snapshot = JSON.stringify({ status: "ready", tools, discoveredAt } satisfies McpToolSnapshot);
        runStatement(
          plane,
          fragment`INSERT OR REPLACE INTO mcp_tool_snapshots (server_id, workspace_id, target, snapshot)
            VALUES (${server.id}, ${caller.workspaceId}, ${targetOf(plane, server)}, ${snapshot})`,
        );
      },
      resolveMcpRuntimeConfigV1(caller, _tenant, _workspace, id, request, tag) {
        const { agentId, automationRunId = "", ...through } = request;
        const worker = agentId
          ? requireInvokable(plane, caller, agentId, invocationOf(through, tag))
          : undefined;
        const server = reach(caller, id, worker);
        return {
          ...runtimeRecordOf(plane, server, caller.actorId, worker?.id),
          agreedUse: agreedUseOf(plane, server, caller.actorId, automationRunId),
        };
      },
      executeEmployeeMcpV1: (caller, _tenant, _workspace, employeeId, request) =>
        executeEmployeeMcp(plane, caller, employeeId, request),

      listMcpConnectionsV1: accounts.list,
      operateMcpConnectionV1: (caller, _tenant, _workspace, id, operation) =>
        accounts.operate(caller, id, operation),
    };
  },
});
