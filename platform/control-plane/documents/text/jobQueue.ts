/** Works on one document after the other, so that a batch of uploads leaves the computer usable. */
export class JobQueue {
  readonly #jobs = new Map<string, AbortController>();
  #queue = Promise.resolve();

  /** Takes the place of the document's earlier job. `work` has to deal with its own failures. */
  enqueue(id: string, work: (signal: AbortSignal) => Promise<void>): void {
    this.cancel(id);
    const job = new AbortController();
    this.#jobs.set(id, job);
    this.#queue = this.#queue
      .then(async () => {
        if (!job.signal.aborted) await work(job.signal);
      })
      .catch((failure: unknown) => console.error("[control-plane] A document's job failed.", failure))
      .finally(() => {
        if (this.#jobs.get(id) === job) this.#jobs.delete(id);
      });
  }

  cancel(id: string): void {
    this.#jobs.get(id)?.abort();
  }

  stop(): Promise<void> {
    for (const job of this.#jobs.values()) job.abort();
    return this.#queue;
  }
}
