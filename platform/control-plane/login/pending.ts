import { randomUUID } from "node:crypto";

interface Entry<Value> {
  readonly id: string;
  readonly value: Value;
  readonly expiresAt: number;
}

/** What somebody is expected to come back for within minutes. It is kept in memory alone. */
export class Pending<Value> {
  readonly #entries = new Map<string, Entry<Value>>();
  readonly #now: () => number;
  readonly #lifetimeMs: number;

  constructor(now: () => number, lifetimeMs: number) {
    this.#now = now;
    this.#lifetimeMs = lifetimeMs;
  }

  add(value: Value): Entry<Value> {
    // All have the same lifetime, so the oldest come first.
    for (const { id, expiresAt } of this.#entries.values()) {
      if (expiresAt > this.#now()) break;
      this.#entries.delete(id);
    }
    const entry = { id: randomUUID(), value, expiresAt: this.#now() + this.#lifetimeMs };
    this.#entries.set(entry.id, entry);
    return entry;
  }

  get(id: string): Value | undefined {
    const entry = this.#entries.get(id);
    return entry && entry.expiresAt > this.#now() ? entry.value : undefined;
  }

  newest(test: (value: Value) => boolean): Entry<Value> | undefined {
    return [...this.#entries.values()].findLast(({ value }) => test(value));
  }

  /** Nobody else gets it. */
  take(id: string): Value | undefined {
    const value = this.get(id);
    this.#entries.delete(id);
    return value;
  }
}
