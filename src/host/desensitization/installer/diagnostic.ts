/*
 * Keeps a record of one operation in a directory of its own, named by a random ID. Starting it
 * creates the directory, saves a first summary and prunes older records. Phases, stages and
 * failures then change the summary in memory, and one serial queue writes them to disk in order.
 * Finishing merges in what the engine logged to the same directory and saves the result. A write
 * that fails changes the local status and never fails the installation.
 */
import { randomUUID } from "node:crypto";
import { appendFile, lstat, mkdir, open, readdir, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { normalizeClientDiagnostic } from "@corvane/client-sdk/desensitization/diagnostics.ts";
import type {
  DiagnosticFailure,
  DiagnosticStage,
  DiagnosticStatus,
  DiagnosticSummary,
  RuntimeCheck,
} from "@corvane/client-sdk/desensitization/installation.ts";
import { failureChain, failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { DiagnosticRecord } from "../../../main/desensitization/installer.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import type { EngineEnvironment, ProcessOutcome } from "../engine/childProcess.ts";
import type { EngineDiagnostic } from "../engine/runners.ts";
import { runtimeDiagnosticDetails } from "../engine/runtimeProbe.ts";
import { isMissing, readTextIfPresent } from "../../files/readText.ts";

/**
 * For the logs written by #appendBounded, which keep their end. The engine log is limited the
 * other way round: its first bytes and lines are read.
 */
const MAX_LOG_BYTES = 65_536;
const MAX_STACK_FRAMES = 16;
const MAX_STAGES = 128;
const MAX_FAILURES = 8;
const MAX_RUNTIME_CHECKS = 48;
const MAX_ENGINE_LOG_BYTES = 524_288;
const MAX_ENGINE_LOG_LINES = 512;
const MAX_OPERATIONS = 20;
const MAX_TOTAL_BYTES = 20 * 2 ** 20;

export interface DiagnosticMetadata {
  readonly clientVersion: string;
  readonly channel: string;
  readonly buildId?: string;
}

/** A text that says nothing beyond a name; anything else becomes the fallback. */
const diagnosticToken = (value: unknown, fallback = "unknown"): string =>
  typeof value === "string" && /^[\w.+:-]{1,128}$/.test(value) ? value : fallback;

/**
 * Accepts -2147483648 to 4294967295, so a 32-bit code fits whether it was read as signed or
 * unsigned.
 */
const isDiagnosticNumber = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= -(2 ** 31) && (value as number) < 2 ** 32;

/** Up to the first 16 source positions; directories and function names stay out. */
function stackOf(failure: unknown): string[] {
  // The first line is dropped because it holds the type and the message.
  const stack = failureField(failure, "stack");
  const lines = typeof stack === "string" ? stack.split("\n").slice(1) : [];
  return lines
    .flatMap((line) => {
      // The pattern can't match a slash, so "at run (/opt/app/runners.ts:42:7)" becomes
      // "runners.ts:42". Lines without such a position yield nothing and don't use up the limit.
      const [, file, number] = /([\w.-]+\.(?:[cm]?[jt]sx?|py)):(\d+)/.exec(line) ?? [];
      return file ? [`${file}:${number}`] : [];
    })
    .slice(0, MAX_STACK_FRAMES);
}

/** A failure and its causes without their messages, which may hold paths and content. */
export function diagnosticFailures(error: unknown): DiagnosticFailure[] {
  const chain = failureChain(error, MAX_FAILURES);
  // The list ends at the first cause that is no object, such as a string, because its text could
  // be content. If that is already the first entry, nothing is left and the plain "Error" below
  // takes its place.
  const end = chain.findIndex((each) => typeof each !== "object");
  const failures = (end < 0 ? chain : chain.slice(0, end)).map((each): DiagnosticFailure => {
    const [code, errno, winerror] = ["code", "errno", "winerror"].map((key) => failureField(each, key));
    return {
      type: diagnosticToken((each as object).constructor?.name, "Error"),
      stack: stackOf(each),
      ...(typeof code === "string" && { code: diagnosticToken(code) }),
      ...(isDiagnosticNumber(errno) && { errno }),
      ...(isDiagnosticNumber(winerror) && { winerror }),
    };
  });
  return failures.length > 0 ? failures : [{ type: "Error", stack: [] }];
}

const line = (value: unknown) => `${JSON.stringify(value)}\n`;

/**
 * What happened in one installation: names, durations and codes, but no message, path, address or content.
 * Its own failures only show in the status.
 */
export class DesensitizationDiagnostic implements DiagnosticRecord, EngineDiagnostic {
  readonly summary: DiagnosticSummary;
  readonly directory: string;
  /**
   * All file access of a running record goes through this queue. That keeps lines in order and
   * lets a log be read and rewritten without losing an append in between.
   */
  readonly #write = createSerialQueue();
  readonly #start = performance.now();
  #outcome: "started" | "succeeded" | "failed" | "cancelled" = "started";
  #errorCode: string | undefined;
  #status: DiagnosticStatus;
  /**
   * The first phase that failed. It is set once, so outer phases that fail with the same error
   * don't replace it.
   */
  #failedPhase: string | undefined;

  private constructor(root: string, metadata: DiagnosticMetadata, operation: DiagnosticSummary["operation"]) {
    const operationId = randomUUID();
    const occurredAt = new Date().toISOString();
    this.directory = path.join(root, operationId);
    this.#status = { operationId, occurredAt, localStatus: "saved", reportStatus: "local" };
    this.summary = {
      operationId,
      occurredAt,
      operation,
      stage: "initialize",
      durationMs: 0,
      clientVersion: diagnosticToken(metadata.clientVersion),
      channel: diagnosticToken(metadata.channel),
      platform: process.platform,
      architecture: process.arch,
      osVersion: diagnosticToken(os.release()),
      hostRuntimeVersion: diagnosticToken(process.versions.node),
      ...(metadata.buildId !== undefined && { buildId: diagnosticToken(metadata.buildId) }),
      components: [],
      runtimeChecks: [],
      stages: [],
      failures: [],
    };
  }

  static async start(
    root: string,
    metadata: DiagnosticMetadata,
    operation: DiagnosticSummary["operation"],
  ): Promise<DesensitizationDiagnostic> {
    const record = new DesensitizationDiagnostic(root, metadata, operation);
    // Has to be the first write, since every later one needs the directory. If it fails, the
    // record still works in memory and the status says so.
    await record.#queue(() => mkdir(record.directory, { recursive: true, mode: 0o700 }));
    await record.#save();
    // Goes to the queue directly and swallows its own failure: being unable to remove old records
    // doesn't make this one count as unsaved.
    await record.#write(() => prune(root, record.summary.operationId).catch(() => undefined));
    return record;
  }

  get status(): DiagnosticStatus {
    return this.#status;
  }

  /** Where the engine and its probe write what they do. */
  get environment(): EngineEnvironment {
    return { CORVANE_DESENSITIZATION_DIAGNOSTIC_DIR: this.directory };
  }

  /**
   * Runs the action and passes its result or failure on unchanged. If "selftest" fails inside
   * "install", both get a failed stage, but the failure is logged once, by "selftest".
   */
  async phase<Result>(name: string, action: () => Result | Promise<Result>): Promise<Result> {
    const start = performance.now();
    const elapsed = () => Math.floor(performance.now() - start);
    this.summary.stage = diagnosticToken(name);
    this.stage(name, "started", 0);
    try {
      const result = await action();
      this.stage(name, "succeeded", elapsed());
      return result;
    } catch (failure) {
      // The innermost phase fails first and says most.
      if (this.#failedPhase === undefined) {
        this.#failedPhase = diagnosticToken(name);
        const failures = diagnosticFailures(failure);
        // Put at the front, before secondary failures noted earlier, because the list is cut from
        // its end when the operation finishes.
        this.summary.failures = [...failures, ...this.summary.failures];
        this.#log(failures);
      }
      this.stage(name, "failed", elapsed());
      throw failure;
    }
  }

  /**
   * Returns without waiting for the disk. The writes can be left unawaited because #queue turns
   * their failures into a status instead of a rejection.
   */
  stage(name: string, outcome: DiagnosticStage["outcome"], durationMs: number): void {
    const stage = { name: diagnosticToken(name), outcome, durationMs };
    this.summary.stages = [...this.summary.stages, stage].slice(-MAX_STAGES);
    const occurredAt = new Date().toISOString();
    void this.#append("stages.jsonl", { ...stage, occurredAt });
    void this.#save();
  }

  async process({ exitCode, signal, error, failure, stderr = "" }: ProcessOutcome): Promise<void> {
    // Error output is stored however the process ended, but the exit code, signal and error only
    // reach the summary when it failed.
    if (exitCode !== 0 || failure !== undefined) {
      // A process ended by a signal has no numeric exit code, so the field is then left out.
      if (typeof exitCode === "number") this.summary.exitCode = exitCode;
      if (signal) this.summary.signal = signal;
      if (error !== undefined) this.secondary(error);
    }
    await this.#appendBounded("engine.stderr.log", runtimeDiagnosticDetails(stderr).map(line).join(""));
  }

  /** For a failure that doesn't end the operation. */
  secondary(error: unknown): void {
    const failures = diagnosticFailures(error);
    this.summary.failures = [...this.summary.failures, ...failures];
    this.#log(failures);
  }

  component(name: string, id: string, action: string, reason: string): void {
    void this.#append("components.jsonl", {
      name: diagnosticToken(name),
      id: diagnosticToken(id),
      action,
      reason: diagnosticToken(reason),
    });
  }

  /**
   * To be called once, after the last phase. Cancellation outranks an error in the outcome, and
   * the final save waits for everything queued before it.
   */
  async finish(error?: unknown, code?: string, isCancelled = false): Promise<void> {
    const { summary } = this;
    this.#outcome = isCancelled ? "cancelled" : error === undefined ? "succeeded" : "failed";
    this.#errorCode = code;
    summary.durationMs = Math.floor(performance.now() - this.#start);
    if (error !== undefined) {
      const failures = diagnosticFailures(error);
      summary.failures = [...summary.failures, ...failures];
      // The stage may name a phase that began after the failure, such as one that cleans up, so it
      // is set back to the one that failed first.
      if (this.#failedPhase !== undefined) summary.stage = this.#failedPhase;
      this.#log(failures);
    }
    // Needs the outcome set above, because the engine's stages may replace the summary's stage
    // only when the operation failed.
    await this.#readEngineLog();
    // Comes after the engine log is merged, which would otherwise bring failures back into a
    // cancelled record.
    if (isCancelled) {
      this.#errorCode = undefined;
      summary.failures = [];
    }
    // Keeps the last of equal failures. If a phase noted X with cause Y, and the operation ended
    // with W caused by X, the list X, Y, W, X, Y becomes W, X, Y, which still runs from effect to
    // cause. Only then is it cut to eight.
    const distinct = new Map(summary.failures.toReversed().map((each) => [JSON.stringify(each), each]));
    summary.failures = [...distinct.values()].toReversed().slice(0, MAX_FAILURES);
    await this.#save();
  }

  async reporting(reportStatus: DiagnosticStatus["reportStatus"], traceId?: string): Promise<void> {
    // Replaces the status object, so one that was handed out earlier doesn't change. A trace ID
    // that is already known stays when none is given.
    this.#status = { ...this.#status, reportStatus, ...(traceId !== undefined && { traceId }) };
    await this.#save();
  }

  async #readEngineLog(): Promise<void> {
    const { summary } = this;
    // No engine log is normal when the engine never ran. Any other failure to read marks the
    // record, and the merge goes on with an empty text.
    const text = await readBeginning(path.join(this.directory, "engine.jsonl")).catch((failure) => {
      if (!isMissing(failure)) this.#status = { ...this.#status, localStatus: "failed" };
      return "";
    });
    const stages: DiagnosticStage[] = [];
    const failures: DiagnosticFailure[] = [];
    const runtimeChecks: RuntimeCheck[] = [];
    for (const each of text.split("\n").slice(0, MAX_ENGINE_LOG_LINES)) {
      const event = parseJson(each);
      if (!isRecord(event)) continue;
      // Each event is normalized alone, in a copy of the summary that holds nothing else of its
      // kind. What is left of it can then be added without mixing in the host's own stages or
      // failures.
      const kept = normalizeClientDiagnostic({
        ...summary,
        stages: event.kind === "stage" ? [event] : [],
        failures: event.kind === "failure" ? event.failures : [],
        runtimeChecks: event.kind === "runtime" ? [event] : [],
      });
      stages.push(...kept.stages);
      failures.push(...kept.failures);
      runtimeChecks.push(...kept.runtimeChecks);
    }
    const selftest = summary.stages.findIndex(
      ({ name, outcome }) => name === "selftest" && outcome === "started",
    );
    // The engine's stages belong inside the selftest. With "install started, selftest started,
    // selftest failed, install failed" the start is at index 1, so they go in at index 2. Without
    // a selftest they go to the end.
    const place = selftest < 0 ? summary.stages.length : selftest + 1;
    summary.stages = summary.stages.toSpliced(place, 0, ...stages).slice(-MAX_STAGES);
    summary.runtimeChecks = [...summary.runtimeChecks, ...runtimeChecks].slice(0, MAX_RUNTIME_CHECKS);
    // Engine failures come first because they lie nearest to the cause, and so they outlast the
    // cut in finish.
    summary.failures = [...failures, ...summary.failures];
    const failing = stages.find(({ outcome }) => outcome === "failed");
    // A failed engine stage is more exact than the host's phase. If the selftest failed but no
    // engine stage did, for example because the process died, the last stage the engine reported
    // is named instead.
    if (this.#outcome === "failed" && (failing || this.#failedPhase === "selftest")) {
      summary.stage = (failing ?? stages.at(-1))?.name ?? summary.stage;
    }
  }

  /**
   * The promise it returns doesn't reject over a failed write. The failed status reaches the disk
   * with the next save that works.
   */
  #queue(write: () => Promise<unknown>): Promise<void> {
    return this.#write(async () => {
      try {
        await write();
      } catch {
        this.#status = { ...this.#status, localStatus: "failed" };
      }
    });
  }

  #save(): Promise<void> {
    return this.#queue(async () => {
      // Read when the queued write runs, not when it was requested, so it includes failures of the
      // writes before it.
      const { localStatus, reportStatus, traceId } = this.#status;
      const content = {
        ...this.summary,
        outcome: this.#outcome,
        errorCode: this.#errorCode,
        localStatus,
        reportStatus,
        traceId,
      };
      const file = path.join(this.directory, "summary.json");
      // Written beside the summary and then moved over it, so a reader never finds half a summary.
      // The queue keeps two saves from using the same temporary name.
      await writeFile(`${file}.tmp`, JSON.stringify(content, null, 2), { mode: 0o600 });
      await moveWhenFree(`${file}.tmp`, file);
    });
  }

  #append(name: string, value: unknown): Promise<void> {
    return this.#queue(() => appendFile(path.join(this.directory, name), line(value), { mode: 0o600 }));
  }

  #log(failures: readonly DiagnosticFailure[]): void {
    void this.#appendBounded("host.error.log", line({ failures }));
  }

  #appendBounded(name: string, text: string): Promise<void> {
    return this.#queue(async () => {
      const file = path.join(this.directory, name);
      // Counts bytes and keeps the end: 65,000 bytes plus 1,000 new ones lose the first 464. The
      // cut can fall inside a line, so the first line of a full log may be incomplete.
      const bytes = Buffer.from(((await readTextIfPresent(file)) ?? "") + text);
      await writeFile(file, bytes.subarray(-MAX_LOG_BYTES), { mode: 0o600 });
    });
  }
}

