import { TRAIN_COMMAND } from "@corvane/client-sdk/connectors/catalog.ts";
import {
  forActor,
  targetText,
  type ConnectorUse,
  type OfferedConnectorUse,
} from "@corvane/client-sdk/connectors/agreedUse.ts";
import type { McpRuntimeRecord } from "@corvane/client-sdk/connectors/records.ts";
import {
  needsItsComputer,
  needsStartApproval,
  workbenchMcpRuntimeConfig,
  type McpServerRuntimeConfig,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { connectorAgreements, type WorkerProfile } from "../executions/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { memberKeys } from "./memberKeys.ts";
import { isUsableIn } from "./placements.ts";
import {
  findActiveServer,
  ownerNameOf,
  secretKeys,
  serverDenied,
  serverNotFound,
  storedValues,
  type Server,
  type Values,
} from "./store.ts";

const isPersonal = (server: Server): boolean =>
  server.credentialMode === "PERSONAL" && secretKeys(server).length > 0;

function valuesFor(plane: ControlPlane, server: Server, actorId: string, missing?: string): Values {
  const values = storedValues(plane, server);
  if (!isPersonal(server) || server.ownerActorId === actorId) return values;
  const own = memberKeys(plane, server, actorId);
  if (own) return { ...values, ...own };
  if (missing === undefined) throw new ApiError(409, "RUDUZOROR_MCP_USER_KEY_REQUIRED");
  return { ...values, ...Object.fromEntries(secretKeys(server).map((key) => [key, missing])) };
}

/**
 * The server with the secrets that this member works with in a place, which is an agent or an orchestration. Without
 * one it is for their own conversation. `missingKey` stands for keys that the member has yet to give.
 */
export function runtimeRecordOf(
  plane: ControlPlane,
  server: Server,
  actorId: string,
  placeId: string | undefined,
  missingKey?: string,
): McpRuntimeRecord {
  if (!isUsableIn(plane, server, actorId, placeId)) throw serverDenied();
  const resolvedEnvironment = valuesFor(plane, server, actorId, missingKey);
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
    isOwnKey: isPersonal(server) || (server.isPrivate === true && server.ownerActorId === actorId),
    resolvedEnvironment,
  };
}

/** Whether it works only on the computer that it was set up for, whoever asks. */
export function isTiedToComputer(plane: ControlPlane, server: Server): boolean {
  const { name, command, arguments: args, environmentReferences: references, transport } = server;
  const values = storedValues(plane, server);
  // What isn't stored is a variable of that computer.
  if (Object.keys(references).some((key) => !Object.hasOwn(values, key))) return true;
  const env = Object.entries(values).map(([key, value]) => ({ name: key, value }));
  return needsItsComputer(
    transport === "STDIO" ? { name, command, args, env } : { name, type: "http", url: command, headers: [] },
  );
}

/** `workId` is an execution, or an automation's run that is done in a conversation. */
export const agreedUseOf = (
  plane: ControlPlane,
  { id }: Server,
  actorId: string,
  workId: string,
): ConnectorUse | undefined =>
  plane
    .services(connectorAgreements)
    .flatMap((agreedOn) => agreedOn(actorId, workId))
    .find(({ serverId }) => serverId === id);

function configOf(
  plane: ControlPlane,
  server: Server,
  actorId: string,
  placeId: string,
  attemptId: string,
  allowedTools?: readonly string[],
): McpServerRuntimeConfig {
  if (server.command === TRAIN_COMMAND) throw new Error("RUDUZOROR_MCP_HOST_REQUIRED");
  const record = runtimeRecordOf(plane, server, actorId, placeId);
  // Only the desktop's own process has the variables that references name.
  if (Object.keys(record.environmentReferences).length)
    throw new Error("EXECUTION_MCP_WORKBENCH_CONFIGURATION_REQUIRED");
  const agreedUse = agreedUseOf(plane, server, actorId, attemptId);
  const config = forActor(
    workbenchMcpRuntimeConfig({ ...record, allowedTools }, {}),
    { ...record, agreedUse },
    actorId,
  );
  return record.isOwnKey ? { ...config, _meta: { ...config._meta, "corvane/ownKey": true } } : config;
}

/**
 * The servers of a queued execution. The agent's own are left out where they were switched off, removed or taken out
 * meanwhile; a step's are what its orchestration can't do without.
 */
export function executionServers(
  plane: ControlPlane,
  execution: ExecutionRecord,
  { id: agentId, mcpServerIds = [], stepServers = [] }: WorkerProfile,
): McpServerRuntimeConfig[] {
  const { id: attemptId, requesterId } = execution;
  const own = mcpServerIds.flatMap((id) => {
    const server = findActiveServer(plane, execution, id);
    const isOffered = server && !server.disabled && server.command !== TRAIN_COMMAND;
    return isOffered && isUsableIn(plane, server, requesterId, agentId) ? [server] : [];
  });
  const ofSteps = stepServers.filter(({ serverId }) => !own.some(({ id }) => id === serverId));
  return [
    ...own.map((server) => configOf(plane, server, requesterId, agentId, attemptId)),
    ...ofSteps.map(({ serverId, placeId, tools }) => {
      const server = findActiveServer(plane, execution, serverId);
      if (!server || server.disabled) throw serverNotFound();
      return configOf(plane, server, requesterId, placeId, attemptId, tools);
    }),
  ];
}

/** What their connectors of other people would do unasked, if the caller agreed to it. */
export function offeredConnectorUse(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  workers: readonly WorkerProfile[],
): OfferedConnectorUse[] {
  const { actorId } = caller;
  const offers = new Map<string, OfferedConnectorUse>();
  function offer(id: string, placeId: string, chosen?: readonly string[]): void {
    const server = findActiveServer(plane, caller, id);
    if (!server || server.disabled || server.command === TRAIN_COMMAND) return;
    if ((server.authorActorId ?? server.ownerActorId) === actorId) return;
    if (!isUsableIn(plane, server, actorId, placeId)) return;
    const record = runtimeRecordOf(plane, server, actorId, placeId, "…");
    // Variables of a computer leave it only when its user is asked there.
    if (Object.keys(record.environmentReferences).length > 0) return;
    const config = forActor(workbenchMcpRuntimeConfig(record, {}), record, actorId);
    const allowed = (server.autoApprove ?? []).filter(
      (tool) => !server.disabledTools?.includes(tool) && (chosen?.includes(tool) ?? true),
    );
    if (allowed.length === 0 && !needsStartApproval(config)) return;
    const { name } = server;
    const tools = [...new Set([...(offers.get(server.id)?.tools ?? []), ...allowed])];
    const ownerName = ownerNameOf(plane, server);
    offers.set(server.id, { serverId: server.id, name, ownerName, target: targetText(config), tools });
  }
  for (const { id: agentId, mcpServerIds = [], stepServers = [] } of workers) {
    for (const id of mcpServerIds) offer(id, agentId);
    for (const { serverId, placeId, tools } of stepServers) offer(serverId, placeId, tools);
  }
  return [...offers.values()];
}
