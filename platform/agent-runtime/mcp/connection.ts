/*
 * Keeps one server's MCP client usable while its session lasts: connects it, lists its tools,
 * calls them, and takes the server's secrets out of the list, the results and the failures of
 * calls. Listing and calling both go through one wrapper, which swaps the client when the server
 * refuses the session and then sends the request once more. Until the first listing there are no
 * tools. A notice that they changed just sets a flag; nothing here lists them again by itself.
 */
import { awakeTimeout } from "@corvane/client-sdk/async/sleep.ts";
import { DEFAULT_MCP_TIMEOUT_MS } from "@corvane/client-sdk/connectors/input.ts";
import type { McpTool } from "@corvane/client-sdk/connectors/records.ts";
import type { McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { McpFailure, type McpChannel } from "@corvane/mcp/channel.ts";
import { McpClient, type McpRoot } from "@corvane/mcp/client.ts";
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
  /** Its switches for tools may change; its address and credentials don't. */
  server: McpServerRuntimeConfig;
  /** The server has reported that its tools changed. */
  isStale = false;
  /** It has listed its tools. */
  hasOpened = false;
  readonly #channel: McpChannel;
  readonly #secrets: readonly string[];
  readonly #roots: readonly McpRoot[] | undefined;
  #client: McpClient;
  #renewal: Promise<unknown> = Promise.resolve();
  #tools: readonly ServerTool[] = [];

  constructor(server: McpServerRuntimeConfig, channel: McpChannel, roots?: readonly McpRoot[]) {
    this.server = server;
    this.#roots = roots;
    this.#secrets = secretsOf(server);
    this.#channel = channel;
    // Comes last, since the client is built from the channel and the roots.
    this.#client = this.#createClient();
  }

  get tools(): readonly ServerTool[] {
    return this.#tools.filter(({ name }) => isToolAllowed(this.server._meta, name));
  }

  #createClient(): McpClient {
    return new McpClient(this.#channel, {
      clientInfo: { name: "corvane-agent", version: "1" },
      maxBytes: MAX_BYTES,
      roots: this.#roots,
      onNotification: (method) => {
        this.isStale ||= method === "notifications/tools/list_changed";
      },
    });
  }

  get isClosed(): boolean {
    return this.#client.isClosed;
  }

  #deadline(): AbortSignal {
    return awakeTimeout(this.server._meta?.["corvane/timeoutMs"] ?? DEFAULT_MCP_TIMEOUT_MS);
  }

  async open(): Promise<void> {
    await this.#client.connect(this.#deadline());
    await this.refresh();
    this.hasOpened = true;
  }

  async refresh(): Promise<void> {
    // Cleared before the listing, so that a change reported while it runs sets the flag again.
    this.isStale = false;
    const { tools } = await this.#inSession((client) => listTools(client, this.#deadline()));
    this.#tools = tools.map((tool) => ({
      ...redactValues(normalizeTool(tool), this.#secrets),
      isReadOnly: valueAt(tool, "annotations", "readOnlyHint") === true,
    }));
  }

  /** A server that has restarted refuses what belongs to the old session, so it is sent again in a new one. */
  async #inSession<Result>(request: (client: McpClient) => Promise<Result>): Promise<Result> {
    const client = this.#client;
    try {
      return await request(client);
    } catch (failure) {
      if (!(failure instanceof McpFailure && failure.refusal === "SESSION")) throw failure;
      // Several requests may be refused together. The first still finds its own client in place
      // and replaces it before anything is awaited; the others find a new one and just wait for
      // the same renewal.
      if (client === this.#client) {
        const renewed = (this.#client = this.#createClient());
        this.#renewal = client
          .close()
          .then(() => renewed.connect(this.#deadline()))
          .catch(async (cause: unknown) => {
            await renewed.close();
            throw cause;
          });
      }
      await this.#renewal;
      // Not caught again: a second refusal goes to the caller, so a request is sent twice at most.
      return request(this.#client);
    }
  }

  async call(name: string, input: object, signal: AbortSignal): Promise<ToolCallResult> {
    try {
      const result = await this.#inSession((client) => {
        // On whichever client serves this attempt; the deadline below is new for each attempt,
        // too.
        client.resetBudget();
        return callServerTool(client, name, input, AbortSignal.any([signal, this.#deadline()]), []);
      });
      return redactValues(result, this.#secrets);
    } catch (failure) {
      if (!(failure instanceof McpFailure)) throw failure;
      // Problem and refusal stay as they are, since connectorFailure chooses its error by them.
      throw new McpFailure(failure.problem, redactValues(failure.detail, this.#secrets), failure.refusal);
    }
  }

  close(): Promise<void> {
    return this.#client.close();
  }
}
