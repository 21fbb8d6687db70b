/*
 * Declares the control plane requests for MCP connectors, their tool snapshots and runtime
 * configuration, a digital employee's MCP bindings, and workspace connections. Each entry joins a
 * method and path with the parameters it takes, then chains what differs, such as a timeout, a
 * body limit or a result type. Updating and unbinding a connector take an entity tag, so a caller
 * must have one at hand. Connector input is described by a type alone, while snapshots and
 * employee requests pass a schema.
 */
import * as z from "zod/mini";
import { employeeMcpRequestSchema, type EmployeeMcpBinding } from "../../connectors/employeeMcp.ts";
import { MAX_MCP_TOOLS } from "../../connectors/input.ts";
import type { McpConnectorInput, McpConnectorRecord, McpToolSnapshot } from "../../connectors/records.ts";
import { list } from "../../validation/schemas.ts";
import { body, entityTag, header, operation, query } from "../operation.ts";
import { workspace, WORKSPACE } from "./agents.ts";

const CONNECTORS = `${WORKSPACE}/mcp-connectors` as const;
const CONNECTIONS = `${WORKSPACE}/mcp-connections` as const;
const MANAGED_TIMEOUT_MS = 90_000;

/**
 * `as const` keeps the literal parameter names in the type; a plain array would spread as
 * arbitrary strings. "serverId" matches the `{serverId}` placeholder, so rename both together.
 */
const connector = [...workspace, "serverId"] as const;

/**
 * Built on first use because of `z.lazy`. Parsing drops tool fields other than these four, while
 * `inputSchema` keeps whatever keys and values it has.
 */
const snapshotBody = z.lazy(() =>
  z.object({
    tools: list(
      z.object({
        name: z.string(),
        title: z.string(),
        description: z.string(),
        inputSchema: z.record(z.string(), z.unknown()),
      }),
      MAX_MCP_TOOLS,
    ),
  }),
);

/** With an "agentId" an operation works on that agent's connectors, and else on the caller's own. */
export const mcpConnectorOperations = {
  listMcpConnectorsV1: operation(`GET ${CONNECTORS}`, ...workspace, "agentId").returns<
    readonly McpConnectorRecord[]
  >(),
  createMcpConnectorV1: operation(`POST ${CONNECTORS}`, ...workspace, "agentId", body<McpConnectorInput>())
    .creates()
    .confidential()
    .returns<McpConnectorRecord>(),
  updateMcpConnectorV1: operation(
    `PUT ${CONNECTORS}/{serverId}`,
    ...connector,
    "agentId",
    entityTag,
    body<McpConnectorInput>(),
  ).returns<McpConnectorRecord>(),
  /** Takes it from the agent; without one, removes it altogether. */
  unbindMcpConnectorV1: operation(`POST ${CONNECTORS}/{serverId}:unbind`, ...connector, "agentId", entityTag),
  getMcpToolSnapshotV1: operation(
    `GET ${CONNECTORS}/{serverId}/tools`,
    ...connector,
    "agentId",
  ).returns<McpToolSnapshot>(),
  saveMcpToolSnapshotV1: operation(
    `PUT ${CONNECTORS}/{serverId}/tools`,
    ...connector,
    "agentId",
    body(snapshotBody),
  ).maxBody(16 * 1024 * 1024),
  /** The entity tag is the version of the squad or supervisor through which the agent is reached. */
  resolveMcpRuntimeConfigV1: operation(
    `POST ${CONNECTORS}/{serverId}/runtime-config`,
    ...connector,
    query<{
      /**
       * Under `exactOptionalPropertyTypes`, this and `automationRunId` may be passed as an
       * explicit undefined, whereas `squadId` and `rootWorkerId` must be left out instead.
       */
      agentId?: string | undefined;
      squadId?: string;
      rootWorkerId?: string;
      automationRunId?: string | undefined;
    }>(),
    header<string | undefined>("If-Match"),
  )
    .timeout(15_000)
    .returns<unknown>(),
  executeEmployeeMcpV1: operation(
    `POST ${WORKSPACE}/digital-employees/{employeeId}/mcp`,
    ...workspace,
    "employeeId",
    body(employeeMcpRequestSchema),
  ).returns<readonly EmployeeMcpBinding[]>(),
  listMcpConnectionsV1: operation(`GET ${CONNECTIONS}`, ...workspace)
    .timeout(MANAGED_TIMEOUT_MS)
    .returns<unknown>(),
  /** "start" takes a provider's id; "poll" and "disconnect" a connection's. */
  operateMcpConnectionV1: operation(`POST ${CONNECTIONS}/{id}/{operation}`, ...workspace, "id", "operation")
    .timeout(MANAGED_TIMEOUT_MS)
    .returns<unknown>(),
};
