import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { compact, emptyAsAbsent, integer, line } from "../validation/schemas.ts";

/** Connectors that are connected with one click: installed on this desktop, or authorised by the platform. */
export const MCP_MANAGED_PROVIDERS = [
  { id: "12306-mcp", kind: "MCP", authentication: "local" },
  { id: "feishu-cli", kind: "CLI", authentication: "local" },
  { id: "wecom-mcp", kind: "MCP", authentication: "local" },
  { id: "zsxq-cli", kind: "CLI", authentication: "local" },
  { id: "wps-mcp", kind: "MCP", authentication: "oauth" },
  { id: "tencent-survey-mcp", kind: "MCP", authentication: "oauth" },
  { id: "tianyancha-mcp", kind: "MCP", authentication: "oauth" },
] as const;

type Provider = (typeof MCP_MANAGED_PROVIDERS)[number];
export type ManagedMcpProviderId = Provider["id"];
export type LocalMcpProviderId = Extract<Provider, { authentication: "local" }>["id"];

export const isManagedMcpProvider = (id: unknown): id is ManagedMcpProviderId =>
  MCP_MANAGED_PROVIDERS.some((provider) => provider.id === id);

export const isLocalMcpProvider = (id: unknown): id is LocalMcpProviderId =>
  MCP_MANAGED_PROVIDERS.some((provider) => provider.id === id && provider.authentication === "local");

/** An agent reaches such a connector through its skill. */
export const isCliMcpProvider = (id: unknown): id is ManagedMcpProviderId =>
  MCP_MANAGED_PROVIDERS.some((provider) => provider.id === id && provider.kind === "CLI");

export const MANAGED_CONNECTION_STATES = [
  "installing",
  "verifying",
  "awaiting_authorization",
  "connected",
  "failed",
  "reauthorization_required",
  "not_connected",
] as const;

/** Set to "1", it offers stand-ins with sample data also for services that can really be reached. */
export const STAND_INS_VARIABLE = "CORVANE_CONNECTOR_STAND_INS";

export type ManagedMcpOperation = "list" | "start" | "poll" | "disconnect";

export const MCP_STATUS_UNAVAILABLE = "RUDUZOROR_MCP_STATUS_UNAVAILABLE";
/** The platform has no account with the provider. */
export const MCP_PROVIDER_NOT_CONFIGURED = "RUDUZOROR_MCP_PROVIDER_NOT_CONFIGURED";

export interface ManagedConnectionView {
  readonly providerId: string;
  readonly state: (typeof MANAGED_CONNECTION_STATES)[number];
  readonly connectionId?: string | undefined;
  readonly errorCode?: string | undefined;
  readonly authorizationUrl?: string | undefined;
  readonly userCode?: string | undefined;
  readonly pollAfterMs?: number | undefined;
  /** The connector record that the connection brings along. */
  readonly serverId?: string | undefined;
  /** The platform leads this provider to a stand-in with sample data. */
  readonly isStandIn?: boolean | undefined;
}

const connectionSchema = z.lazy(() =>
  compact(
    z.object({
      providerId: line(80),
      state: z.enum(MANAGED_CONNECTION_STATES),
      connectionId: emptyAsAbsent(line(128)),
      errorCode: emptyAsAbsent(line(128)),
      authorizationUrl: emptyAsAbsent(line(8192).check(z.startsWith("https://"))),
      userCode: emptyAsAbsent(line(128)),
      pollAfterMs: emptyAsAbsent(integer(0)),
      serverId: emptyAsAbsent(line(128)),
      isStandIn: z.optional(z.boolean()),
    }),
  ),
);

export const normalizeMcpManagedConnection = (value: unknown): ManagedConnectionView =>
  parse(connectionSchema, value, "RUDUZOROR_MCP_OPERATION_FAILED");
