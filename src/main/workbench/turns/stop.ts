import { waitForSettlement } from "../../../shared/async/waitFor.ts";
import type { StopNotice } from "@corvane/client-sdk/transcript/statusNotices.ts";
import {
  TRANSIENT_WORKBENCH_SESSION_STATES,
  type StoredWorkbenchSession,
  type WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { reportFailure } from "../engine/failures.ts";
import { notifyClarification } from "../engine/inbox.ts";
import {
  hasTurn,
  isActive,
  isTurnOpen,
  sessionNotRunning,
  update,
  type WorkbenchEngine,
  type WorkbenchResidentSession,
} from "../engine/state.ts";
import { requireSessionId } from "../engine/validation.ts";
import { appendUserStoppedSession, CANCELLED_MESSAGE, STOPPED_MESSAGE } from "../records/history.ts";
import type { LiveSession } from "../records/liveSession.ts";
import { reconcileOrphanedSession } from "../records/orphans.ts";
import type { SessionRef } from "../records/sessionRecords.ts";
import { clearQueue } from "../run/queue.ts";
import { currentWorkbenchUsageSource } from "../usageSource.ts";
import { withdrawPermissions } from "./permissions.ts";
import { cancelTurn, closeHandle, closeResidentSession, releaseResident, requestStop } from "./residents.ts";

export const STOP_FAILED = "WORKBENCH_PROCESS_STOP_FAILED";
/** How long a turn may take to notice that its runtime session was closed. */
const AFTER_CLOSE_GRACE_MS = 250;
const TERMINAL_STATES: ReadonlySet<WorkbenchSessionState> = new Set([
  "completed",
  "completed_degraded",
  "cancelled",
  "failed",
]);
/** States without a turn that a stop still ends. */
const WAITING_STOP_MESSAGES: Partial<Record<WorkbenchSessionState, string>> = {
  paused: "目标已停止",
  waiting_input: CANCELLED_MESSAGE,
};

export function abortFollowups(engine: WorkbenchEngine, sessionId: string): void {
  for (const controller of engine.followupAborts.get(sessionId) ?? []) controller.abort();
}

export async function markUserStopped(
  engine: WorkbenchEngine,
  ref: SessionRef,
  resident: WorkbenchResidentSession | undefined,
  message: string,
): Promise<LiveSession> {
  const at = engine.now();
  let before: StoredWorkbenchSession | undefined;
  const stopped = await engine.records.mutate(ref, (session) => {
    if (session.head.state === "cancelled") return undefined;
    before = session.snapshot();
    const start =
      resident?.turnStartedAt ??
      before.history.findLast(({ kind }) => kind === "user-message")?.at ??
      before.createdAt;
    return appendUserStoppedSession(session, message, at, Math.max(0, Math.round(at - start)));
  });
  const reportsToInbox = resident
    ? resident.inboxSession !== undefined
    : currentWorkbenchUsageSource() === "WORKBENCH";
  if (before && reportsToInbox) notifyClarification(engine, before, "CANCELLED");
  return stopped;
}

/**
 * Returns once the stop is accepted, whatever the runtime does; a watchdog sees a running turn to its end. The
 * conversation shows the `notice`, unless its user stops it.
 */
export async function stop(engine: WorkbenchEngine, sessionId: string, notice?: StopNotice): Promise<void> {
  requireSessionId(sessionId);
  const opening = engine.opening.get(sessionId);
  opening?.abort();
  abortFollowups(engine, sessionId);
  const resident = engine.active.get(sessionId);
  if (resident)
    return hasTurn(resident) ? stopTurn(engine, resident, notice) : stopIdleResident(engine, resident);
  if (!opening) return stopStoredSession(engine, sessionId);
  const queue = engine.records.cached(sessionId)?.head;
  await Promise.all([
    queue && clearQueue(engine, queue),
    waitForSettlement(opening.done, engine.stopTimeouts.cancelRequestMs),
  ]);
}

async function stopStoredSession(engine: WorkbenchEngine, sessionId: string): Promise<void> {
  const session = await engine.records.require(sessionId);
  const { head } = session;
  if (head.state === "cancelled") return;
  const message = WAITING_STOP_MESSAGES[head.state];
  if (message !== undefined) {
    await clearQueue(engine, head);
    await markUserStopped(engine, head, undefined, message);
  } else if (head.remoteRecord && TRANSIENT_WORKBENCH_SESSION_STATES.has(head.state)) {
    await update(engine, head, { state: "cancelled", message: STOPPED_MESSAGE });
  } else if ((await reconcileOrphanedSession(engine, session.snapshot(), true)).state !== "cancelled") {
    throw sessionNotRunning();
  }
}

async function stopIdleResident(engine: WorkbenchEngine, resident: WorkbenchResidentSession): Promise<void> {
  requestStop(resident);
  resident.userStopRequested = true;
  try {
    const { head } = await clearQueue(engine, resident.session);
    const message = WAITING_STOP_MESSAGES[head.state];
    if (message !== undefined) await markUserStopped(engine, head, resident, message);
  } finally {
    await closeResidentSession(engine, resident);
  }
}

async function stopTurn(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  notice: StopNotice | undefined,
): Promise<void> {
  // What its user has written meanwhile is still to be answered.
  const steps: Promise<unknown>[] = notice ? [] : [clearQueue(engine, resident.session)];
  if (!resident.stopRequested) {
    requestStop(resident);
    if (notice) resident.stopNotice = notice;
    else resident.userStopRequested = true;
    // A turn whose final state is already decided must not be put back to "stopping".
    if (!resident.finishing) {
      const status = { state: "stopping", message: "正在停止 CLI" } as const;
      resident.stream.push({ kind: "status", ...status });
      // The cancel does not wait for the disk: a save that fails must not keep the agent working.
      const cancel = cancelTurn(engine, resident);
      steps.push(update(engine, resident.session, status), cancel);
      void enforceBoundedStop(engine, resident, cancel);
    }
  }
  await Promise.all(steps);
}

/** Ends the workspace's turns with whatever they have started. What is queued fails for the same reason, or waits. */
export function ruleOutTurns(engine: WorkbenchEngine, workspaceId: string, reason: string): void {
  for (const resident of engine.active.values())
    if (resident.session.workspaceId === workspaceId && isTurnOpen(resident))
      resident.ruledOut.reject(new Error(reason));
}

/** The watchdog of a stop: closes the runtime session of a turn that ignores the cancel. Never rejects. */
export async function enforceBoundedStop(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  cancel: Promise<void>,
): Promise<void> {
  const { cancelGraceMs, closeGraceMs } = engine.stopTimeouts;
  await cancel;
  if ((await waitForSettlement(resident.execution, cancelGraceMs)) || !isActive(engine, resident)) return;
  const isClosed = await closeHandle(engine, resident);
  if (await waitForSettlement(resident.execution, Math.min(AFTER_CLOSE_GRACE_MS, closeGraceMs))) return;
  await waitForSettlement(resident.eventPump, closeGraceMs);
  if (!isActive(engine, resident)) return;
  try {
    await finalizeTimedOutStop(engine, resident, isClosed);
  } catch (error) {
    void reportFailure(engine, resident.session.workspaceId, "runtime", error);
  } finally {
    releaseResident(engine, resident);
  }
}

async function finalizeTimedOutStop(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  isClosed: boolean,
): Promise<void> {
  resident.detached = true;
  withdrawPermissions(engine, resident);
  await engine.records.settled(resident.session.id);
  const { head } = await engine.records.require(resident.session.id);
  if (TERMINAL_STATES.has(head.state)) return;
  if (!isClosed) {
    await update(engine, head, { state: "failed", kind: "error", message: STOP_FAILED, code: "runtime" });
    return resident.stream.push({ kind: "finished", exitCode: 1, stopReason: "error", message: STOP_FAILED });
  }
  if (resident.userStopRequested) await markUserStopped(engine, head, resident, CANCELLED_MESSAGE);
  else await update(engine, head, { state: "cancelled", message: resident.stopNotice ?? CANCELLED_MESSAGE });
  resident.stream.push({
    kind: "finished",
    exitCode: 130,
    stopReason: "cancelled",
    message: CANCELLED_MESSAGE,
  });
}
