export interface SnapshotRefresherOptions<Snapshot> {
  readonly load: () => Promise<Snapshot>;
  readonly apply: (snapshot: Snapshot) => void;
  readonly visible: () => boolean;
  /** Something is under way, of which no event may tell. */
  readonly active: () => boolean;
  readonly fallbackMs: number;
  readonly idleMs: number;
}

/** While started, reads a list again when it has changed, and now and then besides. One read runs at a time. */
export class SnapshotRefresher<Snapshot> {
  readonly #options: SnapshotRefresherOptions<Snapshot>;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #reading: Promise<void> | undefined;
  #isStale = false;
  #isStarted = false;

  constructor(options: SnapshotRefresherOptions<Snapshot>) {
    this.#options = options;
  }

  /** May follow a `stop`. */
  start(): void {
    this.#isStarted = true;
    this.refresh().catch(() => undefined);
  }

  stop(): void {
    this.#isStarted = false;
    clearTimeout(this.#timer);
  }

  /** Settles with a read that began after the call. */
  async refresh(): Promise<void> {
    const running = this.#reading;
    if (running) await running.catch(() => undefined);
    if (!this.#isStarted) return;
    await (this.#reading ?? this.#read());
  }

  invalidate(): void {
    this.#isStale = true;
    if (this.#isStarted && !this.#reading && this.#options.visible()) this.#read().catch(() => undefined);
  }

  /** What happened while there was no connection is read once there is one. */
  connection(usable: boolean): void {
    if (usable) this.invalidate();
  }

  visibility(): void {
    if (this.#options.visible()) this.invalidate();
    else clearTimeout(this.#timer);
  }

  #read(): Promise<void> {
    clearTimeout(this.#timer);
    this.#isStale = false;
    const { load, apply } = this.#options;
    const reading = load()
      .then((snapshot) => {
        if (this.#isStarted) apply(snapshot);
      })
      .finally(() => {
        this.#reading = undefined;
        this.#wait();
      });
    this.#reading = reading;
    return reading;
  }

  #wait(): void {
    const { visible, active, fallbackMs, idleMs } = this.#options;
    if (!this.#isStarted || !visible()) return;
    const delay = this.#isStale || active() ? fallbackMs : idleMs;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#read().catch(() => undefined), delay);
  }
}
