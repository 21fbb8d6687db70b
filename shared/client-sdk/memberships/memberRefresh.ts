/*
 * Reads the member names again on request and sorts failed reads into codes that decide the retry
 * and the message shown. The controller notes each request as a pending reason, and one loop takes
 * it, runs load and passes the value to apply. Events reach that loop through a 100 ms limiter,
 * and a retryable failure through a 30-second timer. Both the retry and the message key look at
 * the failure's code alone, so load has to fail with the codes made here.
 */
import type { MessageKey } from "@corvane/localization";
import { oncePerInterval } from "../async/oncePerInterval.ts";
import { isTransientReadFailure, retryBackgroundRead } from "../async/retry.ts";
import { failureCode } from "../errors/failures.ts";
import { isOneOf } from "../validation/values.ts";

/** Keeping a window's copy of the member names current. */

const REFRESH_REASONS = ["initial", "retry", "profile", "event", "gap", "subscribed", "background"] as const;
export type MemberRefreshReason = (typeof REFRESH_REASONS)[number];
export type MemberReadState = "loading" | "ready" | "failed";

export function parseWorkspaceMemberRefreshReason(value: unknown = "background"): MemberRefreshReason {
  if (!isOneOf(value, REFRESH_REASONS)) throw new Error("IPC_PAYLOAD_INVALID");
  return value;
}

const UNAVAILABLE = "WORKSPACE_MEMBERS_UNAVAILABLE";
/** Also what a role that has just changed looks like, so it is worth another attempt. */
const INCONSISTENT = "WORKSPACE_MEMBERS_RESPONSE_INVALID";

export function workspaceMemberReadFailureCode(failure: unknown): string {
  if (isTransientReadFailure(failure)) return UNAVAILABLE;
  // Matches by suffix, so a RESPONSE_INVALID code with another prefix becomes the retryable one
  // too.
  return failureCode(failure)?.endsWith("RESPONSE_INVALID") ? INCONSISTENT : "WORKSPACE_MEMBERS_READ_FAILED";
}

export const workspaceMemberReadFailureKey = (failure: unknown): MessageKey =>
  failureCode(failure) === UNAVAILABLE ? "members.names.unavailable" : "members.names.failed";

const isRetryable = (failure: unknown) => isOneOf(failureCode(failure), [UNAVAILABLE, INCONSISTENT]);

export const retryWorkspaceMemberRead = <Value>(attempt: () => Promise<Value>, signal: AbortSignal) =>
  retryBackgroundRead(attempt, signal, isRetryable);

interface RefreshOptions<Value> {
  readonly load: (signal: AbortSignal, reason: MemberRefreshReason) => Promise<Value>;
  readonly apply: (value: Value) => void;
  readonly onReadState: (state: MemberReadState) => void;
  readonly isCancellation: (failure: unknown) => boolean;
  /** Called once per run of failures, not for each attempt to recover. */
  readonly onError: (failure: unknown) => void;
}

/** An import changes hundreds of members at once. */
const EVENT_DELAY_MS = 100;
const RECOVERY_DELAY_MS = 30_000;

/** Reads one at a time; whatever is requested during a read is served by a single read after it. */
export function createWorkspaceMemberRefreshController<Value>(options: RefreshOptions<Value>) {
  const lifetime = new AbortController();
  const { signal } = lifetime;
  let running: Promise<void> | undefined;
  let requested: MemberRefreshReason | undefined;
  let recoveryTimer: ReturnType<typeof setTimeout> | undefined;
  let isFailing = false;

  async function read(reason: MemberRefreshReason): Promise<void> {
    // Whatever starts this read, it replaces a waiting recovery, so two timers never run side by
    // side.
    clearTimeout(recoveryTimer);
    try {
      const value = await options.load(signal, reason);
      if (signal.aborted) return;
      isFailing = false;
      options.apply(value);
      options.onReadState("ready");
    } catch (failure) {
      // A cancelled read changes neither the shown state nor isFailing, and sets no timer.
      if (signal.aborted || options.isCancellation(failure)) return;
      options.onReadState("failed");
      if (!isFailing) options.onError(failure);
      isFailing = true;
      // Other failures wait for the next request from outside.
      if (isRetryable(failure)) recoveryTimer = setTimeout(() => void refresh(), RECOVERY_DELAY_MS);
    }
  }

  async function drain(): Promise<void> {
    while (requested !== undefined && !signal.aborted) {
      const reason = requested;
      // Cleared before the read, so that a request arriving meanwhile is seen by the loop's next
      // check. If "gap" and then "event" arrive, one read follows, with "event".
      requested = undefined;
      await read(reason);
    }
    // No await lies between the loop's last check and this line, so no request can slip in and be
    // lost.
    running = undefined;
  }

  function refresh(reason: MemberRefreshReason = "background"): Promise<void> {
    if (signal.aborted) return Promise.resolve();
    // Has to be set first: drain runs synchronously up to its first await, and without a reason it
    // would end before its promise is stored in running, which would then block later reads.
    requested = reason;
    return (running ??= drain());
  }

  const events = oncePerInterval(() => void refresh("event"), EVENT_DELAY_MS);
  return {
    refresh,
    onEvent: events.request,
    dispose(): void {
      lifetime.abort();
      events.cancel();
      clearTimeout(recoveryTimer);
    },
  };
}
