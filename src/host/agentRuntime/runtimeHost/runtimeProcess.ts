import type { ChildProcess } from "node:child_process";
import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { waitFor } from "../../../shared/async/waitFor.ts";
import { hasEnded, killLeftovers, signalProcessTree, stopProcessTree } from "../../processes/stopTree.ts";
import { takeLines } from "../../processes/takeLines.ts";
import type { RuntimeInput } from "./channelRouting.ts";

/** How long a runtime has to exit after a stop request, and again after a kill. */
const END_WAIT_MS = 2000;
/** A write fails because the runtime has died, most of the time; its end then follows at once. */
const DEATH_NOTICE_MS = 500;

export interface RuntimeOwner {
  /** What it throws fails the runtime. */
  receive(line: string): void;
  receiveDiagnostic(bytes: Buffer): void;
  /** The runtime can't be used any more, though it may still live. */
  fail(failure: Error): void;
  end(code: number | null, signal: NodeJS.Signals | null): void;
}

export const processFailure = ({ message }: Error): Error =>
  new Error(`WORKBENCH_RUNTIME_HOST_PROCESS_ERROR: ${message}`);

/** One life of the agent runtime: its process with all that it starts, and the lines to and from it. */
export class AgentRuntimeProcess implements RuntimeInput {
  readonly generation: number;
  readonly #child: ChildProcess;
  readonly #owner: RuntimeOwner;
  readonly #lines = new LineSplitter();
  readonly #decoder = new StringDecoder("utf8");
  readonly #ended = Promise.withResolvers<void>();
  #failed = false;
  #hasEnded = false;
  #stopping: Promise<void> | undefined;

  constructor(child: ChildProcess, generation: number, owner: RuntimeOwner) {
    this.#child = child;
    this.generation = generation;
    this.#owner = owner;
    child.on("error", (failure) => {
      this.#fail(processFailure(failure));
      if (child.pid === undefined) this.#end(null, null);
    });
    child.once("exit", (code, signal) => void this.#collect(code, signal));
    // A process that could not be made may lack its streams.
    child.stdin?.on("error", (failure) => void this.#failWrite(failure));
    child.stderr?.on("data", (chunk: Buffer) => this.#owner.receiveDiagnostic(chunk));
    const read = child.stdout ? this.#read(child.stdout) : Promise.resolve();
    child.once("close", (code, signal) => void read.then(() => this.#end(code, signal)));
    process.on("exit", this.#killAtOnce);
  }

  /** Settles after the owner has been notified of the exit. */
  get ended(): Promise<void> {
    return this.#ended.promise;
  }

  /** Whether the runtime is there and of use. */
  get isUsable(): boolean {
    return !this.#failed && !this.#stopping && this.#isAlive;
  }

  get #isAlive(): boolean {
    return !this.#hasEnded && !hasEnded(this.#child);
  }

  /** The process is created when this settles; what it then does is not waited for. */
  async created(timeoutMs: number): Promise<void> {
    const created = Promise.withResolvers<void>();
    this.#child.once("spawn", created.resolve);
    this.#child.once("error", (failure) => created.reject(processFailure(failure)));
    this.#child.once("close", (code) =>
      created.reject(new Error(`WORKBENCH_RUNTIME_HOST_PROCESS_EXIT_${code ?? 1}`)),
    );
    if (await waitFor(created.promise, timeoutMs)) return;
    void this.stop();
    throw new Error("WORKBENCH_RUNTIME_HOST_START_TIMEOUT");
  }

  send(line: string): void {
    const { stdin } = this.#child;
    if (!this.#isAlive || !stdin?.writable) throw new Error("WORKBENCH_RUNTIME_HOST_UNAVAILABLE");
    stdin.write(`${line}\n`);
  }

  async #read(stdout: Readable): Promise<void> {
    try {
      for await (const chunk of stdout as AsyncIterable<Buffer>) {
        this.#lines.append(this.#decoder.write(chunk));
        await takeLines(this.#lines, (line) => this.#take(line));
      }
    } catch (failure) {
      // Only an exit interrupts reading, and it is reported separately.
      if (this.#isAlive) this.#fail(failure as Error);
    }
  }

  /**
   * A runtime that is being ended is still read, so that it doesn't hang on its way out, but ignored: the
   * turns that it gives up would look as if their users had cancelled them.
   */
  #take(line: string): void {
    if (this.#stopping || this.#hasEnded || line.trim() === "") return;
    try {
      this.#owner.receive(line);
    } catch (failure) {
      this.#fail(failure as Error);
    }
  }

  #fail(failure: Error): void {
    if (this.#failed || this.#hasEnded) return;
    this.#failed = true;
    this.#owner.fail(failure);
    void this.stop();
  }

  async #failWrite({ message }: Error): Promise<void> {
    if (await waitFor(this.ended, DEATH_NOTICE_MS)) return;
    this.#fail(new Error(`WORKBENCH_RUNTIME_HOST_WRITE_FAILED: ${message}`));
  }

  /** Ends the process with all that it has started; settles when it has ended, or can't be made to. */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop();
    return this.#stopping;
  }

  async #stop(): Promise<void> {
    this.#child.stdin?.end();
    // The end of its input is all that Windows has to ask it with: a signal would kill it in its work.
    if (process.platform === "win32") await waitFor(this.ended, END_WAIT_MS);
    if (!(await stopProcessTree(this.#child, END_WAIT_MS))) this.#end(null, "SIGKILL");
    await this.ended;
  }

  /** What the runtime has left running must neither outlive it nor hold its output open. */
  async #collect(code: number | null, signal: NodeJS.Signals | null): Promise<void> {
    killLeftovers(this.#child);
    if (!(await waitFor(this.ended, END_WAIT_MS))) this.#end(code, signal);
  }

  readonly #killAtOnce = (): void => {
    signalProcessTree(this.#child, "SIGKILL");
  };

  #end(code: number | null, signal: NodeJS.Signals | null): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    process.off("exit", this.#killAtOnce);
    this.#child.stdout?.destroy();
    this.#child.stderr?.destroy();
    // Half a message is no regular end, whatever the runtime says.
    const isCut = (this.#lines.rest + this.#decoder.end()).trim() !== "";
    this.#owner.end(isCut ? 1 : code, signal);
    this.#ended.resolve();
  }
}
