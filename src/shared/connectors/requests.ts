import type { EmployeeMcpBinding, EmployeeMcpRequest } from "@corvane/client-sdk/connectors/employeeMcp.ts";
import type { ManagedConnectionView } from "@corvane/client-sdk/connectors/managed.ts";
import type {
  McpConnectorInput,
  McpConnectorRecord,
  McpConnectorVersion,
  McpToolDiscovery,
  McpToolSnapshot,
} from "@corvane/client-sdk/connectors/records.ts";
import { hasExactKeys, isCount, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import {
  oneOf,
  optional,
  parsed,
  request,
  requestGroup,
  sentAs,
  text,
  uncheckedRecord,
} from "../ipc/contract.ts";

function readMcpConnectorVersion(value: unknown): McpConnectorVersion {
  if (isRecord(value) && hasExactKeys(value, ["id", "version"])) {
    const { id, version } = value;
    if (isString(id) && /^[0-9a-f-]{36}$/i.test(id) && isCount(version)) return { id, version };
  }
  throw new Error("IPC_PAYLOAD_INVALID");
}

const versionOf = ({ id, version }: McpConnectorVersion): McpConnectorVersion => ({ id, version });

const workspace = text("workspaceId");
const agent = optional(text("agentId"));
const current = parsed("current", readMcpConnectorVersion);

export const connectorsRequests = requestGroup("skills", {
  managedMcp: request(
    workspace,
    oneOf("operation", ["list", "start", "poll", "disconnect"]),
    optional(parsed("id", (id) => (isString(id) ? id : undefined))),
  )
    .as("mcp-managed")
    .returns<readonly ManagedConnectionView[]>(),
  employeeMcp: request(workspace, text("employeeId"), uncheckedRecord<EmployeeMcpRequest>("request")).returns<
    readonly EmployeeMcpBinding[]
  >(),
  listMcpConnectors: request(workspace, agent).as("mcp-list").returns<readonly McpConnectorRecord[]>(),
  discoverMcpTools: request(workspace, text("id"), agent).as("mcp-discover").returns<McpToolDiscovery>(),
  loadMcpToolSnapshot: request(workspace, text("id"), agent)
    .as("mcp-tool-snapshot")
    .returns<McpToolSnapshot>(),
  saveMcpConnector: request(
    workspace,
    uncheckedRecord<McpConnectorInput>("connector"),
    sentAs(
      (given: McpConnectorVersion | null | undefined) => (given ? versionOf(given) : undefined),
      optional(current),
    ),
    agent,
  )
    .as("mcp-save")
    .returns<McpConnectorRecord>(),
  unbindMcpConnector: request(workspace, sentAs(versionOf, current), agent).as("mcp-unbind"),
});
