import type { EventEnvelopeV1 } from "../realtimeMessage.ts";
import { scopeMatches } from "../scopeMatching.ts";
import type { RealtimeScope } from "../scopes.ts";

export interface RealtimeScopeSubscription {
  /** Settles with the server's first verdict, or rejects when the subscription ends before it. */
  readonly ready: Promise<void>;
  unsubscribe(): Promise<void>;
}

export interface ScopeListener {
  readonly onEvent: (event: EventEnvelopeV1) => void;
  readonly onAcknowledged: () => void;
  readonly onRejected: (failure: unknown) => void;
}

interface Subscriber extends ScopeListener {
  readonly scope: RealtimeScope;
  readonly ready: PromiseWithResolvers<void>;
  acknowledged: boolean;
}

const keyOf = ({ type, id }: RealtimeScope) => `${type}:${id}`;

/** The scopes that a hub client follows, and who waits for the server's verdict on them. */
export class ScopeRegistry {
  readonly #subscribers = new Set<Subscriber>();
  readonly #notify: (call: () => void) => void;

  constructor(notify: (call: () => void) => void) {
    this.#notify = notify;
  }

  get scopes(): RealtimeScope[] {
    return [...new Map([...this.#subscribers].map(({ scope }) => [keyOf(scope), scope])).values()];
  }

  add(scope: RealtimeScope, listener: ScopeListener): RealtimeScopeSubscription {
    const subscriber = { ...listener, scope, ready: Promise.withResolvers<void>(), acknowledged: false };
    subscriber.ready.promise.catch(() => undefined);
    this.#subscribers.add(subscriber);
    return { ready: subscriber.ready.promise, unsubscribe: async () => this.#remove(subscriber) };
  }

  /** A resumed connection has lost nothing, so a subscriber is notified of the acknowledgement once. */
  acknowledge(scope: RealtimeScope): void {
    for (const subscriber of this.#following(scope)) {
      if (subscriber.acknowledged) continue;
      subscriber.acknowledged = true;
      subscriber.ready.resolve();
      this.#notify(subscriber.onAcknowledged);
    }
  }

  reject(scope: RealtimeScope, failure: unknown): void {
    for (const subscriber of this.#following(scope)) {
      subscriber.acknowledged = false;
      subscriber.ready.reject(failure);
      this.#notify(() => subscriber.onRejected(failure));
    }
  }

  /** Lost events may belong to any scope, so all subscribers read their snapshot again. */
  repeatAcknowledgements(): void {
    for (const { acknowledged, onAcknowledged } of this.#subscribers) {
      if (acknowledged) this.#notify(onAcknowledged);
    }
  }

  deliver(workspaceId: string, event: EventEnvelopeV1): void {
    for (const { scope, onEvent } of this.#subscribers) {
      if (scopeMatches(workspaceId, scope, event)) this.#notify(() => onEvent(event));
    }
  }

  clear(): void {
    for (const subscriber of this.#subscribers) this.#remove(subscriber);
  }

  #following(scope: RealtimeScope): Subscriber[] {
    return [...this.#subscribers].filter((subscriber) => keyOf(subscriber.scope) === keyOf(scope));
  }

  #remove(subscriber: Subscriber): void {
    this.#subscribers.delete(subscriber);
    subscriber.ready.reject(new Error("REALTIME_SUBSCRIPTION_ENDED"));
  }
}
