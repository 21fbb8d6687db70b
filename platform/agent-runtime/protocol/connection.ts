import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { StringDecoder } from "node:string_decoder";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { isRecord, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** What the program does for the client at the other end. */
export interface Peer {
  request(method: string, params: ValueRecord): Promise<unknown>;
  notify(method: string, params: ValueRecord): void;
}

/** A request that fails with a code of its own. Any other failure answers with the general one. */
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

interface Waiting {
  resolve(value: unknown): void;
  reject(failure: Error): void;
}

/** JSON-RPC 2.0 with one message a line. What is no message is passed over. */
export class Connection {
  readonly #output: Writable;
  readonly #peer: Peer;
  readonly #waiting = new Map<unknown, Waiting>();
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
    if (typeof method !== "string") return this.#receiveAnswer(message);
    const given = isRecord(params) ? params : {};
    if (id === undefined) this.#peer.notify(method, given);
    else void this.#answer(id, method, given);
  }

  #receiveAnswer({ id, result, error }: ValueRecord): void {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (!isRecord(error)) return waiting?.resolve(result);
    waiting?.reject(new RequestFailure(Number(error.code), String(error.message), error.data));
  }

  async #answer(id: unknown, method: string, params: ValueRecord): Promise<void> {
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

  /** Whoever sends much waits here, so that nothing piles up before a slow reader. */
  async drained(): Promise<void> {
    if (this.#output.writableNeedDrain) await once(this.#output, "drain");
  }

  notify(method: string, params: object): void {
    this.send({ method, params });
  }

  /** Asks the client. When the signal fires first, the client hears that nobody waits any more. */
  async request(method: string, params: ValueRecord, signal: AbortSignal): Promise<unknown> {
    signal.throwIfAborted();
    const id = this.#nextId++;
    const answer = new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }));
    const withdraw = () => {
      const waiting = this.#waiting.get(id);
      // The answer may just have come: then there is nothing to take back.
      if (!waiting) return;
      this.#waiting.delete(id);
      this.notify("$/cancel_request", { sessionId: params.sessionId, requestId: id });
      waiting.reject(signal.reason as Error);
    };
    signal.addEventListener("abort", withdraw, { once: true });
    try {
      this.send({ id, method, params });
      return await answer;
    } finally {
      signal.removeEventListener("abort", withdraw);
    }
  }
}
