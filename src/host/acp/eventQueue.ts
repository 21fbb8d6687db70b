import type { SessionUpdate } from "../../main/agentRuntime/sessionUpdate.ts";

const CAPACITY = 2000;

const hasWorkbenchResourceDelta = (event: SessionUpdate): boolean =>
  (event.kind === "tool-call" || event.kind === "tool-call-update") && event.resourceDelta !== undefined;

/**
 * People wait for permissions, and a conversation's outputs are made of resources: when the queue is
 * full, other events make room for these.
 */
const mustArrive = (event: SessionUpdate): boolean =>
  event.kind === "permission-request" ||
  event.kind === "permission-resolved" ||
  hasWorkbenchResourceDelta(event);

/**
 * What happened in a session, queued for its reader. An agent that emits more than is read
 * loses its oldest events; the memory that it takes stays bounded.
 */
export class AcpEventQueue implements AsyncIterable<SessionUpdate, void, undefined> {
  #queued: SessionUpdate[] = [];
  readonly #waiting: ((result: IteratorResult<SessionUpdate, void>) => void)[] = [];
  #ended = false;
  #accepted = 0;

  /** So many events have been taken or will be: dropped ones don't count. */
  get checkpoint(): number {
    return this.#accepted;
  }

  /** Whoever can wait does so while this holds, so that nothing has to be dropped. */
  get isBacklogged(): boolean {
    return this.#queued.length >= CAPACITY / 4;
  }

  push(event: SessionUpdate): void {
    if (this.#ended) return;
    const waiting = this.#waiting.shift();
    if (waiting) {
      this.#accepted += 1;
      waiting({ done: false, value: event });
      return;
    }
    if (this.#queued.length >= CAPACITY && !this.#makeRoom()) {
      if (mustArrive(event)) throw new Error("WORKBENCH_ACP_RESOURCE_QUEUE_LIMIT");
      return;
    }
    this.#queued.push(event);
    this.#accepted += 1;
  }

  #makeRoom(): boolean {
    const oldest = this.#queued.findIndex((event) => !mustArrive(event));
    if (oldest < 0) return false;
    this.#queued.splice(oldest, 1);
    this.#accepted -= 1;
    return true;
  }

  /** What is queued still arrives, then the end. */
  close(): void {
    this.#ended = true;
    for (const waiting of this.#waiting.splice(0)) waiting({ done: true, value: undefined });
  }

  next(): Promise<IteratorResult<SessionUpdate, void>> {
    const value = this.#queued.shift();
    if (value) return Promise.resolve({ done: false, value });
    if (this.#ended) return Promise.resolve({ done: true, value: undefined });
    return new Promise((resolve) => this.#waiting.push(resolve));
  }

  [Symbol.asyncIterator](): AsyncIterator<SessionUpdate, void, undefined> {
    return { next: () => this.next() };
  }
}
