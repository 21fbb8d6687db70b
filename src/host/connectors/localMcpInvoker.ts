import {
  builtinIdOf,
  isStdioMcpServer,
  type Environment,
  type McpServerRuntimeConfig,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { McpFailure, type McpChannel, type McpProblem } from "@corvane/mcp/channel.ts";
import { McpClient } from "@corvane/mcp/client.ts";
import { secretsOf } from "@corvane/mcp/secrets.ts";
import { builtinLaunch, serverEnvironment } from "@corvane/mcp/stdioChannel.ts";
import { callServerTool, isToolAllowed, listTools, redactValues } from "@corvane/mcp/tools.ts";
import type { LocalMcpCallOutput } from "../../main/connectors/ports.ts";
import { localServerChannel, type LocalServerOptions } from "./localServers.ts";

const MAX_BYTES = 1024 * 1024;
const DEFAULT_TIMEOUT_MS = 60_000;
const MAX_ERROR_LENGTH = 2_000;

const CODES: Readonly<Record<McpProblem, string>> = {
  CONNECTION: "CONNECTION_FAILED",
  PROTOCOL: "RESULT_INVALID",
  REMOTE: "REMOTE_ERROR",
  TIMEOUT: "TIMEOUT",
  TOO_LARGE: "RESULT_TOO_LARGE",
};

const callFailure = (code: string) => new Error(`ORCHESTRATION_LOCAL_MCP_${code}`);

type Options = LocalServerOptions & { readonly environment: Environment };

/** Calls one tool, in a session of its own. */
export class OrchestrationLocalMcpInvoker {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  async call(
    server: McpServerRuntimeConfig,
    tool: string,
    args: object,
    timeoutMs = DEFAULT_TIMEOUT_MS,
  ): Promise<LocalMcpCallOutput> {
    if (!isToolAllowed(server._meta, tool)) throw callFailure("TOOL_NOT_ALLOWED");
    const clientInfo = { name: "corvane-orchestration", version: "1" };
    const client = new McpClient(await this.#channel(server), { clientInfo, maxBytes: MAX_BYTES });
    const deadline = AbortSignal.timeout(timeoutMs);
    try {
      await client.connect(deadline);
      const { tools } = await listTools(client, deadline);
      if (!tools.some((each) => valueAt(each, "name") === tool)) throw callFailure("TOOL_NOT_FOUND");
      const result = redactValues(await callServerTool(client, tool, args, deadline), secretsOf(server));
      const isError = result["isError"] === true;
      const texts = isError ? result.content.map((item) => valueAt(item, "text")).filter(isString) : [];
      const error = texts.filter(Boolean).join("\n").slice(0, MAX_ERROR_LENGTH);
      return { out: result["structuredContent"] ?? result.content, result, is_error: isError, error };
    } catch (failure) {
      throw failure instanceof McpFailure ? callFailure(CODES[failure.problem]) : failure;
    } finally {
      await client.close();
    }
  }

  async #channel(server: McpServerRuntimeConfig): Promise<McpChannel> {
    if (!isStdioMcpServer(server)) {
      if (server.type !== "http") throw callFailure("CONFIGURATION_INVALID");
      return (await import("@corvane/mcp/httpChannel.ts")).httpChannel(server, fetch);
    }
    const env = serverEnvironment(this.#options.environment, server.env);
    const id = builtinIdOf(server);
    const launch = id === undefined ? { ...server, env } : builtinLaunch(this.#options, id, env);
    return localServerChannel(launch, this.#options.workDirectory);
  }
}
