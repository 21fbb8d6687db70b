import { DEFAULT_MCP_TIMEOUT_MS } from "@corvane/client-sdk/connectors/input.ts";
import type { McpTool } from "@corvane/client-sdk/connectors/records.ts";
import type { McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { McpFailure, type McpChannel } from "@corvane/mcp/channel.ts";
import { McpClient } from "@corvane/mcp/client.ts";
import { secretsOf } from "@corvane/mcp/secrets.ts";
import {
  callServerTool,
  isToolAllowed,
  listTools,
  normalizeTool,
  redactValues,
  type ToolCallResult,
} from "@corvane/mcp/tools.ts";

/** From one request to the next. */
const MAX_BYTES = 16 * 1024 * 1024;

export interface ServerTool extends McpTool {
  /** The server's own claim. */
  readonly isReadOnly: boolean;
}

/** A session's connection to one server. Nothing that it returns holds the server's secrets. */
export class McpConnection {
  readonly server: McpServerRuntimeConfig;
  tools: readonly ServerTool[] = [];
  /** The server has reported that its tools changed. */
  isStale = false;
  readonly #client: McpClient;
  readonly #secrets: readonly string[];

  constructor(server: McpServerRuntimeConfig, channel: McpChannel) {
    this.server = server;
    this.#secrets = secretsOf(server);
    this.#client = new McpClient(channel, {
      clientInfo: { name: "corvane-agent", version: "1" },
      maxBytes: MAX_BYTES,
      onNotification: (method) => {
        this.isStale ||= method === "notifications/tools/list_changed";
      },
    });
  }

  get isClosed(): boolean {
    return this.#client.isClosed;
  }

  #deadline(): AbortSignal {
    return AbortSignal.timeout(this.server._meta?.["corvane/timeoutMs"] ?? DEFAULT_MCP_TIMEOUT_MS);
  }

  async open(): Promise<void> {
    await this.#client.connect(this.#deadline());
    await this.refresh();
  }

  async refresh(): Promise<void> {
    this.isStale = false;
    const { tools } = await listTools(this.#client, this.#deadline());
    this.tools = tools
      .map((tool) => ({
        ...redactValues(normalizeTool(tool), this.#secrets),
        isReadOnly: valueAt(tool, "annotations", "readOnlyHint") === true,
      }))
      .filter(({ name }) => isToolAllowed(this.server._meta, name));
  }

  async call(name: string, input: object, signal: AbortSignal): Promise<ToolCallResult> {
    this.#client.resetBudget();
    try {
      const result = await callServerTool(
        this.#client,
        name,
        input,
        AbortSignal.any([signal, this.#deadline()]),
      );
      return redactValues(result, this.#secrets);
    } catch (failure) {
      if (!(failure instanceof McpFailure)) throw failure;
      throw new McpFailure(failure.problem, redactValues(failure.detail, this.#secrets));
    }
  }

  close(): Promise<void> {
    return this.#client.close();
  }
}
