interface SharedRead {
  readonly result: Promise<unknown>;
  readonly abort: AbortController;
  waiting: number;
}

const cancelled = () => new Error("DESENSITIZATION_PROCESS_CANCELLED");

/** Reads that pages can abandon. Callers who ask the same at the same time share one read. */
export class DesensitizationReadPool {
  readonly #requests = new Map<string, AbortController>();
  readonly #shared = new Map<string, SharedRead>();

  /** Runs a read that `cancel` can end by its id. Without an id, only `clear` can. */
  async request<Result>(
    id: string | undefined,
    read: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const key = id ?? crypto.randomUUID();
    const controller = new AbortController();
    this.#requests.get(key)?.abort(cancelled());
    this.#requests.set(key, controller);
    try {
      return await read(controller.signal);
    } finally {
      if (this.#requests.get(key) === controller) this.#requests.delete(key);
    }
  }

  /** Joins the read under this key, or starts it. It ends early once everybody has left. */
  async run<Result>(
    key: string,
    read: (signal: AbortSignal) => Promise<Result>,
    signal: AbortSignal,
  ): Promise<Result> {
    signal.throwIfAborted();
    const shared = this.#shared.get(key) ?? this.#start(key, read);
    shared.waiting += 1;
    const left = Promise.withResolvers<never>();
    const leave = () => left.reject(signal.reason);
    signal.addEventListener("abort", leave, { once: true });
    try {
      return (await Promise.race([shared.result, left.promise])) as Result;
    } finally {
      signal.removeEventListener("abort", leave);
      shared.waiting -= 1;
      if (shared.waiting === 0) {
        this.#forget(key, shared);
        shared.abort.abort(cancelled());
      }
    }
  }

  #start(key: string, read: (signal: AbortSignal) => Promise<unknown>): SharedRead {
    const abort = new AbortController();
    const shared = { result: read(abort.signal), abort, waiting: 0 };
    this.#shared.set(key, shared);
    const forget = () => this.#forget(key, shared);
    shared.result.then(forget, forget);
    return shared;
  }

  #forget(key: string, shared: SharedRead): void {
    if (this.#shared.get(key) === shared) this.#shared.delete(key);
  }

  cancel(id: string): void {
    this.#requests.get(id)?.abort(cancelled());
  }

  /** Cancels every read but the one under this id. */
  clear(except?: string): void {
    for (const [id, controller] of this.#requests) if (id !== except) controller.abort(cancelled());
  }
}
