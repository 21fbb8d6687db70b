/*
 * Declares how a workspace's MCP servers are listed, registered, updated and archived, each change
 * returning a server record.
 */
import type { McpServerInput, McpServerRecord } from "../../agents/workers.ts";
import { body, entityTag, operation } from "../operation.ts";
import { workspace, WORKSPACE } from "./agents.ts";

const SERVERS = `${WORKSPACE}/mcp-servers` as const;
/**
 * Update and archive spread this, so both take the entity tag as well as the id. Registering
 * spreads only `workspace`, since it names no existing server.
 */
const server = [...workspace, "serverId", entityTag] as const;

export const mcpServerOperations = {
  listMcpServersV1: operation(`GET ${SERVERS}`, ...workspace, "includeArchived").returns<
    readonly McpServerRecord[]
  >(),
  registerMcpServerV1: operation(`POST ${SERVERS}`, ...workspace, body<McpServerInput>())
    .creates()
    .confidential()
    .returns<McpServerRecord>(),
  updateMcpServerV1: operation(
    `PUT ${SERVERS}/{serverId}`,
    ...server,
    body<McpServerInput>(),
  ).returns<McpServerRecord>(),
  archiveMcpServerV1: operation(`POST ${SERVERS}/{serverId}:archive`, ...server).returns<McpServerRecord>(),
};
