/**
 * Timeouts catch hangs. They do not check speed, which would fail on a busy machine: there, the dozen programs that
 * one click may start, one after the other, take two minutes.
 */
export const WAIT_LIMIT_MS = 180_000;
export const TEST_LIMIT_MS = 300_000;
/** A journey starts the whole application, some of them several times. */
export const JOURNEY_LIMIT_MS = 900_000;
