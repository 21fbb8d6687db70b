import type { InvocationContext } from "@corvane/client-sdk/agents/workers.ts";
import type { LocalMcpProviderId, ManagedConnectionView } from "@corvane/client-sdk/connectors/managed.ts";
import type {
  McpConnectorInput,
  McpConnectorRecord,
  McpConnectorVersion,
  McpToolDiscovery,
  McpToolPaging,
} from "@corvane/client-sdk/connectors/records.ts";
import type { Environment, McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { LocalConnectedSkill } from "../skills/ports.ts";

/** Gives the definitions of the MCP servers that an agent connects to itself. */
export interface McpResolver {
  resolveMcpServers(
    workspaceId: string,
    serverIds: readonly string[],
    agentId?: string,
    invocation?: InvocationContext,
    /** Leaves out a server that the user has not authorised, instead of failing. */
    allowMissingAuthorization?: boolean,
    /** Its creator may have agreed beforehand to what these servers do. */
    automationRunId?: string,
  ): Promise<readonly McpServerRuntimeConfig[]>;
}

export interface ConnectorOwner extends WorkbenchOwnerScope {
  readonly locale: string;
}

/** Returns nothing for an id that is not its provider's connection. */
type ForConnection<Result> = (owner: ConnectorOwner, id: string) => Promise<Result | undefined>;

/** The connectors that are installed and authorised on this desktop. */
export interface LocalConnections {
  list(owner: ConnectorOwner): Promise<readonly ManagedConnectionView[]>;
  start(owner: ConnectorOwner, providerId: LocalMcpProviderId): Promise<ManagedConnectionView>;
  owns(owner: ConnectorOwner, id: string): Promise<boolean>;
  poll(owner: ConnectorOwner, id: string): Promise<ManagedConnectionView>;
  disconnect(owner: ConnectorOwner, id: string): Promise<void>;
  workbenchConnectors(owner: ConnectorOwner): Promise<readonly McpConnectorRecord[]>;
  /** Leaves out a connector that fails. */
  connectedSkills(owner: ConnectorOwner): Promise<readonly LocalConnectedSkill[]>;
  /** Nothing when `current` is not a local connection. */
  saveToolSettings(
    owner: ConnectorOwner,
    value: McpConnectorInput,
    current: McpConnectorVersion,
  ): Promise<McpConnectorRecord | undefined>;
  readonly resolveTrain: ForConnection<McpServerRuntimeConfig>;
  readonly resolveZsxq: ForConnection<McpServerRuntimeConfig>;
  readonly resolveWecom: ForConnection<McpServerRuntimeConfig>;
  readonly discoverFeishuTools: ForConnection<McpToolDiscovery>;
  readonly discoverZsxqTools: ForConnection<McpToolDiscovery>;
  readonly discoverWecomTools: ForConnection<McpToolDiscovery>;
}

/** Lists the tools of servers that it starts as child processes. */
export interface LocalMcpToolDiscovery {
  discoverBuiltin(
    record: unknown,
    environment: Environment,
    paging?: McpToolPaging,
  ): Promise<McpToolDiscovery>;
  /** For a server whose executable has been verified. It inherits no variables. */
  discoverTrustedStdio(
    server: McpServerRuntimeConfig,
    timeoutMs: number,
    paging?: McpToolPaging,
  ): Promise<McpToolDiscovery>;
}

/** Lists the tools of a server that the user has named by program or address. */
export type ConnectorToolDiscovery = (
  server: McpServerRuntimeConfig,
  paging?: McpToolPaging,
) => Promise<McpToolDiscovery>;

export interface LocalMcpCallOutput {
  /** The result's structured content, or else its content list. */
  readonly out: unknown;
  readonly result: object;
  readonly is_error: boolean;
  readonly error: string;
}

/** Nothing has been called yet: only the server runs, and has the tool. */
export interface PreparedMcpCall extends AsyncDisposable {
  call(): Promise<LocalMcpCallOutput>;
}

export interface OrchestrationLocalMcpPort {
  /** Whether the server can start here. Fails when that can't be known, as without a connection. */
  canCall(workspaceId: string, serverId: string): Promise<boolean>;
  prepare(workspaceId: string, serverId: string, tool: string, args: object): Promise<PreparedMcpCall>;
}
