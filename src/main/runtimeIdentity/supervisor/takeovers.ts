export const TAKEN_OVER = "RUNTIME_REGISTRATION_TAKEN_OVER";

const FIRST_WAIT_MS = 5 * 60_000;
const LONGEST_WAIT_MS = 60 * 60_000;
const FORGOTTEN_AFTER_MS = 2 * LONGEST_WAIT_MS;

/**
 * A computer that works with a copy of this one's data has its identity, and so ends its registration. Each
 * would take it back from the other for ever: who loses it again gives way, for longer each time.
 */
export class Takeovers {
  readonly #now: () => number;
  #registrationId: string | undefined;
  #lostAt = -Infinity;
  #losses = 0;
  #returnAt = -Infinity;

  constructor(now: () => number) {
    this.#now = now;
  }

  get givesWay(): boolean {
    return this.#now() < this.#returnAt;
  }

  /** For a registration of this boot that somebody else has ended. */
  lost(registrationId: string): void {
    if (registrationId === this.#registrationId) return;
    const now = this.#now();
    this.#losses = now - this.#lostAt < FORGOTTEN_AFTER_MS ? this.#losses + 1 : 1;
    this.#registrationId = registrationId;
    this.#lostAt = now;
    const wait = this.#losses === 1 ? 0 : FIRST_WAIT_MS * 2 ** (this.#losses - 2);
    this.#returnAt = now + Math.min(wait, LONGEST_WAIT_MS);
  }
}
