import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { StringDecoder } from "node:string_decoder";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { isRecord, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** Handles the requests and notifications of the client at the other end. */
export interface Peer {
  request(method: string, params: ValueRecord): Promise<unknown>;
  notify(method: string, params: ValueRecord): void;
}

/** A request error with its own code. Any other error is reported as an internal error. */
export class RequestFailure extends Error {
  readonly code: number;
  readonly data: unknown;

  constructor(code: number, message: string, data?: unknown) {
    super(message);
    this.code = code;
    this.data = data;
  }

  /** The actionable reason, where the message is a general one. */
  get details(): string | undefined {
    const details = isRecord(this.data) ? this.data.details : undefined;
    return typeof details === "string" ? details : undefined;
  }
}

export const INTERNAL_ERROR = -32603;
export const METHOD_UNKNOWN = -32601;
export const PARAMS_INVALID = -32602;

interface PendingRequest {
  resolve(value: unknown): void;
  reject(failure: Error): void;
}

/** JSON-RPC 2.0 with one message per line. Invalid lines are ignored. */
export class Connection {
  readonly #output: Writable;
  readonly #peer: Peer;
  readonly #pending = new Map<unknown, PendingRequest>();
  #nextId = 1;

  constructor(input: Readable, output: Writable, peer: Peer) {
    this.#output = output;
    this.#peer = peer;
    const decoder = new StringDecoder("utf8");
    const lines = new LineSplitter();
    input.on("data", (chunk: Buffer) => {
      lines.append(decoder.write(chunk));
      for (let line = lines.next(); line !== undefined; line = lines.next()) this.#read(line);
    });
  }

  #read(line: string): void {
    const message = parseJson(line);
    if (!isRecord(message)) return;
    const { id, method, params } = message;
    if (typeof method !== "string") return this.#receiveResponse(message);
    const given = isRecord(params) ? params : {};
    if (id === undefined) this.#peer.notify(method, given);
    else void this.#respond(id, method, given);
  }

  #receiveResponse({ id, result, error }: ValueRecord): void {
    const pending = this.#pending.get(id);
    this.#pending.delete(id);
    if (!isRecord(error)) return pending?.resolve(result);
    pending?.reject(new RequestFailure(Number(error.code), String(error.message), error.data));
  }

  async #respond(id: unknown, method: string, params: ValueRecord): Promise<void> {
    try {
      const result = await this.#peer.request(method, params);
      this.send({ id, result: result ?? null });
    } catch (failure) {
      const details = (failure as Partial<Error> | undefined)?.message || "AGENT_REQUEST_FAILED";
      const { code, message, data } =
        failure instanceof RequestFailure
          ? failure
          : new RequestFailure(INTERNAL_ERROR, "Internal error", { details });
      this.send({ id, error: { code, message, data } });
    }
  }

  send(message: object): void {
    this.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
  }

  write(text: string): void {
    this.#output.write(text);
  }

  /** Backpressure: bulk senders wait here, so that output does not pile up for a slow reader. */
  async drained(): Promise<void> {
    if (this.#output.writableNeedDrain) await once(this.#output, "drain");
  }

  notify(method: string, params: object): void {
    this.send({ method, params });
  }

  /** Sends a request to the client. If the signal aborts first, the client receives a cancellation. */
  async request(method: string, params: ValueRecord, signal: AbortSignal): Promise<unknown> {
    signal.throwIfAborted();
    const id = this.#nextId++;
    const response = new Promise((resolve, reject) => this.#pending.set(id, { resolve, reject }));
    const cancel = () => {
      const pending = this.#pending.get(id);
      // The response may have just arrived, in which case there is nothing to cancel.
      if (!pending) return;
      this.#pending.delete(id);
      this.notify("$/cancel_request", { sessionId: params.sessionId, requestId: id });
      pending.reject(signal.reason as Error);
    };
    signal.addEventListener("abort", cancel, { once: true });
    try {
      this.send({ id, method, params });
      return await response;
    } finally {
      signal.removeEventListener("abort", cancel);
    }
  }
}
