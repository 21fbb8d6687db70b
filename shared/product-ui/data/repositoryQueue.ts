/**
 * Limits how many calls of one function run together. Each call joins its function's queue as a
 * start function, and `drain` starts the oldest while slots are free, both on arrival and after a
 * running call settles.
 */
const MAX_ACTIVE_QUERIES = 8;

interface Queue {
  active: number;
  /** Start functions, oldest first. */
  readonly waiting: Set<() => void>;
}

/**
 * Keyed by the function's identity: a function created anew for each call would get a new queue
 * each time, and no limit would apply across them.
 */
const queues = new WeakMap<object, Queue>();

const abortError = () => new DOMException("The query was aborted.", "AbortError");

function drain(queue: Queue): void {
  for (const start of queue.waiting) {
    if (queue.active >= MAX_ACTIVE_QUERIES) return;
    queue.waiting.delete(start);
    start();
  }
}

/** Runs at most eight calls of one query function at a time. An aborted call keeps its slot until it settles. */
export function enqueueRepositoryQuery<Query, Result>(
  run: (repositoryId: string, query: Query) => Promise<Result>,
  repositoryId: string,
  query: Query,
  signal?: AbortSignal,
): Promise<Result> {
  if (signal?.aborted) return Promise.reject(abortError());
  const queue = queues.get(run) ?? { active: 0, waiting: new Set() };
  queues.set(run, queue);

  const { promise, resolve, reject } = Promise.withResolvers<Result>();
  const abort = () => {
    // Once the call has started this removes nothing; the caller is rejected at once, and the
    // later result is ignored.
    queue.waiting.delete(start);
    reject(abortError());
  };
  const release = () => {
    signal?.removeEventListener("abort", abort);
    queue.active -= 1;
  };
  const start = () => {
    if (signal?.aborted) return abort();
    queue.active += 1;
    try {
      void run(repositoryId, query)
        .then(resolve, reject)
        .then(() => {
          release();
          drain(queue);
        });
    } catch (error) {
      // No drain is needed here, since the loop that called `start` goes on with the freed slot.
      release();
      reject(error);
    }
  };
  queue.waiting.add(start);
  signal?.addEventListener("abort", abort, { once: true });
  drain(queue);
  return promise;
}
