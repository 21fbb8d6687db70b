import { waitForSettlement } from "../../../shared/async/waitFor.ts";
import { STOPPED_FOR_GOOD, type AgentSessionHandle } from "../../agentRuntime/agentSession.ts";
import { currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { EventStream } from "../engine/eventStream.ts";
import { isActive, isBusy, type WorkbenchEngine, type WorkbenchResidentSession } from "../engine/state.ts";
import { settleOrphan } from "../records/orphans.ts";
import type { SessionRef } from "../records/sessionRecords.ts";
import { WorkbenchUserMessageEchoFilter } from "../userMessageEchoFilter.ts";
import { withdrawPermissions } from "./permissions.ts";

/** An idle resident, not yet registered. */
export function createResident(
  { id, workspaceId }: SessionRef,
  handle: AgentSessionHandle,
): WorkbenchResidentSession {
  const ruledOut = Promise.withResolvers<never>();
  ruledOut.promise.catch(() => undefined);
  return {
    session: { id, workspaceId },
    loginSessionId: currentWorkbenchAccess()?.loginSessionId,
    handle,
    permissions: new Map(),
    userMessageEchoes: new WorkbenchUserMessageEchoFilter(),
    openMessages: new Set(),
    mediaTools: new Map(),
    speechTools: new Map(),
    attachmentContextAborts: new Set(),
    progressWaiters: [],
    updatesConsumed: 0,
    stream: new EventStream(id),
    turnInProgress: false,
    turnStartedAt: 0,
    turnTargets: [],
    inboxPermissions: new Map(),
    stopRequested: false,
    userStopRequested: false,
    pauseRequested: false,
    closing: false,
    detached: false,
    released: Promise.withResolvers(),
    ruledOut,
  };
}

export function wakeProgressWaiters(resident: WorkbenchResidentSession): void {
  for (const wake of resident.progressWaiters.splice(0)) wake();
}

/** Marks the turn as being stopped and aborts what is still preparing its prompt. */
export function requestStop(resident: WorkbenchResidentSession): void {
  resident.stopRequested = true;
  for (const controller of resident.attachmentContextAborts) controller.abort();
}

/** Asks the runtime to cancel, and waits no longer than it may take to accept that. */
export async function cancelTurn(engine: WorkbenchEngine, resident: WorkbenchResidentSession): Promise<void> {
  await waitForSettlement(
    Promise.resolve().then(() =>
      resident.handle.cancel(
        resident.userStopRequested || resident.stopNotice ? STOPPED_FOR_GOOD : undefined,
      ),
    ),
    engine.stopTimeouts.cancelRequestMs,
  );
}

/** Closes the runtime session once, however many callers there are. Returns whether it closed in time. */
export async function closeHandle(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
): Promise<boolean> {
  resident.closing = true;
  resident.closeTask ??= Promise.resolve().then(() => resident.handle.close());
  let isClosed = false;
  await waitForSettlement(
    resident.closeTask.then(() => (isClosed = true)),
    engine.stopTimeouts.closeGraceMs,
  );
  return isClosed;
}

/** Cuts a resident off from its session: whatever it still produces is ignored. */
export function releaseResident(engine: WorkbenchEngine, resident: WorkbenchResidentSession): void {
  resident.closing = true;
  resident.detached = true;
  withdrawPermissions(engine, resident);
  resident.stream.close();
  wakeProgressWaiters(resident);
  if (isActive(engine, resident)) engine.active.delete(resident.session.id);
  resident.released.resolve();
}

/** Marks the resident as closing before its first wait. Never rejects. */
export async function closeResidentSession(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  drainEvents = true,
): Promise<void> {
  if (!isActive(engine, resident)) return;
  withdrawPermissions(engine, resident);
  await closeHandle(engine, resident);
  if (drainEvents) await waitForSettlement(resident.eventPump, engine.stopTimeouts.closeGraceMs);
  releaseResident(engine, resident);
  await settleOrphan(engine, resident.session.id);
}

/** Keeps one idle runtime session per owner. Never rejects. */
export async function evictIdleResidents(engine: WorkbenchEngine, keptSessionId: string): Promise<void> {
  const isEvictable = (resident: WorkbenchResidentSession) => {
    const { id } = resident.session;
    if (id === keptSessionId || isBusy(resident) || resident.closing || engine.records.isForeign(id))
      return false;
    const state = engine.records.cached(id)?.head.state;
    if (state === "waiting_input" && resident.handle.holdsPausedRuns) return false;
    // A goal that continues in the background is still running, although no turn is.
    return state !== "running";
  };
  await Promise.all(
    [...engine.active.values()].filter(isEvictable).map((resident) => closeResidentSession(engine, resident)),
  );
}
