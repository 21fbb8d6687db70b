import { mcpServerSchema } from "@corvane/client-sdk/agents/schemas.ts";
import { MASKED_SECRET_REFERENCE, type McpServerRecord } from "@corvane/client-sdk/agents/workers.ts";
import { mcpServerOperations } from "@corvane/client-sdk/controlPlane/operations/mcpServers.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { ownsOrAdministers } from "../agents/permissions.ts";
import type { Member } from "../agents/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { recordTable, type StoredRecord } from "../storage/records.ts";

/** The tool servers that a workspace's agents may be bound to. They are only recorded here, never started. */

type ServerFields = Omit<McpServerRecord, "id" | "version" | "canManage">;

export const mcpServerRecords = recordTable<ServerFields>({
  name: "mcp_servers",
  aggregateType: "mcp_server",
  notFoundCode: "MCP_SERVER_NOT_FOUND",
  conflictCode: "RUDUZOROR_MCP_VERSION_CONFLICT",
});

const invalid = () => new ApiError(400, "RUDUZOROR_MCP_INVALID");

export function requireBindableServer(plane: ControlPlane, member: Member, id: string): void {
  if (mcpServerRecords.find(plane, member, id)?.lifecycle !== "ACTIVE")
    throw new ApiError(404, "MCP_SERVER_NOT_FOUND");
}

const viewOf = (member: Member, server: StoredRecord<ServerFields>): McpServerRecord => ({
  ...server,
  environmentReferences: Object.fromEntries(
    Object.keys(server.environmentReferences).map((key) => [key, MASKED_SECRET_REFERENCE]),
  ),
  canManage: ownsOrAdministers(member, server.ownerActorId),
});

/** A masked reference keeps the stored one. */
function parseServer(body: unknown, stored: ServerFields["environmentReferences"] = {}) {
  const transport = isRecord(body) ? (body["transport"] as string | undefined) : undefined;
  const server = tryParse(mcpServerSchema(transport, true), body);
  if (!server) throw invalid();
  const references = Object.entries(server.environmentReferences).map(([key, value]) => {
    const reference = value === MASKED_SECRET_REFERENCE ? stored[key] : value;
    if (reference === undefined) throw invalid();
    return [key, reference] as const;
  });
  return { ...server, environmentReferences: Object.fromEntries(references) };
}

export const mcpServers = controlPlaneModule({
  name: "mcpServers",
  operations: mcpServerOperations,
  migrations: { "create-mcp-servers": mcpServerRecords.createTable() },
  handlers: (plane) => {
    const change = (
      member: Member,
      id: string,
      tag: string,
      eventType: string,
      fieldsOf: (current: ServerFields) => Partial<ServerFields>,
    ) => {
      const current = mcpServerRecords.get(plane, member, id.toLowerCase());
      if (!ownsOrAdministers(member, current.ownerActorId))
        throw new ApiError(403, "RUDUZOROR_MCP_ACCESS_DENIED");
      return viewOf(
        member,
        mcpServerRecords.update(plane, member, { id: current.id, tag, eventType }, fieldsOf),
      );
    };
    return {
      listMcpServersV1: (caller, _tenant, _workspace, includeArchived) =>
        mcpServerRecords
          .list(plane, caller, { where: { lifecycle: includeArchived === "true" ? undefined : "ACTIVE" } })
          .map((server) => viewOf(caller, server)),
      registerMcpServerV1(caller, _tenant, _workspace, body) {
        const fields: ServerFields = {
          ...parseServer(body),
          ownerActorId: caller.actorId,
          lifecycle: "ACTIVE",
        };
        return viewOf(caller, mcpServerRecords.create(plane, caller, "McpServerRegistered", fields));
      },
      updateMcpServerV1: (caller, _tenant, _workspace, id, tag, body) =>
        change(caller, id, tag, "McpServerUpdated", (current) =>
          parseServer(body, current.environmentReferences),
        ),
      archiveMcpServerV1: (caller, _tenant, _workspace, id, tag) =>
        change(caller, id, tag, "McpServerArchived", () => ({ lifecycle: "ARCHIVED" })),
    };
  },
});
