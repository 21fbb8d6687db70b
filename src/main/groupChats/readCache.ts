interface Entry<Value> {
  readonly expiresAt: number;
  readonly value: Promise<Value>;
}

/**
 * Shares reads, and keeps their results for a while. When it is full, the key that was added first makes
 * room; neither a hit nor a renewal moves a key back.
 */
export class ReadCache<Value> {
  readonly #entries = new Map<string, Entry<Value>>();
  readonly #capacity: number;
  readonly #lifetimeMs: number;

  constructor(capacity: number, lifetimeMs = Infinity) {
    this.#capacity = capacity;
    this.#lifetimeMs = lifetimeMs;
  }

  read(key: string, load: () => Promise<Value>): Promise<Value> {
    const known = this.#entries.get(key);
    if (known && known.expiresAt > Date.now()) return known.value;
    const value = load();
    const entry = { expiresAt: Date.now() + this.#lifetimeMs, value };
    this.#entries.set(key, entry);
    value.catch(() => {
      if (this.#entries.get(key) === entry) this.#entries.delete(key);
    });
    const [oldest = key] = this.#entries.keys();
    if (this.#entries.size > this.#capacity && oldest !== key) this.#entries.delete(oldest);
    return value;
  }

  drop(key: string): void {
    this.#entries.delete(key);
  }
}
