import { spawn, type ChildProcessWithoutNullStreams } from "node:child_process";
import path from "node:path";
import type { AgenticCliDetection } from "../../../main/agentRuntime/agenticCli.ts";
import type {
  CloudSandboxConnection,
  PersonalSkillInstaller,
} from "../../../main/agentRuntime/executionHost.ts";
import type { McpResolver } from "../../../main/connectors/ports.ts";
import { currentWorkbenchAccess, workbenchOwnerDirectory } from "../../../main/identity/ownerAccess.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { requireAbsoluteRuntimePath } from "../../acp/runtimeHelpers.ts";
import type { AcpSessionOptions } from "../../acp/state.ts";
import type { AcpTransport } from "../../acp/connection/transport.ts";
import type { WorkspaceModelGatewayBroker } from "../../modelGateway/broker.ts";
import { createAgenticChildEnvironment } from "../../processes/childEnvironment.ts";
import type { Environment } from "../../processes/searchPath.ts";
import type { ShellAgentRuntimeHost } from "../runtimeHost/agentRuntimeHost.ts";
import type { WorkspaceSettingsSources } from "./sessionSettings.ts";

/** The cloud computer of one session, whose tools the agent reaches as one more tool server. */
export interface CloudSandboxLease extends CloudSandboxConnection {
  readonly server: object;
  close(): Promise<void>;
}

export interface AgenticCliOptions extends WorkspaceSettingsSources {
  readonly application: {
    readonly version: string;
    /** The system that the application really runs on. */
    readonly platform: NodeJS.Platform;
    readonly environment: Environment;
    readonly home: string;
    readonly userData: string;
  };
  /** The runtime that all sessions share. Without it every session starts a process of its own. */
  readonly runtimeHost?: Pick<ShellAgentRuntimeHost, "start" | "openChannel"> &
    Partial<Pick<ShellAgentRuntimeHost, "endConnectors">>;
  /** The platform's command-line program, which starts agents where no runtime is shared. */
  readonly desktopCli?: { detect(): Promise<AgenticCliDetection> };
  readonly nodePath: string;
  readonly nodeVersion?: string;
  readonly agenticRuntimePath?: string;
  readonly mcpResolver?: McpResolver;
  readonly personalSkillInstaller?: PersonalSkillInstaller;
  readonly workspaceModelGateway?: Pick<WorkspaceModelGatewayBroker, "open">;
  readonly cloudSandbox?: { mcpServer(workspaceId: string, reference: string): Promise<CloudSandboxLease> };
  readonly developmentStartupPolicy?: { readonly attemptTimeoutMs: number };
}

export const acpSessionOptions = (options: AgenticCliOptions): AcpSessionOptions => ({
  applicationVersion: options.application.version,
  platform: options.application.platform,
  startupAttemptTimeoutMs: options.developmentStartupPolicy?.attemptTimeoutMs,
});

/** What every agent gets of the application's environment, and where it keeps what it knows of its owner. */
export function agenticEnvironment(options: AgenticCliOptions): Environment {
  const { application, nodePath, nodeVersion, agenticRuntimePath } = options;
  const { platform, userData } = application;
  const environment = createAgenticChildEnvironment(application.environment, nodePath, platform);
  const owner = currentWorkbenchAccess()?.owner;
  if (owner) {
    const root = path.join(userData, "workbench/agent-state");
    environment.CORVANE_SESSION_HOME = workbenchOwnerDirectory(root, owner);
  }
  if (nodeVersion !== undefined) environment.CORVANE_AGENTIC_NODE_VERSION = nodeVersion;
  if (agenticRuntimePath !== undefined) {
    environment.CORVANE_AGENTIC_CLI_PATH = requireAbsoluteRuntimePath(agenticRuntimePath, platform);
  }
  return environment;
}

interface TransportRequest {
  readonly cwd: string;
  readonly model?: WorkbenchModelSelection | undefined;
}

/** A channel of the shared runtime, or a process of the session's own. */
export function openTransport(
  { runtimeHost, application }: AgenticCliOptions,
  executable: string,
  { cwd, model }: TransportRequest,
  environment: Environment,
): Promise<AcpTransport> | ChildProcessWithoutNullStreams {
  if (runtimeHost) return runtimeHost.openChannel();
  const provider = model ? ["--provider", "corvane-workspace", "--model", model.model] : [];
  return spawn(executable, ["agent", "acp", "--cwd", cwd, ...provider], {
    cwd,
    env: environment,
    detached: application.platform !== "win32",
    windowsHide: true,
  });
}
