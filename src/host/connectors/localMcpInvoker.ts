/*
 * Prepares and makes one tool call on an MCP server, which is either a local process or a remote
 * HTTP server, and gives the client's failures an ORCHESTRATION_LOCAL_MCP_ code. prepare checks
 * the request, builds a transport for the kind of server, connects, looks the tool up and fits the
 * arguments to its schema. The object it returns makes the call and closes the client on disposal.
 * One deadline covers all of this, and the transport supplies the code for a lost connection.
 */
import { existsSync } from "node:fs";
import { environmentKeyPattern } from "@corvane/client-sdk/agents/workers.ts";
import {
  hasLineBreakOrNul,
  HEADER_NAME,
  isMcpTimeout,
  MAX_MCP_TIMEOUT_MS,
} from "@corvane/client-sdk/connectors/input.ts";
import {
  builtinIdOf,
  isStdioMcpServer,
  type Environment,
  type McpServerRuntimeConfig,
  type NamedValue,
  type RemoteMcpServer,
  type StdioMcpServer,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { parseArgumentFieldText, type ArgumentType } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isRecord, isString, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { McpFailure, type McpChannel, type McpProblem, type McpRefusal } from "@corvane/mcp/channel.ts";
import { McpClient } from "@corvane/mcp/client.ts";
import type { Fetch } from "@corvane/mcp/httpChannel.ts";
import { secretsOf } from "@corvane/mcp/secrets.ts";
import { builtinLaunch, serverEnvironment, type Launch } from "@corvane/mcp/stdioChannel.ts";
import { callServerTool, isToolAllowed, listTools, MAX_PAGES, redactValues } from "@corvane/mcp/tools.ts";
import type { PreparedMcpCall } from "../../main/connectors/ports.ts";
import { localServerChannel, type LocalServerOptions } from "./localServers.ts";

const MAX_BYTES = 1024 * 1024;
const DEFAULT_TIMEOUT_MS = 60_000;
const MAX_ERROR_LENGTH = 2_000;
const CLIENT_INFO = { name: "corvane-orchestration", version: "1" };
/**
 * One to 128 characters without white space or control characters; the u flag makes an emoji of
 * one code point count once.
 */
const TOOL_NAME = /^[^\s\p{Cc}]{1,128}$/u;
const BUILTIN_ID = /^[a-z0-9-]+$/;
/**
 * Printable ASCII without the space, which lies just before the exclamation mark.
 */
const SESSION_ID = /^[!-~]{1,1024}$/;

/**
 * CONNECTION is left out because its code depends on the transport. The Record type makes the
 * compiler ask for an entry when another problem is added.
 */
const CODES: Readonly<Record<Exclude<McpProblem, "CONNECTION">, string>> = {
  PROTOCOL: "RESULT_INVALID",
  REMOTE: "REMOTE_ERROR",
  TIMEOUT: "TIMEOUT",
  TOO_LARGE: "RESULT_TOO_LARGE",
};

/**
 * The keys are unknown so that whatever a server's schema has as a type can be looked up; a list
 * of types finds no check.
 */
const TYPE_CHECKS = new Map<unknown, (value: unknown) => boolean>([
  ["integer", Number.isInteger],
  ["number", Number.isFinite],
  ["array", Array.isArray],
  ["object", isRecord],
  ["boolean", (value) => typeof value === "boolean"],
  ["string", isString],
]);

const callFailure = (code: string) => new Error(`ORCHESTRATION_LOCAL_MCP_${code}`);

type Options = LocalServerOptions & { readonly environment: Environment };

interface Transport {
  readonly channel: McpChannel;
  /**
   * Can differ from the call's timeout, since a remote server's own setting goes first.
   */
  readonly timeoutMs: number;
  /** The client only knows that the connection is gone; this is the code for why. */
  readonly connectionCode: (refusal: McpRefusal | undefined) => string;
}

/** Checks only required arguments and top-level types. */
export function validToolArguments(args: ValueRecord, schema: unknown): boolean {
  if (!isRecord(schema)) return true;
  const { required, properties } = schema;
  // Null counts as not given: it passes for an optional argument of whatever type, and is missing
  // for a required one.
  const given = new Map(Object.entries(args).filter(([, value]) => value !== null && value !== undefined));
  // An absent value and an empty text are both missing, while 0 and false are given.
  const isMissing = (name: unknown) => isString(name) && (given.get(name) ?? "") === "";
  if (Array.isArray(required) && required.some(isMissing)) return false;
  // An argument that the schema does not describe, or whose type has no check, passes.
  return given
    .entries()
    .every(([name, value]) => TYPE_CHECKS.get(valueAt(properties, name, "type"))?.(value) ?? true);
}

/** Arguments with references in them come as texts, such as a list that names a form's field. */
const typedArguments = (args: ValueRecord, schema: unknown): ValueRecord =>
  Object.fromEntries(
    Object.entries(args).map(([name, value]) => {
      // The type comes from the server and may be anything, so the lookup in TYPE_CHECKS has to
      // come before the parse. With the type number, the text "2.5" becomes 2.5.
      const type = valueAt(schema, "properties", name, "type") as ArgumentType;
      return [name, isString(value) && TYPE_CHECKS.has(type) ? parseArgumentFieldText(value, type) : value];
    }),
  );

/**
 * Serves variables and headers alike, so a bad header also ends in ENVIRONMENT_INVALID.
 */
function requireValidValues(values: readonly NamedValue[], namePattern: RegExp): void {
  if (values.some(({ name, value }) => !namePattern.test(name) || hasLineBreakOrNul(value)))
    throw callFailure("ENVIRONMENT_INVALID");
}

function processConfig(server: StdioMcpServer, options: Options): Launch {
  const id = builtinIdOf(server);
  // An id such as csv-mcp-server fits the pattern, while --inspect=x fails at its equals sign.
  if (!server.command || (id !== undefined && !BUILTIN_ID.test(id)))
    throw callFailure("CONFIGURATION_INVALID");
  // Applies to built-in servers alone. Another program that is missing shows when it is started,
  // and becomes CONNECTION_FAILED through connectionCode.
  if (id !== undefined && !(existsSync(options.nodeExecutable) && existsSync(options.builtinServerEntry)))
    throw callFailure("BUILTIN_UNAVAILABLE");
  requireValidValues(server.env, environmentKeyPattern);
  const env = serverEnvironment(options.environment, server.env);
  return id === undefined ? { ...server, env } : builtinLaunch(options, id, env);
}

function processTransport(server: StdioMcpServer, options: Options, timeoutMs: number): Transport {
  return {
    channel: localServerChannel(processConfig(server, options), options.workDirectory),
    timeoutMs,
    connectionCode: (refusal) => (refusal === "PROGRAM" ? "CONNECTION_FAILED" : "CONNECTION_CLOSED"),
  };
}

async function httpTransport(server: RemoteMcpServer, callTimeoutMs: number): Promise<Transport> {
  const { type, url, headers, _meta: meta } = server;
  // URL.parse gives null for an unreadable address, which then fails the pattern just as file:
  // does.
  if (type !== "http" || !/^https?:$/.test(URL.parse(url)?.protocol ?? ""))
    throw callFailure("CONFIGURATION_INVALID");
  requireValidValues(headers, meta?.["corvane/literalHeaders"] ? HEADER_NAME : environmentKeyPattern);

  // Shared by checkedFetch, which records how far the latest POST got, and connectionCode, which
  // reads it once the client reports the connection as lost. Requests with other methods leave it
  // alone, so a GET answered with 405 cannot hide the reason.
  let code = "CONNECTION_FAILED";
  const checkedFetch: Fetch = async (target, init) => {
    const isMessage = init?.method === "POST";
    if (isMessage) code = "CONNECTION_FAILED";
    // A redirect makes fetch reject, so the configured headers are not sent on to another address.
    const response = await fetch(target, { ...init, redirect: "error", cache: "no-store" });
    if (!isMessage || !response.ok) return response;
    // The server has accepted the message, so only its response can be invalid now.
    code = "RESULT_INVALID";
    const sessionId = response.headers.get("mcp-session-id");
    if (sessionId === null || SESSION_ID.test(sessionId)) return response;
    code = "PROTOCOL_INVALID";
    // Gives up the unread body, which could otherwise hold the connection open.
    await response.body?.cancel();
    throw callFailure(code);
  };
  const { httpChannel } = await import("@corvane/mcp/httpChannel.ts");
  // A missing setting becomes 0, which is no valid timeout, so the call's own applies; a setting
  // above the maximum is cut to it.
  const configured = Math.min(meta?.["corvane/timeoutMs"] ?? 0, MAX_MCP_TIMEOUT_MS);
  return {
    channel: httpChannel(server, checkedFetch),
    timeoutMs: isMcpTimeout(configured) ? configured : callTimeoutMs,
    connectionCode: () => code,
  };
}

/** Reads no further than the page that has the tool. */
async function findTool(client: McpClient, name: string, signal: AbortSignal): Promise<unknown> {
  const cursors = new Set<string>();
  let cursor: string | undefined;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const { tools, nextCursor } = await listTools(client, signal, { cursor, singlePage: true });
    const tool = tools.find((each) => valueAt(each, "name") === name);
    if (tool) return tool;
    if (nextCursor === undefined) break;
    // A cursor that comes back means that the pages run in a circle. MAX_PAGES ends the search
    // when a server keeps sending new ones.
    if (cursors.has(nextCursor)) throw callFailure("RESULT_INVALID");
    cursors.add((cursor = nextCursor));
  }
  throw callFailure("TOOL_NOT_FOUND");
}

