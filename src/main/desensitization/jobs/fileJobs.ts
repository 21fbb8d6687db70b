/*
 * Keeps an in-memory record for each sending of files and carries it from the first check to its
 * end. An async context ties what a request calls to one operation, so begin, transfer and the
 * error handling find the same job without its being passed along. A batch keeps its operation in
 * a map as well, and its requests enter that same context one after the other. Progress goes
 * through update, which replaces the snapshot, tells the owner when a job has ended and wakes the
 * listeners. Cancelling goes through the job's abort signal, and a running call then reports the
 * end itself.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { randomUUID } from "node:crypto";
import {
  desensitizationCode,
  desensitizationFileCanContinue,
} from "@corvane/client-sdk/desensitization/errors.ts";
import {
  desensitizationFailureMarkers,
  hasEnded,
  type DesensitizationFileJob,
  type FileJobFailure,
} from "@corvane/client-sdk/desensitization/jobs.ts";
import { desensitizationTransferError } from "@corvane/client-sdk/desensitization/transfer.ts";
import type { FileBatchPurpose, FileOperationPurpose } from "@corvane/client-sdk/desensitization/types.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { withFileTransferDeadline, type FileTransferControl } from "../../files/transferDeadline.ts";
import { processCancelled, sameScope, type DesensitizationScope } from "../scope.ts";

/**
 * Only admitted jobs that haven't ended count, so a fifth one is refused until one of the four
 * ends.
 */
const MAX_ACTIVE_JOBS = 4;
/**
 * How long a batch may wait between two requests before it is cancelled.
 */
const BATCH_IDLE_MS = 5 * 60_000;
const ENDED_JOB_MS = 30 * 60_000;
/**
 * Holds for admitted and other jobs apart, so up to 64 ended jobs can remain after pruning.
 */
const MAX_ENDED_JOBS = 32;
const ACKNOWLEDGEMENT_MS = 60 * 60_000;
/**
 * Beyond it the oldest dismissals go first, even if their hour isn't over.
 */
const MAX_ACKNOWLEDGEMENTS = 4096;
/**
 * Caps the listed failures at the first 20, while failedFiles goes on counting.
 */
export const MAX_JOB_DETAILS = 20;

export interface FileJob {
  readonly scope: DesensitizationScope;
  readonly abort: AbortController;
  /**
   * Replaced as a whole on each change and not altered in place, so a reference taken earlier
   * keeps the old values.
   */
  snapshot: DesensitizationFileJob;
  /** Files are redacted for it, or a batch keeps its place. */
  isAdmitted: boolean;
  /** The user has agreed for all of its files in which nothing is found. */
  originalsMayLeave?: boolean;
  /** Whether it was the user who cancelled. */
  retryableCancellation?: boolean;
}

interface Batch {
  /** Files that have begun. */
  registered: number;
  /**
   * Blocks a second request, and keeps the idle limit from ending the batch in the middle of one.
   */
  isRunning: boolean;
  idle?: NodeJS.Timeout;
}

/** What one call does with files. It follows the call across waits. */
interface Operation {
  readonly purpose: FileOperationPurpose;
  isClosed: boolean;
  /**
   * Remembers that an upload was tried, so a later failure is reported as one of the transfer
   * whatever the stage says by then.
   */
  isTransferring: boolean;
  job?: FileJob;
  batch?: Batch;
}

/**
 * A field given as undefined is removed from the snapshot, as originalConfirmation is after the
 * answer; one left out stays as it is.
 */
type JobChange = { readonly [Key in keyof DesensitizationFileJob]?: DesensitizationFileJob[Key] | undefined };

/**
 * With 5 files, 2 completed and 1 failed, 2 are unprocessed. The floor at 0 covers counts that add
 * up to more than the total.
 */
const unprocessed = ({ totalFiles, completedFiles, failedFiles = 0 }: DesensitizationFileJob) =>
  Math.max(0, totalFiles - completedFiles - failedFiles);

/**
 * Every sending of files as one job, which pages watch, cancel and answer. A job ends with the request that
 * it belongs to: a file counts as sent only when the whole request has returned.
 */
