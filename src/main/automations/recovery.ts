/*
 * Decides whether a missed run may still start, and spreads such starts over time.
 * automationRecoverySchedule judges one run by its moment and day, without keeping anything.
 * AutomationRecoveryQueue remembers, in memory only, the sessions tracked for each actor and the
 * moment at which each delayed run is ready.
 */
import { isSameDay } from "@corvane/client-sdk/automations/schedule.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { createKeyedQueue } from "../../shared/async/keyedQueue.ts";

const CATCH_UP_AGE_MS = 60_000;
const MAX_DELAY_MS = 60_000;
const DELAY_RETENTION_MS = 24 * 60 * 60_000;
export const RUNNING_STATES = ["starting", "running", "recovering", "stopping"] as const;

export const automationRecoveryRunning = (state: string): boolean =>
  (RUNNING_STATES as readonly string[]).includes(state);

interface PlannedRun {
  readonly triggerKind?: string;
  /** JSON, or already parsed. */
  readonly inputSnapshot?: unknown;
  readonly createdAt?: unknown;
}

/** Whether a run may still start, which is only on its own day, and whether it is late. */
export function automationRecoverySchedule(run: PlannedRun, fallbackTimeZone: string, now: number) {
  const { inputSnapshot, triggerKind, createdAt } = run;
  const parsed = isString(inputSnapshot) ? parseJson(inputSnapshot) : inputSnapshot;
  // Text that can't be parsed rules the run out, whereas an absent snapshot goes on with createdAt
  // and the fallback time zone.
  if (isString(inputSnapshot) && parsed === undefined) return { eligible: false, catchUp: false };
  const { scheduledAt, timezone, catchUp } = isRecord(parsed) ? parsed : {};
  // A scheduled run is judged by the time it was due, and by its creation only if that is absent.
  const moment = triggerKind === "SCHEDULE" ? (scheduledAt ?? createdAt) : createdAt;
  const time = isString(moment) ? Date.parse(moment) : Number.NaN;
  const timeZone = isString(timezone) ? timezone : fallbackTimeZone;
  // The negated comparison also catches NaN, which a missing or unreadable moment gives; time >
  // now would be false for it.
  if (!(time <= now) || !isSameDay(time, now, timeZone)) {
    const isKnown = time > now || isSameDay(now, now, timeZone);
    return { eligible: false, catchUp: isKnown && !Number.isNaN(time) && isLate(time, catchUp, now) };
  }
  return { eligible: true, catchUp: isLate(time, catchUp, now) };
}

/**
 * The limit itself is late: a run due at 10:00:00 is on time at 10:00:59 and late at 10:01:00,
 * unless its snapshot already marks it.
 */
const isLate = (time: number, catchUp: unknown, now: number) =>
  catchUp === true || now - time >= CATCH_UP_AGE_MS;

type StateReader = () => Promise<string>;

/** Keeps runs that were missed from starting all at once. */
export class AutomationRecoveryQueue {
  /** One after the other for each actor, whoever asks. */
  readonly serial = createKeyedQueue();
  readonly #random: () => number;
  readonly #readyAt = new Map<string, number>();
  readonly #started = new Map<string, Map<string, StateReader>>();

  constructor(random: () => number = Math.random) {
    this.#random = random;
  }

  /**
   * Tracking a session again replaces its reader and takes no second slot.
   */
  track(actorId: string, sessionId: string, readState: StateReader): void {
    const started = this.#started.get(actorId) ?? new Map<string, StateReader>();
    this.#started.set(actorId, started.set(sessionId, readState));
  }

  /** Those still at work. One whose state can't be read keeps its slot. */
  async active(actorId: string): Promise<string[]> {
    const started = this.#started.get(actorId) ?? new Map<string, StateReader>();
    const isActive = async (readState: StateReader) => {
      try {
        return automationRecoveryRunning(await readState());
      } catch (failure) {
        return failureText(failure) !== "WORKBENCH_SESSION_NOT_FOUND";
      }
    };
    // The entries are copied before the reads start, so deleting from the map doesn't disturb the
    // walk.
    await Promise.all(
      [...started].map(async ([sessionId, readState]) => {
        if (!(await isActive(readState))) started.delete(sessionId);
      }),
    );
    if (started.size === 0) this.#started.delete(actorId);
    return [...started.keys()];
  }

  /** How long a missed run still has to wait. Its delay is drawn once. */
  delay(key: string, now: number): number {
    // A draw of 0.5 at 1,000 makes the run ready at 31,000: the answer is 30,000 now, 10,000 at
    // 21,000, and 0 from 31,000 on.
    if (!this.#readyAt.has(key)) this.#readyAt.set(key, now + Math.floor(this.#random() * MAX_DELAY_MS));
    // Each call also clears other keys that have been ready for more than 24 hours, which keeps
    // the map from growing. If its own entry goes, the fallback to now gives 0.
    for (const [each, readyAt] of this.#readyAt)
      if (now - readyAt > DELAY_RETENTION_MS) this.#readyAt.delete(each);
    return Math.max(0, (this.#readyAt.get(key) ?? now) - now);
  }

  /**
   * A key that is asked about after this gets a new draw.
   */
  forget(key: string): void {
    this.#readyAt.delete(key);
  }
}
