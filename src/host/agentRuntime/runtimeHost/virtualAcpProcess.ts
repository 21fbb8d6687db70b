import { EventEmitter } from "node:events";
import { PassThrough, Readable, Writable } from "node:stream";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";

/** What a channel needs of the host that owns it. */
export interface ChannelHost {
  write(channel: VirtualAcpProcess, text: string): void;
  closeChannel(channel: VirtualAcpProcess): void;
  terminate(channel: VirtualAcpProcess): void;
}

interface ChannelEvents {
  error: [failure: Error];
  close: [code: number | null, signal: NodeJS.Signals | null];
}

/**
 * One conversation's share of the agent runtime. It has the shape of a child process, so that a session
 * runs over it as over a runtime of its own; ending it for good ends the runtime for everybody.
 */
export class VirtualAcpProcess extends EventEmitter<ChannelEvents> {
  readonly corvaneSharedRuntime = true;
  readonly host: ChannelHost;
  readonly channelId: number;
  readonly stdin: Writable;
  /** Carries texts: nothing is encoded to be decoded again at once. */
  readonly stdout = new Readable({ encoding: "utf8", read: () => undefined });
  readonly stderr = new PassThrough();
  readonly pid = undefined;
  killed = false;
  exitCode: number | null = null;
  signalCode: NodeJS.Signals | null = null;
  readonly #input = new LineSplitter();
  #finished = false;
  #failed = false;

  constructor(host: ChannelHost, channelId: number) {
    super();
    this.host = host;
    this.channelId = channelId;
    this.stdin = new Writable({
      decodeStrings: false,
      write: (chunk: string | Buffer, _encoding, done) => {
        try {
          host.write(this, chunk.toString());
          done();
        } catch (failure) {
          done(failure instanceof Error ? failure : new Error("WORKBENCH_RUNTIME_CHANNEL_WRITE_FAILED"));
        }
      },
      final: (done) => {
        host.closeChannel(this);
        done();
      },
    });
  }

  corvaneCloseChannel(): void {
    this.host.closeChannel(this);
  }

  corvaneTerminateRuntime(): void {
    this.host.terminate(this);
  }

  kill(): boolean {
    if (this.#finished) return false;
    this.killed = true;
    this.host.terminate(this);
    return true;
  }

  /** Hands over every line that the text completes. */
  appendInput(text: string, take: (line: string) => void): void {
    this.#input.append(text);
    for (let line = this.#input.next(); line !== undefined; line = this.#input.next()) take(line);
  }

  receive(line: string): void {
    if (!this.#finished) this.stdout.push(`${line}\n`);
  }

  receiveDiagnostic(bytes: Uint8Array): void {
    if (!this.#finished) this.stderr.write(bytes);
  }

  fail(failure: Error): void {
    if (this.#finished || this.#failed) return;
    this.#failed = true;
    // An error without a listener would be thrown, at the other channels' expense.
    if (this.listenerCount("error")) this.emit("error", failure);
  }

  finish(code: number | null, signal: NodeJS.Signals | null): void {
    if (this.#finished) return;
    this.#finished = true;
    this.exitCode = code;
    this.signalCode = signal;
    this.stdout.push(null);
    this.stderr.end();
    queueMicrotask(() => this.emit("close", code, signal));
  }
}
