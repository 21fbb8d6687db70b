const MAX_EVENTS = 200;

export interface ClientDiagnosticEvent {
  readonly context?: Readonly<Record<string, unknown>>;
  readonly failure?: { readonly stack: readonly unknown[] };
}

type Subscriber<Event> = (event: Event) => void;

const frozenCopy = <Event extends ClientDiagnosticEvent>(event: Event): Event =>
  Object.freeze({
    ...event,
    context: Object.freeze({ ...event.context }),
    ...(event.failure && {
      failure: Object.freeze({ ...event.failure, stack: Object.freeze([...event.failure.stack]) }),
    }),
  });

/** The latest diagnostic events of one process or page, in memory only. */
export class ClientDiagnosticRecorder<Event extends ClientDiagnosticEvent = ClientDiagnosticEvent> {
  #events: Event[] = [];
  readonly #subscribers = new Set<Subscriber<Event>>();

  record(event: Event): void {
    const copy = frozenCopy(event);
    this.#events.push(copy);
    if (this.#events.length > MAX_EVENTS) this.#events.shift();
    for (const subscriber of this.#subscribers) {
      try {
        subscriber(copy);
      } catch {
        // One subscriber must not cost the others their event.
      }
    }
  }

  /** Oldest first. */
  snapshot(): Event[] {
    return this.#events.map(frozenCopy);
  }

  clear(): void {
    this.#events = [];
  }

  /** The returned function unsubscribes, and says whether the subscriber was still there. */
  subscribe(subscriber: Subscriber<Event>): () => boolean {
    this.#subscribers.add(subscriber);
    return () => this.#subscribers.delete(subscriber);
  }
}

export const clientDiagnostics = /* @__PURE__ */ new ClientDiagnosticRecorder();
