/*
 * Turns connector ids into the server configurations that an agent or a conversation starts with.
 * For each id, local connections are tried first when no agent is named; then the control plane's
 * record is loaded, turned into a configuration and marked for the approvals it needs. The
 * railway-ticket server takes its program from the desktop and its settings from the record.
 * Failures are sorted on the way: a server that is gone is left out, and others fail the whole
 * request.
 */
import type { InvocationContext } from "@corvane/client-sdk/agents/workers.ts";
import { forActor } from "@corvane/client-sdk/connectors/agreedUse.ts";
import { TRAIN_COMMAND } from "@corvane/client-sdk/connectors/catalog.ts";
import { mcpProblemCode, mcpRuntimeCredentialErrorCode } from "@corvane/client-sdk/connectors/failures.ts";
import type { McpRuntimeRecord } from "@corvane/client-sdk/connectors/records.ts";
import {
  isStdioMcpServer,
  localBuiltinMcpRuntimeConfig,
  needsStartApproval,
  workbenchMcpRuntimeConfig,
  type McpServerRuntimeConfig,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { workbenchMcpIds } from "../../shared/workbench/mcpIds.ts";
import type { SkillServiceScope } from "../skills/scope.ts";
import { ACCESS_DENIED, ownerOf, type ConnectorsContext } from "./context.ts";
import type { McpResolver } from "./ports.ts";

const UNAVAILABLE = "WORKBENCH_MCP_UNAVAILABLE";
/** It serves only its user's own conversations, on the computer where it is installed. */
const HOST_REQUIRED = "RUDUZOROR_MCP_HOST_REQUIRED";

/**
 * Keeps the failure's code as its message, and notes whether callers may go on without the server.
 */
class McpRuntimeFailure extends Error {
  /** It was deleted or switched off, or the agent no longer has it. */
  readonly isGone: boolean;

  constructor(failure: ControlPlaneFailure) {
    super(mcpProblemCode(failure, failure.status === 403 ? ACCESS_DENIED : UNAVAILABLE));
    // This looks at the code that the control plane sent, not at the message chosen above. A 403
    // with another code is therefore not counted as gone.
    this.isGone = failure.code === "MCP_SERVER_NOT_FOUND" || failure.code === ACCESS_DENIED;
  }
}

/** Failures of the network pass unchanged. */
const mcpRuntimeFailure = (failure: unknown): unknown =>
  failure instanceof ControlPlaneFailure && failure.status !== undefined
    ? new McpRuntimeFailure(failure)
    : failure;

/** Agents and conversations go on without it, as tasks do. */
const isGone = (failure: unknown): boolean =>
  (failure instanceof McpRuntimeFailure && failure.isGone) ||
  [HOST_REQUIRED, "RUDUZOROR_MCP_DISABLED"].includes(failureCode(failure) ?? "");

/**
 * Gives the fields that name the squad or root worker, and its version as a quoted tag: version 3
 * becomes `"3"`. Without an invocation there are no fields and no tag.
 */
function splitInvocation(invocation: InvocationContext | undefined) {
  if (!invocation) return [{}, undefined] as const;
  return "squadId" in invocation
    ? ([{ squadId: invocation.squadId }, `"${invocation.squadVersion}"`] as const)
    : ([{ rootWorkerId: invocation.rootWorkerId }, `"${invocation.rootVersion}"`] as const);
}

/** Its fields are checked when a configuration is built from it. */
export async function loadMcpRuntimeConfig(
  { client }: ConnectorsContext,
  { tenantId, workspaceId, bearer }: SkillServiceScope,
  serverId: string,
  agentId?: string,
  invocation?: InvocationContext,
  automationRunId?: string,
): Promise<McpRuntimeRecord> {
  // The result is dropped: the call serves to refuse a bad id before the request is made.
  workbenchMcpIds([serverId]);
  const [through, tag] = splitInvocation(invocation);
  const record = await client
    .resolveMcpRuntimeConfigV1(
      tenantId,
      workspaceId,
      serverId,
      { agentId, ...through, automationRunId },
      tag,
      bearer,
    )
    .catch((failure: unknown) => Promise.reject(mcpRuntimeFailure(failure)));
  // Only its being an object is checked here, hence the cast below.
  if (!isRecord(record)) throw new Error(UNAVAILABLE);
  return record as unknown as McpRuntimeRecord;
}

/** A platform that names no author resolves, without an agent, only the user's own records. */
export const markForeign = (
  server: McpServerRuntimeConfig,
  record: McpRuntimeRecord,
  { actorId }: SkillServiceScope,
  agentId?: string,
): McpServerRuntimeConfig =>
  agentId === undefined && record.authorActorId === undefined ? server : forActor(server, record, actorId);

/** An agent may answer where others read: then even a tool that is always approved asks its user first. */
const markOwnKey = (server: McpServerRuntimeConfig): McpServerRuntimeConfig => ({
  ...server,
  _meta: { ...server._meta, "corvane/ownKey": true },
});

/** For uses outside a conversation, where nobody can be asked. */
export function withoutAsking(server: McpServerRuntimeConfig): McpServerRuntimeConfig {
  // Callers use this as a gate before they start or contact a server, so it throws instead of
  // returning a mark.
  if (needsStartApproval(server)) throw new Error("RUDUZOROR_MCP_APPROVAL_REQUIRED");
  return server;
}

/** The railway-ticket server runs only for its own user, on the desktop where it is installed. */
export async function trainServer(
  { localConnections }: ConnectorsContext,
  scope: SkillServiceScope,
  serverId: string,
  agentId: string | undefined,
): Promise<McpServerRuntimeConfig> {
  // With an agent the local connections are not even asked, so the call ends in `HOST_REQUIRED`,
  // which `isGone` lets `resolveMcpServers` leave out.
  const local = agentId === undefined ? await localConnections() : undefined;
  const server = await local?.resolveTrain(ownerOf(scope), serverId);
  if (!server || !isStdioMcpServer(server)) throw new Error(HOST_REQUIRED);
  return server;
}

export function serverResolution(context: ConnectorsContext) {
  const { scope: scopeOf, environment, localConnections } = context;

  async function resolve(
    scope: SkillServiceScope,
    id: string,
    agentId?: string,
    invocation?: InvocationContext,
    automationRunId?: string,
  ) {
    const [local, owner] = [agentId === undefined ? await localConnections() : undefined, ownerOf(scope)];
    // Wecom is asked only when Zsxq does not know the id. A match skips the control plane
    // altogether.
    const connected = (await local?.resolveZsxq(owner, id)) ?? (await local?.resolveWecom(owner, id));
    if (connected) return connected;
    const record = await loadMcpRuntimeConfig(context, scope, id, agentId, invocation, automationRunId);
    if (record.command !== TRAIN_COMMAND) {
      const server = markForeign(workbenchMcpRuntimeConfig(record, environment), record, scope, agentId);
      // The mark matters only through an agent, where others may read what the user's own key
      // brings in.
      return agentId !== undefined && record.isOwnKey ? markOwnKey(server) : server;
    }
    // Without local connections `trainServer` is about to fail, so the record's settings are not
    // worked out.
    const _meta = local && workbenchMcpRuntimeConfig(record, environment)._meta;
    // `_meta` comes last, so that the record's settings, such as its timeout, replace those of the
    // local server.
    return { ...(await trainServer(context, scope, id, agentId)), _meta };
  }

  const resolveMcpServers: McpResolver["resolveMcpServers"] = async (
    workspaceId,
    serverIds,
    agentId,
    invocation,
    allowMissingAuthorization = false,
    automationRunId,
  ) => {
    const scope = await scopeOf(workspaceId);
    // Leaving out an unauthorised server takes both the caller's wish and an agent. In a plain
    // conversation the failure is passed on.
    const mayDrop = allowMissingAuthorization && agentId !== undefined;
    // Each id handles its own failure, so one server that is gone does not stop the others. It
    // becomes an empty list, which `flat` removes, and the rest keep the order of the ids.
    const servers = await Promise.all(
      workbenchMcpIds(serverIds).map((id) =>
        resolve(scope, id, agentId, invocation, automationRunId).catch((failure: unknown) => {
          if (isGone(failure)) return [];
          if (mayDrop && mcpRuntimeCredentialErrorCode(failure) === "RUDUZOROR_MCP_AUTH_REQUIRED") return [];
          throw failure;
        }),
      ),
    );
    return servers.flat();
  };

  return {
    resolveMcpServers,

    async resolveLocalOrchestrationMcpServer(workspaceId: string, serverId: string) {
      const scope = await scopeOf(workspaceId);
      const record = await loadMcpRuntimeConfig(context, scope, serverId);
      // The configuration is marked first, because `withoutAsking` judges by the marked one. No
      // agent is passed, so this covers the user's direct use.
      return withoutAsking(markForeign(localBuiltinMcpRuntimeConfig(record, environment), record, scope));
    },
  };
}
