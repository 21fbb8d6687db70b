import { mcpServerSchema } from "@corvane/client-sdk/agents/schemas.ts";
import { maskedSecretReference, type McpServerRecord } from "@corvane/client-sdk/agents/workers.ts";
import { TRAIN_CATALOG_ID, TRAIN_COMMAND } from "@corvane/client-sdk/connectors/catalog.ts";
import { mcpServerOperations } from "@corvane/client-sdk/controlPlane/operations/mcpServers.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { isRecord, ownValue, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Member } from "../agents/services.ts";
import { controlPlaneModule } from "../module.ts";
import { archiveServer } from "./bindings.ts";
import { createConnector } from "./connectorEdits.ts";
import {
  describeServer,
  isVisibleTo,
  mayEdit,
  mcpServerRecords,
  serverInvalid,
  updateServer,
  type Server,
  type Values,
} from "./store.ts";

/** The servers that a member may bind agents to: the workspace's, and the member's own connectors. */

const viewOf = (member: Member, server: Server): McpServerRecord => ({
  id: server.id,
  version: server.version,
  name: server.name,
  catalogId: server.catalogId,
  transport: server.transport,
  command: server.command,
  arguments: server.arguments,
  environmentReferences: Object.fromEntries(
    Object.keys(server.environmentReferences).map((key) => [key, maskedSecretReference]),
  ),
  timeoutMs: server.timeoutMs,
  ownerActorId: server.ownerActorId,
  lifecycle: server.lifecycle,
  // A member's own connector is edited as a connector.
  canManage: !server.isPrivate && mayEdit(member, server),
});

/** A masked reference keeps the stored one. */
function parseServer(body: unknown, stored: Values = {}) {
  const transport = isRecord(body) ? (body["transport"] as string | undefined) : undefined;
  const server = tryParse(mcpServerSchema(transport, true), body);
  if (!server) throw serverInvalid();
  const references = Object.entries(server.environmentReferences).map(([key, value]) => {
    const reference = value === maskedSecretReference ? ownValue(stored, key) : value;
    if (reference === undefined) throw serverInvalid();
    return [key, reference] as const;
  });
  return { ...server, environmentReferences: Object.fromEntries(references) };
}

export const mcpServers = controlPlaneModule({
  name: "mcpServers",
  operations: mcpServerOperations,
  migrations: { "create-mcp-servers": mcpServerRecords.createTable() },
  audits: {
    registerMcpServerV1: { action: "mcp-server.registered", targetType: "mcp-server", riskLevel: "MEDIUM" },
    updateMcpServerV1: {
      action: "mcp-server.updated",
      targetType: "mcp-server",
      target: "serverId",
      shows: ["name", "command"],
      state: describeServer,
      riskLevel: "MEDIUM",
    },
    archiveMcpServerV1: { action: "mcp-server.archived", targetType: "mcp-server", target: "serverId" },
  },
  handlers: (plane) => ({
    listMcpServersV1: (caller, _tenant, _workspace, includeArchived) =>
      mcpServerRecords
        .list(plane, caller, { where: { lifecycle: includeArchived === "true" ? undefined : "ACTIVE" } })
        .filter((server) => isVisibleTo(caller, server))
        .map((server) => viewOf(caller, server)),
    registerMcpServerV1(caller, _tenant, _workspace, body) {
      // It is installed on one member's desktop, and so is no server of the workspace.
      if (valueAt(body, "catalogId") === TRAIN_CATALOG_ID && valueAt(body, "command") === TRAIN_COMMAND)
        return viewOf(caller, createConnector(plane, caller, body));
      const fields = { ...parseServer(body), ownerActorId: caller.actorId, lifecycle: "ACTIVE" } as const;
      return viewOf(caller, mcpServerRecords.create(plane, caller, "McpServerRegistered", fields));
    },
    updateMcpServerV1: (caller, _tenant, _workspace, id, tag, body) =>
      viewOf(
        caller,
        updateServer(plane, caller, { id, tag, eventType: "McpServerUpdated" }, (current) => {
          if (current.isPrivate) throw serverInvalid();
          return parseServer(body, current.environmentReferences);
        }),
      ),
    archiveMcpServerV1: (caller, _tenant, _workspace, id, tag) =>
      viewOf(caller, archiveServer(plane, caller, id, tag)),
  }),
});
