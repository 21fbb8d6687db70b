import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { modelSettings } from "@corvane/client-sdk/agentRuntime/modelSettings.ts";
import type { AgenticOpenRequest } from "../../../main/agentRuntime/agenticCli.ts";
import { isAcpRefusal } from "../../../main/workbench/sessions/workbenchFailures.ts";
import { withTimeout } from "../../../shared/async/withTimeout.ts";
import { AcpStdioSession } from "../../acp/session.ts";
import { runtimeSessionEnvironment } from "../../acp/sessionEnvironment.ts";
import type { WorkspaceModelGatewayLease } from "../../modelGateway/broker.ts";
import type { Environment } from "../../processes/searchPath.ts";
import { agentExecutionHost, type AgentTools } from "./agentTools.ts";
import { keepHiddenAreaOutOfGit } from "../../workbench/files/hiddenArea.ts";
import {
  acpSessionOptions,
  agenticEnvironment,
  openTransport,
  type AgenticCliOptions,
  type CloudSandboxLease,
} from "./cliOptions.ts";
import { workspaceSettings } from "./sessionSettings.ts";
import { refuseWhenStopping, withAcpStartupRetry, type StartupSlot } from "./startup.ts";

/** What a session needs beside the runtime. It is given back once, whoever ends the session. */
class SessionResources {
  readonly #held: { close(): Promise<void> }[] = [];

  hold<Resource extends { close(): Promise<void> }>(resource: Resource): Resource {
    this.#held.push(resource);
    return resource;
  }

  async close(): Promise<void> {
    await Promise.allSettled(this.#held.splice(0).map((resource) => resource.close()));
  }
}

interface PreparedSession {
  readonly environment: Environment;
  readonly mcpServers: readonly object[];
  readonly cloudSandbox: CloudSandboxLease | undefined;
  readonly isAsSet: () => Promise<boolean>;
}

/** The user waits for the answer. */
const SETTINGS_TIMEOUT_MS = 1000;

async function resolveMcpServers(
  { mcpResolver }: AgenticCliOptions,
  { workspaceId, mcpServerIds = [] }: AgenticOpenRequest,
): Promise<readonly object[]> {
  if (!mcpServerIds.length) return [];
  if (workspaceId === undefined || !mcpResolver) throw new Error("WORKBENCH_MCP_UNAVAILABLE");
  return mcpResolver.resolveMcpServers(workspaceId, mcpServerIds);
}

async function leaseCloudSandbox(
  options: AgenticCliOptions,
  { workspaceId, executionLocation, cloudSessionId, loadSessionId }: AgenticOpenRequest,
): Promise<CloudSandboxLease | undefined> {
  if (executionLocation !== "cloud") return undefined;
  if (workspaceId === undefined || !options.cloudSandbox) {
    throw new Error("WORKBENCH_CLOUD_SANDBOX_UNAVAILABLE");
  }
  return options.cloudSandbox.mcpServer(workspaceId, cloudSessionId ?? loadSessionId ?? randomUUID());
}

async function openWorkspaceModelGateway(
  { workspaceModelGateway }: AgenticCliOptions,
  { workspaceId, model, reasoningEffort }: AgenticOpenRequest,
): Promise<WorkspaceModelGatewayLease | undefined> {
  if (!model) return undefined;
  if (workspaceId === undefined || !workspaceModelGateway) {
    throw new Error("WORKBENCH_MODEL_GATEWAY_UNAVAILABLE");
  }
  return workspaceModelGateway.open({ workspaceId, ...model, reasoningEffort });
}

/** All that waits for the network, so that one slow session doesn't hold up the start of the others. */
async function prepare(
  options: AgenticCliOptions,
  request: AgenticOpenRequest,
  resources: SessionResources,
): Promise<PreparedSession> {
  const environment = agenticEnvironment(options);
  const configured = await resolveMcpServers(options, request);
  const cloudSandbox = await leaseCloudSandbox(options, request);
  if (cloudSandbox) resources.hold(cloudSandbox);
  const readSettings = () => workspaceSettings(request, cloudSandbox?.workingDirectory, options);
  const settings = readSettings();
  const opening = openWorkspaceModelGateway(options, request).then((lease) => lease && resources.hold(lease));
  // The one must not open anything after the other has failed, and all that is held was given back.
  await Promise.allSettled([settings, opening]);
  Object.assign(environment, await settings);
  const lease = await opening;
  if (lease && request.model) Object.assign(environment, modelSettings(request.model, lease));
  const mcpServers = cloudSandbox ? [...configured, cloudSandbox.server] : configured;
  const isAsSet = async () => isDeepStrictEqual(await readSettings(), await settings);
  return {
    environment,
    mcpServers,
    cloudSandbox,
    // Without the network, what was known last holds.
    isAsSet: () => withTimeout(isAsSet(), SETTINGS_TIMEOUT_MS, "TIMEOUT").catch(() => true),
  };
}

export interface AgentSessionOpening {
  readonly options: AgenticCliOptions;
  readonly tools: AgentTools;
  readonly slot: StartupSlot;
  readonly executable: string;
  readonly request: AgenticOpenRequest;
}

async function openVerified(
  { options, tools, executable, request }: AgentSessionOpening,
  { environment, mcpServers, cloudSandbox, isAsSet }: PreparedSession,
  resources: SessionResources,
): Promise<AcpStdioSession> {
  const { cwd, loadSessionId, signal } = request;
  const child = await openTransport(options, executable, request, environment);
  let [isDelivered, hasEnded] = [false, false];
  // Until it is delivered, the next attempt may still need what the session holds.
  const onEnded = () => {
    hasEnded = true;
    return isDelivered && resources.close();
  };
  const executionHost = agentExecutionHost(tools, request, cloudSandbox, options.application.environment);
  const session = new AcpStdioSession(child, onEnded, executionHost, {
    ...acpSessionOptions(options),
    isAsSet,
  });
  const stop = () => void session.abort();
  signal?.addEventListener("abort", stop);
  try {
    refuseWhenStopping(signal);
    const settings = options.runtimeHost && runtimeSessionEnvironment(environment);
    // Where earlier versions have left attachments. A folder that can't be written to needs no care.
    await keepHiddenAreaOutOfGit(cwd).catch(() => undefined);
    await session.initialize(cwd, loadSessionId, mcpServers, settings);
    refuseWhenStopping(signal);
    isDelivered = true;
    if (hasEnded) void resources.close();
    return session;
  } catch (failure) {
    // A runtime that refuses has opened nothing. After anything else nobody knows what it still does.
    await (isAcpRefusal(failure) ? session.close() : session.abort());
    throw failure;
  } finally {
    signal?.removeEventListener("abort", stop);
  }
}

/** Opens a session that is ready for its first turn, or leaves nothing of it behind. */
export async function openAgentSession(opening: AgentSessionOpening): Promise<AcpStdioSession> {
  const { options, slot, request } = opening;
  const { signal } = request;
  refuseWhenStopping(signal);
  const resources = new SessionResources();
  try {
    const prepared = await prepare(options, request, resources);
    refuseWhenStopping(signal);
    return await slot.run(signal, () =>
      withAcpStartupRetry(signal, () => openVerified(opening, prepared, resources)),
    );
  } catch (failure) {
    await resources.close();
    throw failure;
  }
}
