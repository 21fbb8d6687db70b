import type { ConnectorUse } from "./agreedUse.ts";
import type { MCP_TRANSPORTS } from "../agents/workers.ts";
import type { ValueRecord } from "../validation/values.ts";

export type McpTransport = (typeof MCP_TRANSPORTS)[number];

/** The reference of a value that the control plane keeps. Saving it again keeps the value. */
export const STORED_VALUE_REFERENCE = "secret://stored";
export const HOST_VARIABLE_SCHEME = "env-ref://";

type Values = Readonly<Record<string, string>>;

interface McpConnectorFields {
  readonly name: string;
  readonly catalogId?: string | undefined;
  readonly transport: McpTransport;
  /** A program, a built-in server's command, or a URL. */
  readonly command: string;
  readonly arguments: readonly string[];
  /** By variable name, or by header name for a remote server. */
  readonly environmentReferences: Values;
  readonly timeoutMs: number;
  readonly disabled?: boolean | undefined;
  readonly disabledTools?: readonly string[] | undefined;
  /** Tools that run without asking. */
  readonly autoApprove?: readonly string[] | undefined;
  /** Otherwise `X_API_KEY` is sent as `x-api-key`. */
  readonly literalHeaders?: boolean | undefined;
}

export interface McpConnectorInput extends McpConnectorFields {
  /** New values. They are stored encrypted, and the secret ones never return to a page. */
  readonly configurationValues?: Values | undefined;
}

export interface McpConnectorVersion {
  readonly id: string;
  readonly version: number;
}

export interface McpConnectorRecord extends McpConnectorFields, McpConnectorVersion {
  readonly lifecycle: "ACTIVE" | "ARCHIVED";
  readonly boundAgentCount: number;
  /** "STOP" switches it on and off and deletes it, and changes nothing else. */
  readonly allowedActions: readonly ("READ" | "USE" | "UPDATE" | "STOP")[];
  /** When its owner has left the workspace; "" for an account that is closed. */
  readonly formerOwnerName?: string | undefined;
  /** The values of those catalog fields that are no secrets. */
  readonly settings?: Values | undefined;
}

/** Holds credentials: it goes to no page and into no store. */
export interface McpRuntimeRecord extends McpConnectorFields, McpConnectorVersion {
  readonly resolvedEnvironment: Values;
  readonly allowedTools?: readonly string[];
  /** Who last changed the record. */
  readonly authorActorId?: string;
  /** The credentials are the user's own. */
  readonly isOwnKey?: boolean;
  /** What the user has agreed to beforehand. */
  readonly agreedUse?: ConnectorUse | undefined;
}

export interface McpTool {
  readonly name: string;
  readonly title: string;
  readonly description: string;
  readonly inputSchema: ValueRecord;
}

export interface McpToolDiscovery {
  readonly status: "ready";
  readonly tools: readonly McpTool[];
  readonly nextCursor?: string;
  readonly disabled?: boolean;
  readonly disabledTools?: readonly string[];
}

/** Without the tools that somebody has switched off. */
export const enabledMcpToolDiscovery = (discovery: McpToolDiscovery): McpToolDiscovery => ({
  ...discovery,
  tools: discovery.disabled
    ? []
    : discovery.tools.filter(({ name }) => !discovery.disabledTools?.includes(name)),
});

export interface McpToolPaging {
  readonly cursor?: string | undefined;
  /** Fetches one page, and reports where the next one begins. */
  readonly singlePage?: boolean | undefined;
}

/** The tools that the last discovery found. Changing where the server is discards them. */
export type McpToolSnapshot =
  | { readonly status: "empty" }
  | { readonly status: "ready"; readonly tools: readonly McpTool[]; readonly discoveredAt: string };

export const canConfigurePersonalMcp = (role: string | undefined): boolean =>
  role === "OWNER" || role === "ADMIN" || role === "MEMBER";
