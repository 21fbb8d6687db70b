/** Timeouts catch hangs. They do not check speed, which would fail on a busy machine. */
export const WAIT_LIMIT_MS = 60_000;
export const TEST_LIMIT_MS = 120_000;
/** A journey starts the whole application, some of them several times. */
export const JOURNEY_LIMIT_MS = 300_000;
