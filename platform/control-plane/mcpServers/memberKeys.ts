import type { EmployeeMcpBinding, EmployeeMcpRequest } from "@corvane/client-sdk/connectors/employeeMcp.ts";
import { findMcpCatalogDefinition } from "@corvane/client-sdk/connectors/catalog.ts";
import { hasExactKeys } from "@corvane/client-sdk/validation/values.ts";
import { requireEmployee } from "../agents/access.ts";
import type { Member } from "../agents/services.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { allRows, fragment, runStatement } from "../storage/fragments.ts";
import { openSecret, sealSecret } from "../storage/sealedSecrets.ts";
import { serversOf } from "./bindings.ts";
import {
  mayEdit,
  secretKeys,
  serverNotFound,
  targetOf,
  updateServer,
  type Server,
  type Values,
} from "./store.ts";

/** The secrets that members bring themselves to a digital employee's connector. */

export const memberKeysMigration = `
  CREATE TABLE mcp_member_keys (
    server_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    target TEXT NOT NULL,
    sealed TEXT NOT NULL,
    PRIMARY KEY (server_id, actor_id)
  ) STRICT`;

/** Nobody else may use them, and their owner can't take them back any more. */
export const formerMemberKeysMigration = `
  CREATE TRIGGER mcp_keys_of_former_member AFTER DELETE ON memberships BEGIN
    DELETE FROM mcp_member_keys WHERE workspace_id = OLD.workspace_id AND actor_id = OLD.actor_id;
  END`;

const contextOf = (server: Server, actorId: string) => `mcp-member-keys:${server.id}:${actorId}`;

/** Nothing once the owner has pointed the server elsewhere: a key goes only where its member sent it. */
export function memberKeys(plane: ControlPlane, server: Server, actorId: string): Values | undefined {
  const [row] = allRows(
    plane,
    fragment`SELECT sealed FROM mcp_member_keys
      WHERE server_id = ${server.id} AND actor_id = ${actorId} AND target = ${targetOf(plane, server)}`,
  );
  return row && (JSON.parse(openSecret(plane, contextOf(server, actorId), String(row["sealed"]))) as Values);
}

function saveKeys(
  plane: ControlPlane,
  { actorId, workspaceId }: Member,
  server: Server,
  given: Values,
): void {
  if (!hasExactKeys(given, secretKeys(server))) throw new ApiError(400, "RUDUZOROR_MCP_VALUE_REQUIRED");
  const fields = findMcpCatalogDefinition(server.catalogId)?.fields;
  const values = Object.entries(given).map(([key, value]) => {
    const prefix = fields?.find((field) => field.key === key)?.prefix ?? "";
    return [key, value.startsWith(prefix) ? value : prefix + value];
  });
  const sealed = sealSecret(plane, contextOf(server, actorId), JSON.stringify(Object.fromEntries(values)));
  runStatement(
    plane,
    fragment`INSERT OR REPLACE INTO mcp_member_keys (server_id, actor_id, workspace_id, target, sealed)
      VALUES (${server.id}, ${actorId}, ${workspaceId}, ${targetOf(plane, server)}, ${sealed})`,
  );
}

export function executeEmployeeMcp(
  plane: ControlPlane,
  member: Member,
  employeeId: string,
  request: EmployeeMcpRequest,
): EmployeeMcpBinding[] {
  const employee = requireEmployee(plane, member, employeeId, request.action === "list" ? "VIEW" : "USE");
  if (request.action !== "list") {
    const server = serversOf(plane, employee).find(({ id }) => id === request.serverId.toLowerCase());
    if (!server) throw serverNotFound();
    if (request.action === "saveKeys") saveKeys(plane, member, server, request.values);
    else if (request.action === "clearKeys") {
      runStatement(
        plane,
        fragment`DELETE FROM mcp_member_keys WHERE server_id = ${server.id} AND actor_id = ${member.actorId}`,
      );
    } else {
      const write = { id: server.id, tag: null, eventType: "McpServerUpdated" };
      updateServer(plane, member, write, () => ({ credentialMode: request.mode }));
    }
  }
  return serversOf(plane, employee).map((server) => ({
    serverId: server.id,
    name: server.name,
    catalogId: server.catalogId,
    credentialMode: server.credentialMode ?? "SHARED",
    keys: secretKeys(server),
    hasOwnKeys:
      server.ownerActorId === member.actorId || memberKeys(plane, server, member.actorId) !== undefined,
    canManage: mayEdit(member, server),
  }));
}
