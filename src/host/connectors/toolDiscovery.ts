/*
 * Asks MCP servers which tools they offer, and returns the list with known secrets masked. Callers
 * differ in how they build the channel and its environment: built-in servers, trusted local
 * programs, and the user's own connectors, which may also be reached over HTTP. From there they
 * share one path that connects, lists, redacts and closes within a single time limit. Failures on
 * that path surface as an error with a short code.
 */
import { existsSync } from "node:fs";
import { BUILTIN_IDS, builtinMcpId } from "@corvane/client-sdk/connectors/catalog.ts";
import {
  DEFAULT_MCP_TIMEOUT_MS,
  hasLineBreakOrNul,
  isMcpTimeout,
} from "@corvane/client-sdk/connectors/input.ts";
import type { McpToolDiscovery, McpToolPaging } from "@corvane/client-sdk/connectors/records.ts";
import {
  isStdioMcpServer,
  readHostVariable,
  validateRuntimeRecord,
  type Environment,
  type McpServerRuntimeConfig,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { isOneOf, isRecord, present } from "@corvane/client-sdk/validation/values.ts";
import { McpFailure, problemOf, type McpChannel } from "@corvane/mcp/channel.ts";
import { McpClient } from "@corvane/mcp/client.ts";
import type { Fetch } from "@corvane/mcp/httpChannel.ts";
import { secretsOf } from "@corvane/mcp/secrets.ts";
import { builtinLaunch, serverEnvironment } from "@corvane/mcp/stdioChannel.ts";
import { listTools, normalizeTool, redactValues } from "@corvane/mcp/tools.ts";
import type { ConnectorToolDiscovery, LocalMcpToolDiscovery } from "../../main/connectors/ports.ts";
import { localServerChannel, type LocalServerOptions } from "./localServers.ts";

const MAX_BYTES = 8 * 1024 * 1024;
const CLIENT_INFO = { name: "corvane", version: "0.2.9" };

/**
 * The message consists of the prefix and the code, so CONFIGURATION gives
 * "RUDUZOROR_MCP_DISCOVERY_CONFIGURATION".
 */
const discoveryFailure = (code: string) => new Error(`RUDUZOROR_MCP_DISCOVERY_${code}`);

/**
 * An oversized answer is reported as a protocol problem, so callers don't meet TOO_LARGE as a code
 * of its own.
 */
const codeOf = (failure: unknown): string => {
  const problem = problemOf(failure);
  return problem === "TOO_LARGE" ? "PROTOCOL" : problem;
};

/** Users can do something about their own connectors' programs. */
const ownCodeOf = (failure: unknown): string => {
  const refusal = failure instanceof McpFailure ? failure.refusal : undefined;
  return refusal === "PROGRAM" || refusal === "EXIT" ? refusal : codeOf(failure);
};

/** One deadline covers the start and every page. No failure carries the server's output. */
async function discoverTools(
  channel: McpChannel,
  timeoutMs: number,
  paging: McpToolPaging | undefined,
  secrets: readonly string[],
  toCode = codeOf,
): Promise<McpToolDiscovery> {
  // The clock starts here, before connecting. With a limit of 30 seconds and a connection that
  // takes 20, listing has 10 left.
  const deadline = AbortSignal.timeout(timeoutMs);
  const client = new McpClient(channel, { clientInfo: CLIENT_INFO, maxBytes: MAX_BYTES });
  try {
    await client.connect(deadline);
    const { tools, nextCursor } = await listTools(client, deadline, paging);
    // A cursor can't be redacted, and goes to a page.
    if (redactValues(nextCursor, secrets) !== nextCursor) throw new McpFailure("PROTOCOL");
    return present({ status: "ready", tools: tools.map((tool) => redactTool(tool, secrets)), nextCursor });
  } catch (failure) {
    // The caught error isn't attached as a cause, because it could hold text from the server.
    throw discoveryFailure(toCode(failure));
  } finally {
    // Also runs when connecting failed. The result is held back until closing has finished.
    await client.close();
  }
}

/** Member by member, so that a value such as "name" leaves the tool's own keys intact. */
function redactTool(tool: unknown, secrets: readonly string[]) {
  const { name, title, description, inputSchema } = normalizeTool(tool);
  // Values are picked by position below, so both lists must keep the same order.
  const redacted = redactValues([name, title, description, inputSchema] as const, secrets);
  return { name: redacted[0], title: redacted[1], description: redacted[2], inputSchema: redacted[3] };
}

/**
 * Starts local programs for discovery. Built-in servers get their launch from the host's options
 * and a stored record, and trusted ones from a complete server configuration.
 */
export class DesktopLocalMcpToolDiscovery implements LocalMcpToolDiscovery {
  readonly #options: LocalServerOptions;

  constructor(options: LocalServerOptions) {
    this.#options = options;
  }

  async discoverBuiltin(record: unknown, environment: Environment, paging?: McpToolPaging) {
    if (!isRecord(record) || !isRecord(record["resolvedEnvironment"]))
      throw discoveryFailure("CONFIGURATION");
    const input = validateRuntimeRecord(record);
    const id = builtinMcpId(input.command);
    const { nodeExecutable, builtinServerEntry, workDirectory } = this.#options;
    // Checked on each call, so a missing runtime or server file is reported as CONFIGURATION
    // before a start is attempted.
    const isInstalled = existsSync(nodeExecutable) && existsSync(builtinServerEntry);
    // The command must name a known built-in server, and built-in servers are started without
    // arguments of the record's own.
    if (!isOneOf(id, BUILTIN_IDS) || input.arguments.length || !isInstalled)
      throw discoveryFailure("CONFIGURATION");
    // A copy, so the validated record stays unchanged. A value read from the host replaces a
    // configured one with the same key.
    const values = { ...input.configurationValues };
    for (const [key, reference] of Object.entries(input.environmentReferences)) {
      const value = readHostVariable(reference, environment);
      // One missing or multi-line value stops the whole discovery, before the program is started.
      if (value === undefined || hasLineBreakOrNul(value)) throw discoveryFailure("CREDENTIAL");
      values[key] = value;
    }
    // The connector's values are spread last and win over host variables of the same name.
    const launch = builtinLaunch(this.#options, id, { ...serverEnvironment(environment, []), ...values });
    const channel = localServerChannel(launch, workDirectory);
    // All configured values count as secrets here, not just those read from host variables, so a
    // plain setting that turns up in a description is masked too.
    const discovery = await discoverTools(channel, input.timeoutMs, paging, Object.values(values));
    // The record's own switches are returned with the tools; a disabled connector is still
    // queried.
    return present({ ...discovery, disabled: input.disabled, disabledTools: input.disabledTools });
  }

  async discoverTrustedStdio(server: McpServerRuntimeConfig, timeoutMs: number, paging?: McpToolPaging) {
    if (!isStdioMcpServer(server) || !server.command || !server.args.length || !isMcpTimeout(timeoutMs))
      throw discoveryFailure("CONFIGURATION");
    // The host's environment isn't handed over here, unlike in connectorToolDiscovery; the
    // variables come from the server's configuration.
    const launch = { ...server, env: serverEnvironment({}, server.env) };
    return discoverTools(localServerChannel(launch, this.#options.workDirectory), timeoutMs, paging, []);
  }
}

/**
 * Returns a function that can be called for many servers; each call opens its own channel and
 * closes it again.
 */
export function connectorToolDiscovery(options: {
  readonly workDirectory: string;
  readonly environment: Environment;
  readonly fetchImpl: Fetch;
}): ConnectorToolDiscovery {
  const { workDirectory, environment, fetchImpl } = options;
  return async (server, paging) => {
    // The HTTP channel is imported when a server first needs it, so local programs do without it.
    const channel = isStdioMcpServer(server)
      ? localServerChannel({ ...server, env: serverEnvironment(environment, server.env) }, workDirectory)
      : (await import("@corvane/mcp/httpChannel.ts")).httpChannel(server, fetchImpl);
    // The default applies to a missing timeout; a stored 0 would be kept.
    const timeoutMs = server._meta?.["corvane/timeoutMs"] ?? DEFAULT_MCP_TIMEOUT_MS;
    return discoverTools(channel, timeoutMs, paging, secretsOf(server), ownCodeOf);
  };
}
