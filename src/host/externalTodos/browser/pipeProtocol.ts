import type { ChildProcess } from "node:child_process";
import { Readable, Writable } from "node:stream";
import { isRecord, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** Only ends what hangs: a busy computer takes long to start a browser, and a slow site to answer it. */
const COMMAND_TIMEOUT_MS = 60_000;

export const BROWSER_CLOSED = "OSTREL_KELT_EXTERNAL_BROWSER_CLOSED";
const COMMAND_TIMED_OUT = "OSTREL_KELT_EXTERNAL_BROWSER_TIMEOUT";
const PIPE_FAILED = "OSTREL_KELT_EXTERNAL_BROWSER_PIPE_FAILED";

interface PendingCommand {
  readonly resolve: (result: ValueRecord) => void;
  readonly reject: (failure: Error) => void;
  readonly timer: NodeJS.Timeout;
}

/**
 * The developer-tools protocol on a browser's two pipes. Failures hold codes only: the browser's own messages can
 * name an address with a login ticket in it.
 */
export class ChromiumPipeProtocol {
  readonly #input: Writable;
  readonly #pending = new Map<number, PendingCommand>();
  #lastId = 0;
  #closed = false;

  constructor(child: ChildProcess) {
    const [, , , input, output] = child.stdio;
    if (!(input instanceof Writable) || !(output instanceof Readable)) throw new Error(PIPE_FAILED);
    this.#input = input;
    // The command that was being written fails; without a listener, the whole process would.
    input.on("error", () => undefined);
    output.on("error", () => this.close());
    let parts: Buffer[] = [];
    output.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        this.#receive(Buffer.concat([...parts, chunk.subarray(start, end)]).toString("utf8"));
        parts = [];
        start = end + 1;
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
    child.once("error", () => this.close());
    child.once("exit", () => this.close());
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** With a session id for one of the browser's tabs. */
  command(method: string, params: ValueRecord = {}, sessionId?: string): Promise<ValueRecord> {
    if (this.#closed) return Promise.reject(new Error(BROWSER_CLOSED));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      const fail = (code: string) => this.#take(id)?.reject(new Error(code));
      const timer = setTimeout(fail, COMMAND_TIMEOUT_MS, COMMAND_TIMED_OUT);
      this.#pending.set(id, { resolve, reject, timer });
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`, (failure) => {
        if (failure) fail(PIPE_FAILED);
      });
    });
  }

  /** The process goes on: whoever started it ends it. */
  close(): void {
    this.#closed = true;
    for (const id of this.#pending.keys()) this.#take(id)?.reject(new Error(BROWSER_CLOSED));
  }

  #take(id: number): PendingCommand | undefined {
    const pending = this.#pending.get(id);
    clearTimeout(pending?.timer);
    this.#pending.delete(id);
    return pending;
  }

  #receive(frame: string): void {
    const message = parseJson(frame);
    if (!isRecord(message) || typeof message["id"] !== "number") return;
    const pending = this.#take(message["id"]);
    const { error, result } = message;
    if (!isRecord(error)) return pending?.resolve(isRecord(result) ? result : {});
    const code = typeof error["code"] === "number" ? String(error["code"]) : "";
    pending?.reject(new Error(`OSTREL_KELT_EXTERNAL_BROWSER_PROTOCOL_FAILED:${code}`));
  }
}