async function readBeginning(file: string): Promise<string> {
  await using handle = await open(file);
  // Only the bytes that were read are decoded, as the rest of the buffer is zeros. A line cut off
  // at the limit no longer parses and is skipped by the caller.
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(MAX_ENGINE_LOG_BYTES));
  return buffer.toString("utf8", 0, bytesRead);
}

/** Keeps the latest records, and always the current one. */
async function prune(root: string, current: string): Promise<void> {
  // Only names in the form of an operation ID are considered, so other content of the root is
  // never removed.
  const names = (await readdir(root)).filter((name) => /^[0-9a-f-]{36}$/.test(name));
  const records = await Promise.all(
    names.map(async (name) => {
      const directory = path.join(root, name);
      const files = await readdir(directory);
      const statuses = await Promise.all(files.map((file) => lstat(path.join(directory, file))));
      const bytes = statuses.reduce((sum, status) => sum + (status.isFile() ? status.size : 0), 0);
      return { name, directory, bytes, changedAt: (await lstat(directory)).mtimeMs };
    }),
  );
  let total = 0;
  for (const [index, { name, directory, bytes }] of records
    .toSorted((one, other) => other.changedAt - one.changedAt)
    .entries()) {
    // Removed records stay in the total, so once the size limit is passed, every older record goes
    // too, except the current one. The index starts at 0, so the twentieth record is the last that
    // the count allows.
    total += bytes;
    if (name !== current && (index >= MAX_OPERATIONS || total > MAX_TOTAL_BYTES)) {
      await rm(directory, { recursive: true, force: true });
    }
  }
}

/** Names a step in the record of its operation, if it has one. */
export const inPhase = async <Result>(
  diagnostic: DesensitizationDiagnostic | undefined,
  name: string,
  action: () => Result | Promise<Result>,
): Promise<Result> => (diagnostic ? diagnostic.phase(name, action) : action());
