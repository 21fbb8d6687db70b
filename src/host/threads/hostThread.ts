import path from "node:path";
import { Worker, type ResourceLimits } from "node:worker_threads";
import { unpackFailure, type ThreadMessage, type Call, type Operations } from "./calls.ts";
import { buffersOf, pack, unpack } from "./parcels.ts";

interface Waiting {
  readonly resolve: (value: unknown) => void;
  readonly reject: (failure: Error) => void;
}

/**
 * A thread of the host for what would hold up its event loop. It starts with its first call, keeps the
 * process alive only while it works, and restarts after a crash.
 */
export class HostThread<Work extends Operations> {
  readonly #entry: URL;
  readonly #onNotification: (notification: unknown) => void;
  readonly #limits: ResourceLimits;
  readonly #waiting = new Map<number, Waiting>();
  #worker: Worker | undefined;
  #calls = 0;

  /**
   * `<name>.thread.ts` lies beside its caller, as does the `.js` file that the build makes of it.
   * Give the caller's `import.meta.url`.
   */
  constructor(
    name: string,
    caller: string,
    onNotification: (notification: unknown) => void = () => undefined,
    limits: ResourceLimits = {},
  ) {
    this.#entry = new URL(`./${name}.thread${path.extname(new URL(caller).pathname)}`, caller);
    this.#onNotification = onNotification;
    this.#limits = limits;
  }

  /** Loads the thread's code before its first call needs it. */
  prepare(): void {
    this.#worker ??= this.#start();
    if (this.#waiting.size === 0) this.#worker.unref();
  }

  /** Ends the thread, whatever it is at; calls that wait for it fail. */
  end(): void {
    void this.#worker?.terminate();
  }

  async call<Name extends keyof Work & string>(
    name: Name,
    ...values: Parameters<Work[Name]>
  ): Promise<Awaited<ReturnType<Work[Name]>>> {
    const parcels = [];
    for (const value of values) parcels.push(await pack(value, true));
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const id = (this.#calls += 1);
    const worker = (this.#worker ??= this.#start());
    worker.postMessage({ id, name, values: parcels } satisfies Call, buffersOf(parcels));
    worker.ref();
    this.#waiting.set(id, { resolve, reject });
    return promise as Promise<Awaited<ReturnType<Work[Name]>>>;
  }

  #start(): Worker {
    const worker = new Worker(this.#entry, { resourceLimits: this.#limits });
    worker.on("message", (message: ThreadMessage) => this.#receive(message));
    let cause: unknown;
    worker.on("error", (failure) => (cause = failure));
    worker.on("exit", () => {
      if (this.#worker === worker) this.#worker = undefined;
      const failure = new Error("HOST_THREAD_ENDED", { cause });
      for (const { reject } of this.#waiting.values()) reject(failure);
      this.#waiting.clear();
    });
    return worker;
  }

  #receive(message: ThreadMessage): void {
    if ("notification" in message) return this.#onNotification(message.notification);
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (this.#waiting.size === 0) this.#worker?.unref();
    if (!waiting) return;
    if ("failure" in message) waiting.reject(unpackFailure(message.failure));
    else unpack(message.value, true).then(waiting.resolve, waiting.reject);
  }
}
