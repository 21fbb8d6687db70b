/*
 * Holds a job back until someone answers for its files in which nothing was found. The question is
 * stored under the job's id, and its token appears in the job's snapshot; confirm takes that token
 * and settles the promise. If the job is aborted, by a cancellation or by the time limit, the wait
 * ends with an error.
 */
import { randomUUID } from "node:crypto";
import { ORIGINAL_CONFIRMATION_MS } from "@corvane/client-sdk/desensitization/jobs.ts";
import { processCancelled, sameScope, type DesensitizationScope } from "../scope.ts";
import type { DesensitizationFileJobs, FileJob } from "./fileJobs.ts";

interface Question {
  readonly job: FileJob;
  readonly token: string;
  readonly answer: (confirmed: boolean) => void;
}

/**
 * Asks whether files in which nothing was found may leave as they are: for each request of a batch, unless an
 * answer was for all of its files.
 */
export class DesensitizationOriginalConfirmation {
  readonly #jobs: DesensitizationFileJobs;
  readonly #pending = new Map<string, Question>();

  constructor(jobs: DesensitizationFileJobs) {
    this.#jobs = jobs;
  }

  async wait(job: FileJob, count: number): Promise<boolean> {
    this.#jobs.assertActive(job);
    if (job.originalsMayLeave) return true;
    const { id } = job.snapshot;
    if (this.#pending.has(id)) throw new Error("DESENSITIZATION_BUSY");
    const { promise, resolve, reject } = Promise.withResolvers<boolean>();
    const { signal } = job.abort;
    const onAbort = () => reject(processCancelled());
    // No answer in time cancels the whole job, not just this question.
    const lapse = setTimeout(() => job.abort.abort(processCancelled()), ORIGINAL_CONFIRMATION_MS).unref();
    const token = randomUUID();
    this.#pending.set(id, { job, token, answer: resolve });
    signal.addEventListener("abort", onAbort, { once: true });
    // The question and the abort listener are in place before this update, because a listener may
    // answer or cancel as soon as it is told.
    this.#jobs.update(job, {
      stage: "verifying",
      cancellable: true,
      originalConfirmation: { token, count },
    });
    try {
      return await promise;
    } finally {
      clearTimeout(lapse);
      signal.removeEventListener("abort", onAbort);
      this.#pending.delete(id);
      this.#jobs.update(job, { originalConfirmation: undefined });
    }
  }

  confirm(scope: DesensitizationScope, id: string, token: string, confirmed: boolean, forAll = false): void {
    if (typeof confirmed !== "boolean") throw new Error("DESENSITIZATION_INPUT_INVALID");
    const question = this.#pending.get(id);
    if (question?.token !== token || !sameScope(question.job.scope, scope)) {
      throw new Error("DESENSITIZATION_SCOPE_DENIED");
    }
    // The token is good for one answer.
    this.#pending.delete(id);
    // Only a yes is kept for later requests; after a no, the next one would ask again.
    question.job.originalsMayLeave = confirmed && forAll;
    question.answer(confirmed);
  }
}
