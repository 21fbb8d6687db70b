/*
 * Keeps an engine process alive between requests and talks to it in lines of JSON, where each
 * event must carry the id of the request in progress. run chains requests onto one promise, so at
 * most one is pending. #start launches a process when none can be reused, #take reads its lines,
 * and #finish delivers a result. Failures go through #stop, which records the code, or through the
 * child's own end; the pending request is rejected only once the process has ended, so the next
 * one can't overlap with it.
 */
import type { ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import { totalmem } from "node:os";
import { StringDecoder } from "node:string_decoder";
import { desensitizationEngineErrorCode } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { EngineProgress, EngineResult } from "../../../main/desensitization/engine.ts";
import {
  MAX_OUTPUT_BYTES,
  startEngineChild,
  stopEngineTree,
  type EngineEnvironment,
} from "./childProcess.ts";
import { isEngineResult, readEngineProgress } from "./events.ts";

const GIBIBYTE = 1024 ** 3;
const MAX_REQUEST_BYTES = 128 * 1024 * 1024;
const MAX_FAILED_FILES = 1_000;

const CANCELLED = "DESENSITIZATION_PROCESS_CANCELLED";
const FAILED = "DESENSITIZATION_PROCESS_FAILED";
const RESPONSE_INVALID = "DESENSITIZATION_ENGINE_RESPONSE_INVALID";

export interface WorkerRunOptions {
  /** What the process was started for: a request with another key gets another process. */
  readonly key: string;
  /**
   * Used, like the command and its arguments, only when a process is started. A running process
   * with the same key keeps what it began with, so whatever must force a new process belongs in
   * the key.
   */
  readonly env: EngineEnvironment;
  readonly signal?: AbortSignal | undefined;
  readonly onProgress?: ((progress: EngineProgress) => void) | undefined;
  /** Awaited when the request's turn has come. */
  readonly beforeStart?: (() => Promise<void>) | undefined;
  /**
   * Ends when the request's turn comes. Without it the wait has no limit.
   */
  readonly queueTimeoutMs?: number;
  /**
   * Begins at the request's turn, so it includes beforeStart, the end of an old process and the
   * start of a new one.
   */
  readonly timeoutMs?: number;
}

/**
 * Settles the promise inside the queued work, not the one that run returned; the queue passes the
 * outcome on.
 */
interface PendingRequest {
  readonly id: string;
  readonly onProgress: WorkerRunOptions["onProgress"];
  readonly resolve: (result: EngineResult) => void;
  readonly reject: (error: Error) => void;
}

interface WarmEngineProcess {
  readonly child: ChildProcess;
  readonly key: string;
  /** Settles when the child and its output have ended. */
  readonly stopped: Promise<void>;
  /**
   * Unset between requests. A line that arrives then belongs to nobody and stops the process as an
   * invalid response.
   */
  pending?: PendingRequest | undefined;
  /** Why the process is being stopped. Once set, it takes nothing more. */
  failure?: string;
  /**
   * Runs only between requests: set by #finish, cleared by the next request or by a stop.
   */
  idle?: NodeJS.Timeout;
  /** Of output since the current request began. */
  bytes: number;
}

const failedFiles = (files: unknown): Record<string, unknown>[] =>
  Array.isArray(files) ? files.filter(isRecord).filter(({ ok }) => ok === false) : [];

/**
 * The count must agree with the entries whose ok is false: a count of 2 with one such entry is
 * invalid. A count of 0 passes without a look at the files.
 */
function hasValidFailedCount({ failedCount, files }: EngineResult): boolean {
  if (typeof failedCount !== "number" || !Number.isSafeInteger(failedCount)) return false;
  if (failedCount < 0 || failedCount > MAX_FAILED_FILES) return false;
  return failedCount === 0 || failedFiles(files).length === failedCount;
}

/** After such a failure nobody knows what state the engine is in. */
const leavesEngineUnclear = (result: EngineResult): boolean =>
  failedFiles(result["files"]).some(
    ({ code }) =>
      code !== undefined &&
      ["DESENSITIZATION_PROCESSING_FAILED", "DESENSITIZATION_ENGINE_FAILED"].includes(
        desensitizationEngineErrorCode(code),
      ),
  );

/**
 * unref keeps a waiting timer from holding the host process open. Without a duration there is no
 * timer, and clearTimeout accepts the undefined.
 */
const timer = (milliseconds: number | undefined, run: () => void) =>
  milliseconds === undefined ? undefined : setTimeout(run, milliseconds).unref();

/** Keeps one engine process with its models loaded, and gives it one request at a time. Repeats none. */
export class DesensitizationWorker {
  readonly #idleMs: number;
  /**
   * Stays set while the process is being stopped, so failure has to be checked before it is
   * reused.
   */
  #current: WarmEngineProcess | undefined;
  /**
   * Never rejects, as each request's error is handed to its own answer. One failure therefore
   * doesn't block those behind it.
   */
  #queue: Promise<unknown> = Promise.resolve();
  /** Raised by every close; cancels what was queued before. */
  #generation = 0;
  /**
   * Counts a request until its turn has passed, even if its caller was already told that it was
   * cancelled.
   */
  #pendingRequests = 0;

  /**
   * With 16 GiB or more the process may idle for 15 minutes, which is 900,000 ms; below that for 5
   * minutes, which is 300,000 ms.
   */
  constructor(idleMs = (totalmem() >= 16 * GIBIBYTE ? 15 : 5) * 60_000) {
    this.#idleMs = idleMs;
  }

  get idle(): boolean {
    return this.#pendingRequests === 0;
  }

  run(
    command: string,
    args: readonly string[],
    request: object,
    options: WorkerRunOptions,
  ): Promise<EngineResult> {
    const { key, env, onProgress, beforeStart, signal: caller } = options;
    const id = randomUUID();
    const generation = this.#generation;
    const timeout = new AbortController();
    // Both timers and the caller end in one signal, so there is one way to stop; stopCode finds
    // out afterwards which of them it was.
    const signal = caller ? AbortSignal.any([timeout.signal, caller]) : timeout.signal;
    const answer = Promise.withResolvers<EngineResult>();
    let isQueued = true;
    let deadline = timer(options.queueTimeoutMs, () => timeout.abort());

    const stopCode = () =>
      caller?.aborted
        ? CANCELLED
        : isQueued
          ? "DESENSITIZATION_QUEUE_TIMEOUT"
          : "DESENSITIZATION_PROCESS_TIMEOUT";
    const assertWanted = () => {
      if (signal.aborted) throw new Error(stopCode());
      if (generation !== this.#generation) throw new Error(CANCELLED);
    };
    // A request that the engine is working on fails through #stop, after the process has ended.
    // One that still waits is rejected at once; its work then fails at assertWanted, and that
    // second rejection has no effect.
    const onStop = () => {
      if (this.#current?.pending?.id === id) void this.#stop(this.#current, stopCode());
      else answer.reject(new Error(stopCode()));
    };

    const work = async () => {
      assertWanted();
      clearTimeout(deadline);
      isQueued = false;
      deadline = timer(options.timeoutMs, () => timeout.abort());
      await beforeStart?.();
      // The hook may have taken long, and a cancellation or a close meanwhile must not start a
      // process.
      assertWanted();
      const running = this.#current;
      // For a process that is already stopping, #stop only waits for its end and keeps the first
      // code.
      if (running && (running.failure !== undefined || running.key !== key)) {
        await this.#stop(running, CANCELLED);
        assertWanted();
      }
      const engine = this.#current ?? this.#start(command, args, key, env);
      clearTimeout(engine.idle);
      // The output limit holds for each request, not for the life of the process.
      engine.bytes = 0;
      const { promise, ...settle } = Promise.withResolvers<EngineResult>();
      engine.pending = { id, onProgress, ...settle };
      // pending is set before this, so a request that can't be sent has a promise to reject when
      // the process ends.
      this.#send(engine, `${JSON.stringify({ requestId: id, request })}\n`);
      return promise;
    };

    this.#pendingRequests += 1;
    // A signal that is already aborted fires no event, so the stop is called by hand. The work is
    // queued all the same and fails at its turn.
    if (signal.aborted) onStop();
    else signal.addEventListener("abort", onStop, { once: true });
    this.#queue = this.#queue.then(work).then(answer.resolve, answer.reject);
    this.#queue = this.#queue.finally(() => {
      this.#pendingRequests -= 1;
      clearTimeout(deadline);
      signal.removeEventListener("abort", onStop);
    });
    return answer.promise;
  }

  /** Cancels every request, and waits until the process has ended. */
  async close(): Promise<void> {
    // Raised before the stop, so that requests which move up once the process ends find an older
    // generation and fail. Calls made after this carry the new number and run normally.
    this.#generation += 1;
    if (this.#current) await this.#stop(this.#current, CANCELLED);
  }

  #send(engine: WarmEngineProcess, line: string): void {
    // Measured in bytes of UTF-8, not in characters. A request over the limit is not written at
    // all, and the process ends.
    if (Buffer.byteLength(line) > MAX_REQUEST_BYTES) void this.#stop(engine, "DESENSITIZATION_FILE_INVALID");
    else engine.child.stdin?.write(line);
  }

  #start(command: string, args: readonly string[], key: string, env: EngineEnvironment): WarmEngineProcess {
    const { child, closed } = startEngineChild(command, args, env);
    const engine: WarmEngineProcess = {
      child,
      key,
      bytes: 0,
      stopped: closed.then(() => {
        clearTimeout(engine.idle);
        if (this.#current === engine) this.#current = undefined;
        // Without a recorded failure the process left by itself, which fails the request whatever
        // the exit code was.
        engine.pending?.reject(new Error(engine.failure ?? FAILED));
        engine.pending = undefined;
      }),
    };
    this.#current = engine;
    // Standard error is drained and thrown away; left unread, a full pipe would block the engine.
    child.stderr?.resume();
    // A write to a process that has gone raises an error on this stream, which without a listener
    // would bring down the host.
    child.stdin?.on("error", () => void this.#stop(engine, FAILED));
    child.on("error", () => (engine.failure ??= FAILED));
    // Holds back the first bytes of a character that is split between two chunks, such as a
    // Chinese one of three bytes.
    const decoder = new StringDecoder();
    const lines = new LineSplitter();
    child.stdout?.on("data", (chunk: Buffer) => {
      // Output that arrives after a stop is ignored, so a late result can't complete a request
      // that has already failed.
      if (engine.failure !== undefined) return;
      engine.bytes += chunk.length;
      if (engine.bytes > MAX_OUTPUT_BYTES) {
        void this.#stop(engine, "DESENSITIZATION_PROCESS_OUTPUT_LIMIT");
        return;
      }
      lines.append(decoder.write(chunk));
      for (let line = lines.next(); line !== undefined; line = lines.next()) {
        this.#take(engine, line);
        // One chunk may hold several lines; those after the one that caused the stop are dropped.
        if (engine.failure !== undefined) return;
      }
    });
    return engine;
  }

  #take(engine: WarmEngineProcess, line: string): void {
    try {
      const event: unknown = JSON.parse(line);
      const { pending } = engine;
      if (!pending || !isRecord(event) || event["requestId"] !== pending.id)
        throw new Error(RESPONSE_INVALID);
      const progress = readEngineProgress(event);
      if (progress) pending.onProgress?.(progress);
      else if (event["event"] === "error") {
        void this.#stop(engine, desensitizationEngineErrorCode(event["code"]));
      } else if (isEngineResult(event) && hasValidFailedCount(event)) this.#finish(engine, pending, event);
      else throw new Error(RESPONSE_INVALID);
    } catch {
      void this.#stop(engine, RESPONSE_INVALID);
    }
  }

  #finish(engine: WarmEngineProcess, pending: PendingRequest, result: EngineResult): void {
    // Cleared first, so that a stop below finds no request to reject and the result still reaches
    // the caller.
    engine.pending = undefined;
    engine.idle = setTimeout(() => void this.#stop(engine, CANCELLED), this.#idleMs).unref();
    // Comes after the timer is set, because #stop clears it. The failure is recorded before the
    // result is delivered, so the next request can't reuse this process.
    if (leavesEngineUnclear(result)) void this.#stop(engine, FAILED);
    pending.resolve(result);
  }

  /** The first code is the one that the request in progress fails with. */
  async #stop(engine: WarmEngineProcess, code: string): Promise<void> {
    // Later calls change nothing and only wait, so several callers can stop the same process.
    if (engine.failure === undefined) {
      engine.failure = code;
      clearTimeout(engine.idle);
      stopEngineTree(engine.child);
    }
    await engine.stopped;
  }
}
