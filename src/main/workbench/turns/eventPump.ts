import { setImmediate as yieldToEventLoop } from "node:timers/promises";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { reportExecutionFailure } from "../engine/failures.ts";
import {
  isActive,
  update,
  type EventOutcome,
  type WorkbenchEngine,
  type WorkbenchResidentSession,
} from "../engine/state.ts";
import { consumeUpdate } from "./consumeUpdate.ts";
import { closeResidentSession, wakeProgressWaiters } from "./residents.ts";

/** A backlog of events is all microtasks, and would keep the event loop to itself. */
const TIME_SLICE_MS = 2;

/** Drains a runtime session's events into the history, one at a time, for as long as it lives. Never rejects. */
export async function pumpEvents(engine: WorkbenchEngine, resident: WorkbenchResidentSession): Promise<void> {
  let outcome: EventOutcome = { ok: true };
  let busyMs = 0;
  try {
    for await (const event of resident.handle.events) {
      if (resident.detached) break;
      const start = performance.now();
      await consumeUpdate(engine, resident, event);
      resident.updatesConsumed += 1;
      wakeProgressWaiters(resident);
      busyMs += performance.now() - start;
      if (busyMs < TIME_SLICE_MS) continue;
      busyMs = 0;
      await yieldToEventLoop();
    }
  } catch (cause) {
    outcome = { ok: false, cause };
  }
  resident.eventOutcome = outcome;
  wakeProgressWaiters(resident);
  if (!resident.closing && !resident.turnInProgress)
    await handleIdleEventTermination(engine, resident, outcome);
}

async function handleIdleEventTermination(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  outcome: EventOutcome,
): Promise<void> {
  if (!outcome.ok) {
    const failed = await reportExecutionFailure(engine, resident.session.workspaceId, outcome.cause);
    // A new message may have replaced the resident meanwhile. A failed save stays pending for the next flush.
    if (isActive(engine, resident)) await update(engine, resident.session, failed).catch(() => undefined);
  }
  await closeResidentSession(engine, resident, false);
}

/** Waits until every event that the runtime sent before it responded to a prompt is in the history. */
export async function waitForPromptUpdates(
  resident: WorkbenchResidentSession,
  watermark: number,
): Promise<void> {
  if (!isCount(watermark)) throw new Error("WORKBENCH_ACP_UPDATE_WATERMARK_INVALID");
  while (resident.updatesConsumed < watermark) {
    const outcome = resident.eventOutcome;
    if (outcome?.ok === false) throw outcome.cause;
    if (outcome || resident.detached) throw new Error("WORKBENCH_ACP_UPDATE_STREAM_TRUNCATED");
    await new Promise<void>((resolve) => resident.progressWaiters.push(resolve));
  }
}

/** Rejects when the pump fails, and otherwise never settles. */
export async function eventFailure(resident: WorkbenchResidentSession): Promise<never> {
  await resident.eventPump;
  if (resident.eventOutcome?.ok === false) throw resident.eventOutcome.cause;
  return new Promise(() => undefined);
}
