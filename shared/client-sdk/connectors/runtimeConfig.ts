import {
  isLoopback,
  isRecord,
  isString,
  isTextList,
  present,
  type ValueRecord,
} from "../validation/values.ts";
import { builtinMcpId, WECOM_MCP_CATALOG_ID, WECOM_MCP_ENDPOINT } from "./catalog.ts";
import { MAX_MCP_VALUE_LENGTH, validateMcpConnectorInput } from "./input.ts";
import type { McpConnectorInput } from "./records.ts";

const UNAVAILABLE = "WORKBENCH_MCP_UNAVAILABLE";

export type Environment = Readonly<Record<string, string | undefined>>;

export interface NamedValue {
  readonly name: string;
  readonly value: string;
}

export interface McpServerMeta {
  /** Tells connectors of the same name apart. */
  readonly "corvane/connectorId"?: string;
  /** An empty list admits every tool. */
  readonly "corvane/allowedTools"?: readonly string[];
  readonly "corvane/disabledTools"?: readonly string[];
  readonly "corvane/literalHeaders"?: true;
  readonly "corvane/autoApprove"?: readonly string[];
  readonly "corvane/timeoutMs"?: number;
  /** It opens what only its user may read, so that they are asked before others read what it says. */
  readonly "corvane/ownKey"?: true;
  /** Somebody else wrote the record. Its program starts, and these variables leave, only once the user agrees. */
  readonly "corvane/foreign"?: { readonly hostVariables: readonly string[] };
}

export interface StdioMcpServer {
  readonly name: string;
  readonly command: string;
  readonly args: readonly string[];
  readonly env: readonly NamedValue[];
  readonly _meta?: McpServerMeta;
}

export interface RemoteMcpServer {
  readonly name: string;
  readonly type: "sse" | "http";
  readonly url: string;
  readonly headers: readonly NamedValue[];
  readonly _meta?: McpServerMeta;
}

/** An entry of `mcpServers` in `session/new` and `session/load`. It holds credentials. */
export type McpServerRuntimeConfig = StdioMcpServer | RemoteMcpServer;

export const isStdioMcpServer = (server: McpServerRuntimeConfig): server is StdioMcpServer =>
  "command" in server;

export const mcpServerValues = (server: McpServerRuntimeConfig): readonly NamedValue[] =>
  isStdioMcpServer(server) ? server.env : server.headers;

/** The catalog id, when the server is one of the agent runtime's own. */
export const builtinIdOf = (server: McpServerRuntimeConfig): string | undefined =>
  builtinMcpId(isStdioMcpServer(server) ? server.command : server.url);

/** A folder or a file, also behind an option. A program's switch such as "/c" is none. */
const LOCAL_PATH =
  /(?:^|[=,;:\s])(?:~?\/(?!\/|[a-z]$)|~(?:$|\\)|\.{1,2}[\\/]|[a-z]:[\\/]|\\\\)|^file:|=file:/i;

/** Whether it names what another computer of its user may lack: a folder, a program's place or a service that runs there. */
export function needsItsComputer(server: McpServerRuntimeConfig): boolean {
  if (!isStdioMcpServer(server)) {
    const url = URL.parse(server.url);
    return url !== null && isLoopback(url);
  }
  const values = mcpServerValues(server).map(({ value }) => value);
  const command = builtinIdOf(server) === undefined ? server.command : "";
  return [command, ...server.args, ...values].some((text) => LOCAL_PATH.test(text));
}

/** Whether using the server takes more than the user's choice of an agent. */
export function needsStartApproval(server: McpServerRuntimeConfig): boolean {
  const foreign = server._meta?.["corvane/foreign"];
  const isProgram = isStdioMcpServer(server) && builtinIdOf(server) === undefined;
  return foreign !== undefined && (isProgram || foreign.hostVariables.length > 0);
}

/** The value behind a reference. The application's own variables hold its tokens, and are never resolved. */
export function readHostVariable(reference: string, environment: Environment): string | undefined {
  const name = /^env-ref:\/\/([A-Za-z_]\w*)$/.exec(reference)?.[1];
  const value = name === undefined || /^CORVANE_/i.test(name) ? undefined : environment[name];
  return isString(value) && value ? value : undefined;
}

const isResolvedValue = (value: unknown): value is string =>
  isString(value) && value.length <= MAX_MCP_VALUE_LENGTH;

/** Checks a runtime record as the input that it was saved from. */
export function validateRuntimeRecord(record: ValueRecord): McpConnectorInput {
  const { command, resolvedEnvironment } = record;
  const values = isRecord(resolvedEnvironment) ? Object.entries(resolvedEnvironment) : [];
  return validateMcpConnectorInput(
    {
      ...record,
      catalogId: command === WECOM_MCP_ENDPOINT ? WECOM_MCP_CATALOG_ID : builtinMcpId(String(command)),
      configurationValues: Object.fromEntries(values.filter(([, value]) => isResolvedValue(value))),
    },
    true,
  );
}

function pairsOf(input: McpConnectorInput, resolved: unknown, environment: Environment): NamedValue[] {
  if (!isRecord(resolved)) throw new Error(UNAVAILABLE);
  const referenced = Object.entries(input.environmentReferences).map(([name, reference]) => {
    const value = readHostVariable(reference, environment);
    if (value === undefined) throw new Error("WORKBENCH_MCP_CREDENTIAL_UNAVAILABLE");
    return { name, value };
  });
  const stored = Object.entries(resolved).map(([name, value]) => {
    if (!isResolvedValue(value) || Object.hasOwn(input.environmentReferences, name))
      throw new Error(UNAVAILABLE);
    return { name, value };
  });
  return [...referenced, ...stored];
}

export function workbenchMcpRuntimeConfig(record: unknown, environment: Environment): McpServerRuntimeConfig {
  if (!isRecord(record)) throw new Error(UNAVAILABLE);
  if (record["disabled"] === true) throw new Error("RUDUZOROR_MCP_DISABLED");
  const input = validateRuntimeRecord(record);
  const pairs = pairsOf(input, record["resolvedEnvironment"], environment);
  const { name, command, transport, disabledTools, autoApprove } = input;
  const { id, allowedTools } = record;
  const _meta = present<McpServerMeta>({
    "corvane/connectorId": isString(id) ? id : undefined,
    "corvane/allowedTools": isTextList(allowedTools) ? [...new Set(allowedTools)].sort() : [],
    "corvane/disabledTools": disabledTools?.length ? disabledTools.toSorted() : undefined,
    "corvane/literalHeaders": input.literalHeaders || undefined,
    "corvane/autoApprove": autoApprove?.length ? autoApprove : undefined,
    "corvane/timeoutMs": input.timeoutMs,
  });
  return transport === "STDIO"
    ? { name, command, args: input.arguments, env: pairs, _meta }
    : { name, type: transport === "SSE" ? "sse" : "http", url: command, headers: pairs, _meta };
}

/** A built-in server is started by the desktop, whatever transport its record names. */
export function localBuiltinMcpRuntimeConfig(
  record: unknown,
  environment: Environment,
): McpServerRuntimeConfig {
  if (!isRecord(record)) throw new Error(UNAVAILABLE);
  const isBuiltin = builtinMcpId(String(record["command"])) !== undefined;
  return workbenchMcpRuntimeConfig(isBuiltin ? { ...record, transport: "STDIO" } : record, environment);
}
