import type { DevToolsSession } from "../browser/devtools.ts";

/** How often a page is pinged, and how long it may take to respond. */
const PING_INTERVAL_MS = 5000;
/**
 * The page is reported again after this many missed pings. A user who chose to wait may want to close the
 * window by now, and the browser leaves that to the page.
 */
const REMINDER_PINGS = 6;

export interface HeartbeatOptions {
  /** Whether the page is legitimately paused. */
  readonly isPaused: () => boolean;
  /** When the page last sent a message, which makes a ping unnecessary. */
  readonly lastMessageAt: () => number;
  readonly changed: (responsive: boolean) => void;
}

/** Detects when a page becomes unresponsive, and when it recovers. */
export class Heartbeat {
  readonly #session: DevToolsSession;
  readonly #options: HeartbeatOptions;
  readonly #timer: NodeJS.Timeout;
  #pingPending = false;
  /** Pings that timed out. */
  #missed = 0;

  constructor(session: DevToolsSession, options: HeartbeatOptions) {
    this.#session = session;
    this.#options = options;
    this.#timer = setInterval(() => this.#check(), PING_INTERVAL_MS).unref();
  }

  /** Whether the page has missed a ping. */
  get unresponsive(): boolean {
    return this.#missed > 0;
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  #check(): void {
    if (this.#options.isPaused()) return;
    if (this.#pingPending) {
      if (this.#missed++ % REMINDER_PINGS === 0) this.#options.changed(false);
    } else if (performance.now() - this.#options.lastMessageAt() > PING_INTERVAL_MS) void this.#ping();
  }

  async #ping(): Promise<void> {
    this.#pingPending = true;
    await this.#session.send("Runtime.evaluate", { expression: "0" }).catch(() => undefined);
    this.#pingPending = false;
    if (!this.unresponsive) return;
    this.#missed = 0;
    // A ping that ended because the page crashed is not a recovery.
    if (!this.#options.isPaused()) this.#options.changed(true);
  }
}
