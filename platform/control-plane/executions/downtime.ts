/*
 * Measures the time in which this process couldn't work, and has all limits extended by it.
 * `total` has to be called more often than every ten seconds, since it takes a longer gap between
 * two calls for lost time. The row in `downtime` carries the last stored call over a restart.
 */
import type { ControlPlane, Migration } from "../module.ts";
import { downtimeObservers } from "./services.ts";
import { extendAllLimits } from "./transitions.ts";

export const downtimeMigrations: Readonly<Record<string, Migration>> = {
  "create-downtime": ({ sql }) => {
    sql.run`CREATE TABLE downtime (seen_at INTEGER NOT NULL, total INTEGER NOT NULL) STRICT`;
    // Whatever an older version has left unfinished stands still since then.
    sql.run`INSERT INTO downtime SELECT ifnull(max(unixepoch(record ->> 'lastActivityAt')) * 1000, ${Date.now()}), 0
      FROM executions WHERE record ->> 'finishedAt' IS NULL`;
  },
};

/** A longer gap means that nothing could work. */
const MAX_GAP_MS = 10_000;
const STORED_EVERY_MS = 30_000;

export class Downtime {
  readonly #plane: ControlPlane;
  #seenAt: number;
  #storedAt: number;
  #total: number;

  constructor(plane: ControlPlane) {
    this.#plane = plane;
    const row = plane.sql.get`SELECT seen_at, total FROM downtime`;
    this.#seenAt = this.#storedAt = Number(row?.["seen_at"]);
    this.#total = Number(row?.["total"]);
  }

  /** Gives everybody back what has been lost since the last call. */
  total(): number {
    const now = Date.now();
    const lost = now - this.#seenAt;
    this.#seenAt = now;
    // A gap of 12 s counts whole, one of 8 s not at all. A clock that was set back gives a
    // negative gap, which adds nothing.
    if (lost > MAX_GAP_MS) {
      this.#total += lost;
      // The limits and the stored total change together.
      this.#plane.transaction(() => {
        this.store();
        extendAllLimits(this.#plane, lost);
        for (const observe of this.#plane.services(downtimeObservers)) observe(lost);
      });
    } else if (Math.abs(now - this.#storedAt) >= STORED_EVERY_MS) this.store();
    return this.#total;
  }

  store(): void {
    this.#plane.sql.run`UPDATE downtime SET seen_at = ${this.#seenAt}, total = ${this.#total}`;
    this.#storedAt = this.#seenAt;
  }
}