function errorText(content: readonly unknown[]): string {
  // Items of other types become false and are filtered out, as are empty texts, which would leave
  // blank lines.
  const texts = content.map((item) => valueAt(item, "type") === "text" && valueAt(item, "text"));
  return texts.filter(isString).filter(Boolean).join("\n").slice(0, MAX_ERROR_LENGTH);
}

/** Each call of a tool has a session of its own. */
export class OrchestrationLocalMcpInvoker {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /**
   * Does everything short of the call, so bad arguments are refused before the tool can have an
   * effect. On success the caller owns the session and must dispose of it.
   */
  async prepare(
    server: McpServerRuntimeConfig,
    tool: string,
    given: object,
    timeoutMs = DEFAULT_TIMEOUT_MS,
  ): Promise<PreparedMcpCall> {
    if (!TOOL_NAME.test(tool) || !isMcpTimeout(timeoutMs) || !isRecord(given))
      throw callFailure("CONFIGURATION_INVALID");
    if (!isToolAllowed(server._meta, tool)) throw callFailure("TOOL_NOT_ALLOWED");
    const transport = isStdioMcpServer(server)
      ? processTransport(server, this.#options, timeoutMs)
      : await httpTransport(server, timeoutMs);
    const client = new McpClient(transport.channel, { clientInfo: CLIENT_INFO, maxBytes: MAX_BYTES });
    // Starts before the connection and is never renewed: if connecting and listing take 10 of 60
    // seconds, 50 remain for the call, less the time the caller waits before making it.
    const deadline = AbortSignal.timeout(transport.timeoutMs);
    let isConnected = false;
    let args = given;
    const coded = (failure: unknown) => {
      // Errors from callFailure already have their code and pass through, as do unexpected ones.
      if (!(failure instanceof McpFailure)) return failure;
      const { problem, refusal } = failure;
      // Before the handshake is complete the server does not speak the protocol as expected;
      // afterwards the same problem means a bad result.
      if (problem === "PROTOCOL" && !isConnected) return callFailure("PROTOCOL_INVALID");
      return callFailure(problem === "CONNECTION" ? transport.connectionCode(refusal) : CODES[problem]);
    };
    try {
      await client.connect(deadline);
      isConnected = true;
      const schema = valueAt(await findTool(client, tool, deadline), "inputSchema");
      args = typedArguments(given, schema);
      if (!validToolArguments(args, schema)) throw callFailure("ARGUMENTS_INVALID");
    } catch (failure) {
      // The caller has nothing to dispose of yet, so the client must be closed here.
      await client.close();
      throw coded(failure);
    }
    return {
      async call() {
        try {
          // Redacted before it is taken apart, so that out, result and error all come from the
          // text without the server's secrets.
          const result = redactValues(await callServerTool(client, tool, args, deadline), secretsOf(server));
          const isError = result["isError"] === true;
          const error = isError ? errorText(result.content) : "";
          // A tool's own error is returned, not thrown. The content list stands in for out when
          // there is no structured content.
          return { out: result["structuredContent"] ?? result.content, result, is_error: isError, error };
        } catch (failure) {
          throw coded(failure);
        }
      },
      [Symbol.asyncDispose]: () => client.close(),
    };
  }
}