export class DesensitizationFileJobs {
  readonly #jobs = new Map<string, FileJob>();
  /**
   * Holds batches between their requests, when no async context does.
   */
  readonly #batches = new Map<string, Operation>();
  readonly #listeners = new Set<() => void>();
  /** When each result was dismissed. */
  readonly #acknowledgements = new Map<string, number>();
  readonly #operations = new AsyncLocalStorage<Operation>();
  /**
   * Must bear repeats: close() reports a running batch, and the batch's own end reports it again.
   */
  readonly #onEnd: (jobId: string, retryable: boolean) => void;

  constructor(onEnd: (jobId: string, retryable: boolean) => void = () => undefined) {
    this.#onEnd = onEnd;
  }

  /** Runs one request. What it calls shares its job; work that outlives it gets a job of its own. */
  async run<Result>(purpose: FileOperationPurpose, operation: () => Promise<Result>): Promise<Result> {
    // A nested call joins the operation around it and leaves success and failure to that one.
    if (this.#current()) return operation();
    const context: Operation = { purpose, isClosed: false, isTransferring: false };
    return this.#operations.run(context, async () => {
      try {
        const result = await operation();
        const { job } = context;
        if (job && !hasEnded(job.snapshot)) this.update(job, { stage: "completed", cancellable: false });
        return result;
      } catch (failure) {
        throw this.#fail(context, failure);
      } finally {
        // Work that was started here and not awaited still carries this context. Once it is
        // closed, #current returns nothing, so such work can't add files to the finished job.
        context.isClosed = true;
      }
    });
  }

  #current(): Operation | undefined {
    const operation = this.#operations.getStore();
    return operation?.isClosed ? undefined : operation;
  }

  #fail({ job, isTransferring }: Operation, failure: unknown): unknown {
    // A skipped job has nothing to report, so the failure passes unchanged.
    if (!job || job.snapshot.stage === "skipped") return failure;
    const errorCode = desensitizationCode(failure);
    // The signal counts too, because a cancelled job can fail with some other error on its way
    // out.
    const isCancelled = job.abort.signal.aborted || errorCode === "DESENSITIZATION_PROCESS_CANCELLED";
    const isTransfer = isTransferring || job.snapshot.stage === "transferring";
    this.update(job, {
      stage: isCancelled ? "cancelled" : "failed",
      cancellable: false,
      failureStage: isTransfer ? "transfer" : "processing",
      unprocessedFiles: unprocessed(job.snapshot),
      ...(errorCode && { errorCode }),
    });
    return this.#marked(job, failure, errorCode);
  }

  /** The page finds the job by the failure's message. */
  #marked({ snapshot }: FileJob, failure: unknown, code: string | undefined): unknown {
    // Only errors with a code are rewritten; the original stays reachable as the cause.
    if (code === undefined || !(failure instanceof Error)) return failure;
    const markers = desensitizationFailureMarkers(snapshot.failures ?? []);
    return new Error(`${code} [desensitization-job:${snapshot.id}] ${markers}`.trim(), { cause: failure });
  }

  /** Registers files with the current operation's job, which it starts if need be. */
  begin(scope: DesensitizationScope, totalFiles: number, usesOcr = false): FileJob {
    const operation = this.#current();
    if (!operation) throw new Error("DESENSITIZATION_JOB_UNAVAILABLE");
    const { job, batch } = operation;
    if (!job) return this.#create(operation, scope, totalFiles, usesOcr);
    if (!sameScope(job.scope, scope)) throw new Error("DESENSITIZATION_SCOPE_CHANGED");
    this.assertActive(job);
    const { snapshot } = job;
    if (batch) {
      // The total was fixed when the batch was created: of 5 files with 4 registered, 1 more fits
      // and 2 are refused.
      if (batch.registered + totalFiles > snapshot.totalFiles)
        throw new Error("DESENSITIZATION_FILE_INVALID");
      // Not taken back if the request fails, so the next request's files get fresh numbers.
      batch.registered += totalFiles;
    }
    // Outside a batch the total grows: 3 files and then 2 make 5. OCR stays noted once a call has
    // used it.
    this.update(job, {
      stage: "checking",
      totalFiles: batch ? snapshot.totalFiles : snapshot.totalFiles + totalFiles,
      usesOcr: snapshot.usesOcr || usesOcr,
      cancellable: true,
    });
    return job;
  }

  #create(operation: Operation, scope: DesensitizationScope, totalFiles: number, usesOcr: boolean): FileJob {
    // Old jobs go before the new one is added. Nothing is announced here, since pages hear of a
    // job only once it is admitted or has failed.
    this.#prune();
    const now = Date.now();
    const job: FileJob = {
      scope,
      abort: new AbortController(),
      isAdmitted: false,
      snapshot: {
        id: randomUUID(),
        purpose: operation.purpose,
        stage: "checking",
        startedAt: now,
        updatedAt: now,
        totalFiles,
        completedFiles: 0,
        ...(operation.purpose === "upload" && { uploadedFiles: 0 }),
        usesOcr,
        cancellable: true,
      },
    };
    operation.job = job;
    this.#jobs.set(job.snapshot.id, job);
    return job;
  }

  /**
   * Takes one of the places for jobs that redact. Others need none: the limit must not stop files that leave
   * as they are.
   */
  admit(job: FileJob): void {
    if (job.isAdmitted) return;
    const active = this.#jobs.values().filter((each) => each.isAdmitted && !hasEnded(each.snapshot));
    if ([...active].length >= MAX_ACTIVE_JOBS) throw new Error("DESENSITIZATION_BUSY");
    job.isAdmitted = true;
    this.#announce();
  }

  /** A job whose files come one request at a time. Returns its id. */
  createBatch(scope: DesensitizationScope, purpose: FileBatchPurpose, totalFiles: number): string {
    if (!isCount(totalFiles) || totalFiles < 1) throw new Error("DESENSITIZATION_FILE_INVALID");
    const operation: Operation = { purpose, isClosed: false, isTransferring: false };
    const job = this.#create(operation, scope, totalFiles, false);
    try {
      this.admit(job);
    } catch (failure) {
      // Without this the refused job would stay unfinished for good, and hasActiveJobs would go on
      // saying yes.
      this.#jobs.delete(job.snapshot.id);
      throw failure;
    }
    operation.batch = { registered: 0, isRunning: false };
    this.#batches.set(job.snapshot.id, operation);
    this.#expectNext(operation);
    return job.snapshot.id;
  }

  /**
   * Called after creation and after each request. Clearing first leaves one timer at most, and
   * unref lets the process exit while it waits.
   */
  #expectNext({ job, batch, isClosed }: Operation): void {
    clearTimeout(batch?.idle);
    if (!job || !batch || isClosed || hasEnded(job.snapshot)) return;
    batch.idle = setTimeout(() => this.#expire(job.snapshot.id), BATCH_IDLE_MS).unref();
  }

  #expire(id: string): void {
    const operation = this.#batches.get(id);
    if (!operation?.job || operation.batch?.isRunning) return;
    // Aborting first makes #close record a cancellation and not a failure. It isn't marked as the
    // user's, so the owner hears that it can't be retried.
    operation.job.abort.abort(processCancelled());
    this.#close(operation, false);
  }

  /**
   * A batch of another scope looks the same to the caller as an unknown id.
   */
  #findBatch(scope: DesensitizationScope, id: string) {
    const operation = this.#batches.get(id);
    const { job, batch } = operation ?? {};
    return operation && job && batch && sameScope(job.scope, scope) ? { operation, job, batch } : undefined;
  }

  /** Runs one request of a batch, and only one at a time. */
  async runBatch<Result>(
    scope: DesensitizationScope,
    id: string,
    purpose: FileBatchPurpose,
    run: () => Promise<Result>,
  ): Promise<Result> {
    const { operation, job, batch } = this.#findBatch(scope, id) ?? denied();
    this.assertActive(job);
    if (operation.isClosed || hasEnded(job.snapshot) || operation.purpose !== purpose) {
      throw new Error("DESENSITIZATION_JOB_UNAVAILABLE");
    }
    if (batch.isRunning) throw new Error("DESENSITIZATION_BUSY");
    // The counts to return to if this request fails, since its files count only together.
    const before = { completed: job.snapshot.completedFiles, failed: job.snapshot.failedFiles ?? 0 };
    // Counts from 1: with 3 files registered, this request's first file is number 4.
    const firstIndex = batch.registered + 1;
    batch.isRunning = true;
    // The operation is shared by all requests of the batch, so an earlier transfer must not label
    // this request's failure.
    operation.isTransferring = false;
    clearTimeout(batch.idle);
    try {
      const result = await this.#operations.run(operation, run);
      // A cancellation that came while the request ran turns its success into a failure here,
      // which takes back its count.
      this.assertActive(job);
      const { completedFiles, failedFiles = 0, totalFiles } = job.snapshot;
      // Once all files are accounted for, say 4 completed and 1 failed of 5, only finishBatch
      // remains and the user can no longer cancel.
      this.update(job, { stage: "checking", cancellable: completedFiles + failedFiles < totalFiles });
      return result;
    } catch (failure) {
      throw this.#failInBatch(operation, job, failure, firstIndex, before);
    } finally {
      batch.isRunning = false;
      this.#expectNext(operation);
    }
  }

  #failInBatch(
    operation: Operation,
    job: FileJob,
    failure: unknown,
    fileIndex: number,
    before: { readonly completed: number; readonly failed: number },
  ): unknown {
    const errorCode = desensitizationCode(failure);
    const isCancelled = job.abort.signal.aborted || errorCode === "DESENSITIZATION_PROCESS_CANCELLED";
    // Only an upload goes on after a failed request, and only if the error permits it. Otherwise
    // the operation closes and runBatch refuses what follows.
    const goesOn = !isCancelled && operation.purpose === "upload" && desensitizationFileCanContinue(failure);
    if (!goesOn) operation.isClosed = true;
    const { failures = [], failedFiles = 0, totalFiles } = job.snapshot;
    // A failed request counts as at least one failed file, or more if the run has recorded more.
    // Of 5 files with 2 completed before, a first failure gives 1 failed and 2 unprocessed.
    const failed = isCancelled ? before.failed : Math.max(before.failed + 1, failedFiles);
    // The run may have listed this file itself, and it must not appear twice.
    const isListed = failures.some((each) => each.fileIndex === fileIndex);
    const added: FileJobFailure[] = isCancelled || !errorCode || isListed ? [] : [{ fileIndex, errorCode }];
    this.update(job, {
      stage: goesOn ? "checking" : isCancelled ? "cancelled" : "failed",
      cancellable: goesOn,
      completedFiles: before.completed,
      failedFiles: failed,
      unprocessedFiles: Math.max(0, totalFiles - before.completed - failed),
      failures: [...failures, ...added].slice(0, MAX_JOB_DETAILS),
      failureStage: operation.isTransferring ? "transfer" : "processing",
      ...(errorCode && { errorCode }),
    });
    return this.#marked(job, failure, errorCode);
  }

  finishBatch(scope: DesensitizationScope, id: string, completed: boolean): void {
    const found = this.#findBatch(scope, id);
    if (!found) {
      const job = this.#jobs.get(id);
      // A batch that has already been closed, by expiry for instance, may be finished again
      // without an error.
      if (job && sameScope(job.scope, scope) && hasEnded(job.snapshot)) return;
      denied();
    }
    if (found.batch.isRunning) throw new Error("DESENSITIZATION_BUSY");
    this.#close(found.operation, completed);
  }

  #close(operation: Operation, completed: boolean): void {
    const { job, batch } = operation;
    operation.isClosed = true;
    clearTimeout(batch?.idle);
    if (!job) return;
    const { snapshot } = job;
    this.#batches.delete(snapshot.id);
    if (hasEnded(snapshot)) return;
    const isCancelled = job.abort.signal.aborted;
    const { totalFiles, completedFiles, failedFiles = 0 } = snapshot;
    // The caller's word isn't enough: all files must have been registered and completed, and none
    // may have failed.
    const isDone =
      completed && failedFiles === 0 && completedFiles === totalFiles && batch?.registered === totalFiles;
    // An unfinished batch shows at least one failure if files are left: 3 of 5 completed gives 1
    // failed and 1 unprocessed. A cancelled one keeps its failed count, here 0, and leaves 2
    // unprocessed.
    const failed = isDone
      ? 0
      : Math.max(failedFiles, isCancelled ? 0 : Math.min(1, totalFiles - completedFiles));
    this.update(job, {
      stage: isCancelled ? "cancelled" : isDone ? "completed" : "failed",
      cancellable: false,
      failedFiles: failed,
      unprocessedFiles: unprocessed({ ...snapshot, failedFiles: failed }),
    });
  }

  /** Runs an upload. The user can cancel it until it commits. */
  async transfer<Result>(
    run: (control: FileTransferControl) => Promise<Result>,
    timeoutMs?: number,
  ): Promise<Result> {
    const operation = this.#current();
    // A skipped job is left out, so its upload gets no abort signal and doesn't change the
    // snapshot.
    const job = operation?.job?.snapshot.stage === "skipped" ? undefined : operation?.job;
    if (job) {
      this.assertActive(job);
      this.update(job, { stage: "transferring", cancellable: true });
    }
    if (operation) operation.isTransferring = true;
    // Once the upload commits, cancel returns without effect.
    const onCommitting = () => job && this.update(job, { cancellable: false });
    try {
      const result = await withFileTransferDeadline(run, job?.abort.signal, onCommitting, timeoutMs);
      if (job?.snapshot.purpose === "upload") {
        // Counts successful transfers, whereas completedFiles is set by prepared and can run ahead
        // of it.
        this.update(job, { uploadedFiles: (job.snapshot.uploadedFiles ?? 0) + 1 });
      }
      return result;
    } catch (failure) {
      // The code is what lets #marked put the job's id into the message.
      const code = job && desensitizationTransferError(failure);
      throw code === undefined ? failure : new Error(code, { cause: failure });
    }
  }

  prepared(job: FileJob, completedFiles: number): void {
    this.assertActive(job);
    const stage = job.snapshot.purpose === "prepare" ? "verifying" : "transferring";
    // Cancelling is shut off until a later step, such as transfer, opens it again.
    this.update(job, { completedFiles, stage, cancellable: false });
  }

  update(job: FileJob, change: JobChange): void {
    const merged = Object.entries({ ...job.snapshot, ...change, updatedAt: Date.now() });
    job.snapshot = Object.fromEntries(
      merged.filter(([, value]) => value !== undefined),
    ) as unknown as DesensitizationFileJob;
    const { id, stage } = job.snapshot;
    if (hasEnded(job.snapshot)) {
      clearTimeout(this.#batches.get(id)?.batch?.idle);
      // A failure may be retried unless the job was aborted, a cancellation only if the user asked
      // for it.
      const isRetryable =
        (stage === "failed" && !job.abort.signal.aborted) ||
        (stage === "cancelled" && job.retryableCancellation === true);
      this.#onEnd(id, isRetryable);
    }
    // Pages have nothing to show for files that leave as they are.
    if (job.isAdmitted || stage === "failed") this.#announce();
  }

  cancel(scope: DesensitizationScope, id: string): void {
    const job = this.#require(scope, id);
    if (hasEnded(job.snapshot) || !job.snapshot.cancellable) return;
    // Set before the abort, because abort listeners run at once.
    job.retryableCancellation = true;
    job.abort.abort(processCancelled());
    const operation = this.#batches.get(id);
    // Between requests no call is running that could report the end, so the batch is closed here.
    if (operation?.batch && !operation.batch.isRunning) this.#close(operation, false);
    // The running call reports the end, once the engine has stopped and its copies are gone.
    else this.update(job, { cancellable: false });
  }

  acknowledge(scope: DesensitizationScope, id: string): void {
    const job = this.#require(scope, id);
    if (!hasEnded(job.snapshot)) return;
    // Doesn't go through update, so updatedAt stays as it is: dismissing a job neither prolongs
    // its life nor calls #onEnd again.
    job.snapshot = { ...job.snapshot, acknowledged: true };
    // The same copy made again is not offered for review again; failures always show.
    if (job.snapshot.stage === "completed") {
      for (const { id: result } of job.snapshot.results ?? []) {
        // Deleting first moves the entry to the end of the map, and #prune relies on that order
        // from oldest to newest.
        this.#acknowledgements.delete(result);
        this.#acknowledgements.set(result, Date.now());
      }
    }
    this.#prune();
    this.#announce();
  }

  #require(scope: DesensitizationScope, id: string): FileJob {
    const job = this.#jobs.get(id);
    return job && sameScope(job.scope, scope) ? job : denied();
  }

  list(scope: DesensitizationScope): DesensitizationFileJob[] {
    this.#prune();
    return [...this.#jobs.values()]
      .filter((job) => sameScope(job.scope, scope))
      .map(({ snapshot }) => {
        // Cloned so that a caller can't change the stored job. Dismissals are looked up by result
        // id, so one made in an earlier job also holds for the same result in a later one.
        const { results } = structuredClone(snapshot);
        return {
          ...structuredClone(snapshot),
          ...(results && {
            results: results.map((result) => ({
              ...result,
              acknowledged: this.#acknowledgements.has(result.id),
            })),
          }),
        };
      });
  }

  /** Ends what can still be ended; a transfer that commits runs to its end. */
  close(): void {
    for (const job of this.#jobs.values()) {
      // Overrides an earlier cancellation by the user, so a cancellation reported from here on
      // can't be retried.
      job.retryableCancellation = false;
      if (job.snapshot.cancellable) job.abort.abort(processCancelled());
    }
    for (const [id, operation] of this.#batches) {
      clearTimeout(operation.batch?.idle);
      // A running call reports its end only later, so the owner is told now that no retry follows.
      // An idle batch ends at once: as cancelled if it was just aborted, or as completed if all
      // its files went through.
      if (operation.batch?.isRunning) this.#onEnd(id, false);
      else this.#close(operation, !operation.job?.abort.signal.aborted);
    }
  }

  clearFinished(): void {
    for (const [id, { snapshot }] of this.#jobs) if (hasEnded(snapshot)) this.#jobs.delete(id);
    this.#announce();
  }

  #prune(): void {
    const now = Date.now();
    for (const [id, at] of this.#acknowledgements) {
      // Entries lie in order of age, so an excess of 2 removes the two oldest.
      const isOver = now - at > ACKNOWLEDGEMENT_MS || this.#acknowledgements.size > MAX_ACKNOWLEDGEMENTS;
      if (isOver) this.#acknowledgements.delete(id);
    }
    for (const [id, { job }] of this.#batches) {
      // A timer does not fire while the computer sleeps.
      if (job && now - job.snapshot.updatedAt > BATCH_IDLE_MS) this.#expire(id);
    }
    // Apart, so that files which leave as they are don't push out what was redacted.
    const ended = [...this.#jobs.values()].filter(({ snapshot }) => hasEnded(snapshot));
    for (const jobs of [ended.filter((job) => job.isAdmitted), ended.filter((job) => !job.isAdmitted)]) {
      for (const [index, { snapshot }] of jobs.entries()) {
        // Jobs lie in the order in which they began: of 35 ended ones, indexes 0 to 2 go whatever
        // their age.
        const isOver = now - snapshot.updatedAt > ENDED_JOB_MS || index < jobs.length - MAX_ENDED_JOBS;
        if (isOver) this.#jobs.delete(snapshot.id);
      }
    }
  }

  currentBatchId(): string | undefined {
    const operation = this.#current();
    return operation?.batch && operation.job?.snapshot.id;
  }

  /** How many of the job's files come before the ones that have just been registered. */
  fileOffset(job: FileJob, count: number): number {
    // By now begin has added the new files: 3 earlier and 2 new ones make 5 registered, and 5 - 2
    // gives 3.
    const batch = this.#batches.get(job.snapshot.id)?.batch;
    return batch ? batch.registered - count : job.snapshot.completedFiles;
  }

  /**
   * Includes jobs that were not admitted, so files which leave as they are hold off maintenance
   * too.
   */
  hasActiveJobs(): boolean {
    return this.#jobs.values().some(({ snapshot }) => !hasEnded(snapshot));
  }

  /**
   * Compares only the scope's key, where the other lookups use sameScope.
   */
  isActive(scopeKey: string, id: string): boolean {
    const job = this.#jobs.get(id);
    return job !== undefined && job.scope.key === scopeKey && !hasEnded(job.snapshot);
  }

  assertActive({ abort }: FileJob): void {
    if (abort.signal.aborted) throw processCancelled();
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #announce(): void {
    for (const listener of this.#listeners) {
      try {
        listener();
      } catch {
        // Whoever watches must not decide whether a file is sent.
      }
    }
  }
}

/**
 * Returns never, so that it can stand after ?? where a value is expected.
 */
function denied(): never {
  throw new Error("DESENSITIZATION_SCOPE_DENIED");
}
