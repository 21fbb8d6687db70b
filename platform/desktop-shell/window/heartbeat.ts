import type { DevToolsSession } from "../browser/devtools.ts";

/** How often a page is asked for a sign of life, and how long it may take. */
const PULSE_MS = 5000;
/**
 * After so many more signs that do not come it is told again. Whoever chose to wait may want to close the
 * window by now, and the browser leaves that to the page.
 */
const REMINDER = 6;

export interface PulseOptions {
  /** Whether the page has good reasons to stand still. */
  readonly rests: () => boolean;
  /** When the page last sent something of its own accord, which saves asking it. */
  readonly heardAt: () => number;
  readonly changed: (responsive: boolean) => void;
}

/** Notices when a page stops answering, and when it answers again. */
export class Pulse {
  readonly #session: DevToolsSession;
  readonly #options: PulseOptions;
  readonly #timer: NodeJS.Timeout;
  #asked = false;
  /** Signs of life that did not come in time. */
  #missed = 0;

  constructor(session: DevToolsSession, options: PulseOptions) {
    this.#session = session;
    this.#options = options;
    this.#timer = setInterval(() => this.#look(), PULSE_MS).unref();
  }

  /** Whether the page has not answered for too long. */
  get silent(): boolean {
    return this.#missed > 0;
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  #look(): void {
    if (this.#options.rests()) return;
    if (this.#asked) {
      if (this.#missed++ % REMINDER === 0) this.#options.changed(false);
    } else if (performance.now() - this.#options.heardAt() > PULSE_MS) void this.#ask();
  }

  async #ask(): Promise<void> {
    this.#asked = true;
    await this.#session.send("Runtime.evaluate", { expression: "0" }).catch(() => undefined);
    this.#asked = false;
    if (!this.silent) return;
    this.#missed = 0;
    // The death of a page is no sign of life.
    if (!this.#options.rests()) this.#options.changed(true);
  }
}
