/** A limit catches what hangs. It says nothing of speed, which a busy machine would make fail. */
export const WAIT_LIMIT_MS = 60_000;
export const TEST_LIMIT_MS = 120_000;
/** A journey starts the whole application, some of them several times. */
export const JOURNEY_LIMIT_MS = 300_000;
