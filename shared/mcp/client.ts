import { isRecord, isString, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { McpFailure, type McpChannel } from "./channel.ts";

export const PROTOCOLS = ["2024-11-05", "2025-03-26", "2025-06-18", "2025-11-25"];
export const REQUESTED_PROTOCOL = "2025-03-26";
const METHOD_NOT_FOUND = -32601;

export interface McpClientOptions {
  readonly clientInfo: { readonly name: string; readonly version: string };
  /** How much the server may send until `resetBudget`; more ends the connection. */
  readonly maxBytes: number;
  readonly onNotification?: (method: string) => void;
  /** The folders to work in, for a server that asks. */
  readonly roots?: readonly McpRoot[] | undefined;
}

export interface McpRoot {
  /** The address of a folder. */
  readonly uri: string;
  readonly name: string;
}

/** One connection to a server. Whatever the server does, every request settles by its signal at the latest. */
export class McpClient {
  readonly #channel: McpChannel;
  readonly #options: McpClientOptions;
  readonly #pending = new Map<number, PromiseWithResolvers<unknown>>();
  #nextId = 1;
  #bytes = 0;
  #failure: McpFailure | undefined;
  #closing: Promise<void> | undefined;

  constructor(channel: McpChannel, options: McpClientOptions) {
    this.#channel = channel;
    this.#options = options;
  }

  get isClosed(): boolean {
    return this.#failure !== undefined;
  }

  /** Returns the server's capabilities. */
  async connect(signal: AbortSignal): Promise<unknown> {
    await this.#wait(0, signal, async () => {
      await this.#channel.open({
        message: (message) => this.#receive(message),
        admits: (bytes) => this.#admits(bytes),
        ended: (refusal) => void this.close(new McpFailure("CONNECTION", undefined, refusal)),
      });
      this.#pending.get(0)?.resolve(undefined);
    });
    const { clientInfo, roots } = this.#options;
    const capabilities = roots ? { roots: {} } : {};
    const params = { protocolVersion: REQUESTED_PROTOCOL, capabilities, clientInfo };
    const result = await this.request("initialize", params, signal);
    const version = valueAt(result, "protocolVersion");
    if (!isString(version) || !PROTOCOLS.includes(version)) throw new McpFailure("PROTOCOL");
    this.#channel.setProtocolVersion?.(version);
    // Over HTTP, the next request could overtake it.
    await this.#wait(0, signal, async () => {
      await this.#send({ method: "notifications/initialized", params: {} });
      this.#pending.get(0)?.resolve(undefined);
    });
    return valueAt(result, "capabilities");
  }

  /** Fails with "TIMEOUT" when the signal is a timeout's, and else with the signal's reason. */
  async request(method: string, params: object, signal: AbortSignal): Promise<unknown> {
    const id = this.#nextId++;
    try {
      return await this.#wait(id, signal, () => this.#send({ id, method, params }));
    } catch (failure) {
      if (signal.aborted && method === "tools/call")
        this.#post({ method: "notifications/cancelled", params: { requestId: id } });
      throw failure;
    }
  }

  resetBudget(): void {
    this.#bytes = 0;
  }

  close(failure = new McpFailure("CONNECTION")): Promise<void> {
    this.#failure ??= failure;
    for (const { reject } of this.#pending.values()) reject(this.#failure);
    // Deferred, because a channel reports its end while it closes.
    return (this.#closing ??= Promise.resolve().then(() => this.#channel.close()));
  }

  async #wait(id: number, signal: AbortSignal, start: () => Promise<void>): Promise<unknown> {
    if (this.#failure) throw this.#failure;
    const pending = Promise.withResolvers<unknown>();
    const abort = () =>
      pending.reject(signal.reason?.name === "TimeoutError" ? new McpFailure("TIMEOUT") : signal.reason);
    this.#pending.set(id, pending);
    signal.addEventListener("abort", abort);
    if (signal.aborted) abort();
    else
      start().catch((cause: unknown) =>
        pending.reject(cause instanceof McpFailure ? cause : new McpFailure("CONNECTION")),
      );
    try {
      return await pending.promise;
    } finally {
      this.#pending.delete(id);
      signal.removeEventListener("abort", abort);
    }
  }

  #send(message: object): Promise<void> {
    return this.#channel.send({ jsonrpc: "2.0", ...message });
  }

  #post(message: object): void {
    if (!this.#failure) this.#send(message).catch(() => undefined);
  }

  #admits(bytes: number): boolean {
    this.#bytes += bytes;
    if (this.#bytes > this.#options.maxBytes) void this.close(new McpFailure("TOO_LARGE"));
    return !this.#failure;
  }

  #receive(message: unknown): void {
    if (!isRecord(message)) return;
    const { id, method } = message;
    if (isString(method)) return this.#serve(method, id);
    const pending = /^[1-9]\d*$/.test(String(id)) ? this.#pending.get(Number(id)) : undefined;
    if (pending) settle(pending, message);
  }

  #serve(method: string, id: unknown): void {
    const { onNotification, roots } = this.#options;
    if (id === undefined) onNotification?.(method);
    else if (method === "ping") this.#post({ id, result: {} });
    else if (method === "roots/list" && roots) this.#post({ id, result: { roots } });
    else this.#post({ id, error: { code: METHOD_NOT_FOUND, message: "Method not found" } });
  }
}

function settle({ resolve, reject }: PromiseWithResolvers<unknown>, response: ValueRecord): void {
  const detail = valueAt(response, "error", "message");
  if ("error" in response) reject(new McpFailure("REMOTE", isString(detail) ? detail : undefined));
  else if ("result" in response) resolve(response["result"]);
  else reject(new McpFailure("PROTOCOL"));
}
