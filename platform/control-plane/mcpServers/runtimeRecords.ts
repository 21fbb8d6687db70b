import { TRAIN_COMMAND } from "@corvane/client-sdk/connectors/catalog.ts";
import type { McpRuntimeRecord } from "@corvane/client-sdk/connectors/records.ts";
import {
  forActor,
  workbenchMcpRuntimeConfig,
  type McpServerRuntimeConfig,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { WorkerProfile } from "../executions/services.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { memberKeys } from "./memberKeys.ts";
import { findActiveServer, secretKeys, storedValues, type Server, type Values } from "./store.ts";

const isPersonal = (server: Server): boolean =>
  server.credentialMode === "PERSONAL" && secretKeys(server).length > 0;

function valuesFor(plane: ControlPlane, server: Server, actorId: string): Values {
  const values = storedValues(plane, server);
  if (!isPersonal(server) || server.ownerActorId === actorId) return values;
  const own = memberKeys(plane, server, actorId);
  if (!own) throw new ApiError(409, "RUDUZOROR_MCP_USER_KEY_REQUIRED");
  return { ...values, ...own };
}

/** The server with the secrets that this member works with. */
export function runtimeRecordOf(plane: ControlPlane, server: Server, actorId: string): McpRuntimeRecord {
  const resolvedEnvironment = valuesFor(plane, server, actorId);
  const references = Object.entries(server.environmentReferences);
  return {
    id: server.id,
    version: server.version,
    name: server.name,
    catalogId: server.catalogId,
    transport: server.transport,
    command: server.command,
    arguments: server.arguments,
    environmentReferences: Object.fromEntries(
      references.filter(([key]) => !Object.hasOwn(resolvedEnvironment, key)),
    ),
    timeoutMs: server.timeoutMs,
    disabled: server.disabled,
    disabledTools: server.disabledTools,
    autoApprove: server.autoApprove,
    literalHeaders: server.literalHeaders,
    authorActorId: server.authorActorId ?? server.ownerActorId,
    resolvedEnvironment,
  };
}

/** The servers of a queued execution. One that was switched off or removed meanwhile is left out. */
export function executionServers(
  plane: ControlPlane,
  execution: ExecutionRecord,
  { mcpServerIds = [] }: WorkerProfile,
): McpServerRuntimeConfig[] {
  return mcpServerIds.flatMap((id) => {
    const server = findActiveServer(plane, execution, id);
    if (!server || server.disabled) return [];
    if (server.command === TRAIN_COMMAND) throw new Error("RUDUZOROR_MCP_HOST_REQUIRED");
    const record = runtimeRecordOf(plane, server, execution.requesterId);
    // Only the desktop's own process has the variables that references name.
    if (Object.keys(record.environmentReferences).length)
      throw new Error("EXECUTION_MCP_WORKBENCH_CONFIGURATION_REQUIRED");
    const config = forActor(workbenchMcpRuntimeConfig(record, {}), record, execution.requesterId);
    return isPersonal(server) ? { ...config, _meta: { ...config._meta, "corvane/ownKey": true } } : config;
  });
}
