import { spawn, type ChildProcess } from "node:child_process";
import { StringDecoder } from "node:string_decoder";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { killLeftovers, signalProcessTree } from "../../processes/stopTree.ts";

export const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const MAX_STDERR_BYTES = 64 * 1024;
const AUXILIARY_TIMEOUT_MS = 15 * 60_000;

export type EngineEnvironment = Readonly<Record<string, string>>;

/** What one child run yields; the run itself never fails. */
export interface ProcessOutcome {
  readonly output: string;
  readonly exitCode: number | null;
  readonly signal: NodeJS.Signals | null;
  /** Of the platform. Its message is never shown or logged. */
  readonly error?: unknown;
  /** Stable code of a failure on this side: cancelled, out of time, too much output, not started. */
  readonly failure?: string;
  /** The end of it. It may quote documents. */
  readonly stderr?: string;
}

/** Keeps what happened during an installation. */
export interface ProcessRecorder {
  process(outcome: ProcessOutcome): unknown;
}

export interface ProcessOptions {
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal;
  readonly input?: string;
  /** The complete environment; the host's own without it. */
  readonly env?: EngineEnvironment;
  readonly diagnostic?: ProcessRecorder;
}

/** Stops a child with everything that it has started, at once: its working copies are removed next. */
export const stopEngineTree = (child: ChildProcess): void => signalProcessTree(child, "SIGKILL");

/** A child that leads a process group of its own, and a promise that it and its output have ended. */
export function startEngineChild(
  command: string,
  args: readonly string[],
  env: EngineEnvironment | undefined,
): { readonly child: ChildProcess; readonly closed: Promise<void> } {
  const child = spawn(command, args, {
    env,
    stdio: "pipe",
    windowsHide: true,
    detached: process.platform !== "win32",
  });
  // What the engine left running would hold its output open.
  child.once("exit", () => killLeftovers(child));
  const closed = new Promise<void>((resolve) => {
    child.once("close", () => resolve());
    // A child that was never started may not close.
    child.on("error", () => child.pid === undefined && resolve());
  });
  return { child, closed };
}

/** Holds the last bytes of a stream, beginning with a whole character. */
class Tail {
  #bytes: Buffer = Buffer.alloc(0);

  append(chunk: Buffer): void {
    const all = Buffer.concat([this.#bytes, chunk]);
    let start = Math.max(0, all.length - MAX_STDERR_BYTES);
    while (start > 0 && ((all[start] ?? 0) & 0xc0) === 0x80) start += 1;
    this.#bytes = all.subarray(start);
  }

  get text(): string | undefined {
    return this.#bytes.length > 0 ? this.#bytes.toString() : undefined;
  }
}

/** Gives each complete line to `onLine` as soon as it has arrived. */
export async function executeProcess(
  command: string,
  args: readonly string[],
  { timeoutMs, signal, input, env }: ProcessOptions,
  onLine?: (line: string) => void,
): Promise<ProcessOutcome> {
  const timeout = timeoutMs === undefined ? undefined : AbortSignal.timeout(timeoutMs);
  const stop = AbortSignal.any([signal, timeout].filter((each) => each !== undefined));
  const abortCode = () =>
    signal?.aborted
      ? "DESENSITIZATION_PROCESS_CANCELLED"
      : timeout?.aborted
        ? "DESENSITIZATION_PROCESS_TIMEOUT"
        : undefined;
  const failed = () => abortCode() ?? "DESENSITIZATION_PROCESS_FAILED";

  let started: ReturnType<typeof startEngineChild>;
  try {
    started = startEngineChild(command, args, env);
  } catch (error) {
    return { output: "", exitCode: null, signal: null, error, failure: failed() };
  }
  const { child, closed } = started;
  const decoder = new StringDecoder();
  const lines = new LineSplitter();
  const stderr = new Tail();
  let output = "";
  let size = 0;
  let failure: string | undefined;
  let error: unknown;

  const take = (text: string) => {
    output += text;
    if (!onLine) return;
    lines.append(text);
    for (let line = lines.next(); line !== undefined; line = lines.next()) onLine(line);
  };
  const stopTree = () => stopEngineTree(child);
  child.on("error", (reason) => {
    error ??= reason;
    failure ??= failed();
  });
  child.stdout?.on("data", (chunk: Buffer) => {
    if (failure !== undefined) return;
    size += chunk.length;
    if (size <= MAX_OUTPUT_BYTES) return take(decoder.write(chunk));
    failure = "DESENSITIZATION_PROCESS_OUTPUT_LIMIT";
    stopTree();
  });
  child.stderr?.on("data", (chunk: Buffer) => stderr.append(chunk));
  child.stdin?.on("error", () => undefined);
  child.stdin?.end(input);
  if (stop.aborted) stopTree();
  else stop.addEventListener("abort", stopTree, { once: true });

  await closed;
  stop.removeEventListener("abort", stopTree);
  if (failure === undefined) {
    take(decoder.end());
    if (lines.rest !== "") onLine?.(lines.rest);
  }
  failure ??= abortCode();
  const { text } = stderr;
  return {
    output,
    exitCode: child.exitCode,
    signal: child.signalCode,
    ...(error !== undefined && { error }),
    ...(failure !== undefined && { failure }),
    ...(text !== undefined && { stderr: text }),
  };
}

/** Runs a tool that the installation needs, such as `tar`, and gives what it printed. */
export async function runProcess(
  command: string,
  args: readonly string[],
  options: ProcessOptions = {},
): Promise<string> {
  const outcome = await executeProcess(command, args, { timeoutMs: AUXILIARY_TIMEOUT_MS, ...options });
  await options.diagnostic?.process(outcome);
  const code = outcome.failure ?? (outcome.exitCode === 0 ? undefined : "DESENSITIZATION_PROCESS_FAILED");
  if (code !== undefined) throw new Error(code, { cause: outcome.error });
  return outcome.output;
}
