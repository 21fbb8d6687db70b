import { waitForSettlement } from "../../../shared/async/waitFor.ts";
import type { WorkbenchEngine, WorkbenchResidentSession } from "../engine/state.ts";
import { cancelTurn, closeHandle, releaseResident, requestStop } from "./residents.ts";
import { abortFollowups } from "./stop.ts";

/** Refuses new work, ends every runtime session and saves. Repeated calls share one drain. */
export function prepareForQuit(engine: WorkbenchEngine): Promise<void> {
  if (engine.quitTask) return engine.quitTask;
  engine.quitting = true;
  for (const sessionId of engine.followupAborts.keys()) abortFollowups(engine, sessionId);
  engine.quitTask = shutdownResidents(engine)
    .finally(() => engine.records.flushAll())
    .catch((error: unknown) => {
      // The user can go on working and quit again later.
      resumeAfterAbortedQuit(engine);
      throw error;
    });
  return engine.quitTask;
}

export function resumeAfterAbortedQuit(engine: WorkbenchEngine): void {
  engine.quitting = false;
  engine.quitTask = undefined;
}

async function shutdownResidents(engine: WorkbenchEngine): Promise<void> {
  const { closeGraceMs, cancelGraceMs } = engine.stopTimeouts;
  const openings = [...engine.opening.values()];
  for (const opening of openings) opening.abort();
  await waitForSettlement(Promise.all(openings.map(({ done }) => done)), closeGraceMs + cancelGraceMs);
  await Promise.all([...engine.active.values()].map((resident) => shutdownResident(engine, resident)));
}

/** A turn that does not end in time leaves its state transient, and the next read cancels it. */
async function shutdownResident(engine: WorkbenchEngine, resident: WorkbenchResidentSession): Promise<void> {
  const { closeGraceMs, cancelGraceMs } = engine.stopTimeouts;
  resident.closing = true;
  if (resident.turnInProgress) {
    requestStop(resident);
    await cancelTurn(engine, resident);
  }
  await closeHandle(engine, resident);
  await waitForSettlement(resident.execution, cancelGraceMs);
  await waitForSettlement(resident.eventPump, closeGraceMs);
  releaseResident(engine, resident);
}

/** Another client took the session over: nothing more is written for it here. */
export async function detachCloudSession(engine: WorkbenchEngine, sessionId: string): Promise<void> {
  const resident = engine.active.get(sessionId);
  engine.records.cloudOwnershipLost.add(sessionId);
  const opening = engine.opening.get(sessionId);
  if (opening) opening.isTakenOver = true;
  opening?.abort();
  engine.queuedSubmissions.delete(sessionId);
  // Not awaited: the store may be calling from inside that very save.
  void engine.records.writes.discard(sessionId);
  if (resident) {
    requestStop(resident);
    releaseResident(engine, resident);
  }
  const head = engine.records.cached(sessionId)?.head;
  engine.records.forget(sessionId);
  if (head) engine.changes.publishChange(head, ["session", "permissions"]);
  if (!resident) return;
  await cancelTurn(engine, resident);
  await closeHandle(engine, resident);
}
