/*
 * Turns a schedule's due time or an incoming webhook call into a run of the trigger's
 * orchestration, and keeps what came of it. The trigger service reaches this through the owner
 * object at the end: a call is first judged by the workspace's policy, then an occasion is fired,
 * while times that passed without a start are reported as missed. Runs act as the actor stored on
 * the trigger, not as whoever called. A webhook's failure is thrown back to the service; a
 * schedule's failure is written to the trigger's state and told to its owner if it is news.
 */
import { codeText, runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { missedTimesText, type MissedTimes } from "@corvane/client-sdk/schedules/missedTimes.ts";
import { parseGivenJson } from "@corvane/client-sdk/validation/values.ts";
import { actAs } from "../../../executions/queue.ts";
import { WORKSPACE_FROZEN } from "../../../governance/services.ts";
import { countAttempt } from "../../../login/limits.ts";
import { ApiError, type ControlPlane } from "../../../module.ts";
import type { Occasion, Trigger, TriggerOwner } from "../../../triggers/services.ts";
import { requireLauncher } from "../../services.ts";
import { orchestrationTable } from "../../store.ts";
import { isSourceAllowed, workspacePolicy } from "../policy.ts";
import { hasWaitingRun } from "../../runs/turnTaking.ts";
import { triggerStateTable, triggerTable, type StoredTrigger, type TriggerState } from "../store.ts";
import { deletionKey, tellOwner } from "./owners.ts";
import { keepState, obstacleOf, TRIGGER_TYPE, WEBHOOK_PATH } from "./trigger.ts";

/** What happens when a trigger's time or call has come. */

const RUN_OVERLAP = "ORCHESTRATION_RUN_OVERLAP";

/** What a graph's entry gets of the occasion. */
function payloadOf(occasion: Occasion): unknown {
  if (occasion.kind === "SCHEDULE") return { scheduledAt: occasion.dueAt };
  // Trimmed of a byte order mark, too.
  const body = occasion.body.trim();
  // The JSON text {"a":1} arrives as an object. Where parsing yields null or undefined, the
  // trimmed text itself is the payload, and a blank body becomes an empty object.
  return body === "" ? {} : (parseGivenJson(body) ?? body);
}

/**
 * A trigger bound to a snapshot keeps to that version; otherwise the launcher chooses the form for
 * an unattended start. Either way the run takes its snapshot and its default input from the same
 * form, so the two can't belong to different versions.
 */
function start(plane: ControlPlane, trigger: StoredTrigger, occasion: Occasion): string {
  const { orchestrationId, runAsActorId: actorId, workspaceId, locale, snapshotId } = trigger;
  const caller = actAs(plane, { actorId, workspaceId, locale });
  const launcher = requireLauncher(plane);
  const form = snapshotId
    ? launcher.entryForm(caller, orchestrationId, snapshotId)
    : launcher.unattendedForm(caller, orchestrationId);
  // Nobody is there to fill the form in, so its defaults are the input and what the occasion
  // brought travels apart as the payload. The source is the delivery for a call, but the trigger
  // itself for a schedule; ending waiting runs relies on that difference.
  const { runId } = launcher.start(caller, {
    orchestrationId,
    entryInput: { snapshotId: form.snapshotId, input: form.defaultInput, fields: {} },
    isUnattended: true,
    ...(occasion.kind === "SCHEDULE" && { timeZone: trigger.timezone, dueAt: occasion.dueAt }),
    fileIds: [],
    source: {
      type: "TRIGGER_DELIVERY",
      id: occasion.kind === "WEBHOOK" ? occasion.deliveryId : trigger.id,
    },
    payload: payloadOf(occasion),
    isWebhook: occasion.kind === "WEBHOOK",
    isOrder: occasion.kind === "WEBHOOK",
  });
  return runId;
}

/**
 * The time noted is that of the attempt, not the due time, and a failed start moves it as well.
 */
const remember = (
  plane: ControlPlane,
  trigger: StoredTrigger,
  outcome: Omit<TriggerState, "lastFiredAt">,
): void => keepState(plane, trigger, { lastFiredAt: new Date(plane.now()).toISOString(), ...outcome });

function fire(plane: ControlPlane, { id, ...scope }: Trigger, occasion: Occasion): void {
  // Read afresh, since the trigger may have been switched off or removed by the time the occasion
  // comes. A caller is told so with a 409, while a due time passes silently.
  const trigger = triggerTable.find(plane, scope, id);
  if (!trigger?.enabled) {
    if (occasion.kind === "WEBHOOK") throw new ApiError(409, "ORCHESTRATION_TRIGGER_DISABLED");
    return;
  }
  // Calls are not held back by a waiting run, nor are schedules that catch up; for other schedules
  // the time is dropped. This returns before the state is touched, so lastFiredAt stays as it was.
  const isCrowded =
    occasion.kind === "SCHEDULE" && trigger.misfirePolicy !== "CATCH_UP" && hasWaitingRun(plane, id);
  if (isCrowded) return skipTime(plane, trigger, occasion.dueAt);
  try {
    // Starting has a transaction of its own, so that a failed start is undone as a whole while the
    // failure itself can still be noted below.
    const { lastRunId } = plane.transaction(() => ({ lastRunId: start(plane, trigger, occasion) }));
    remember(plane, trigger, { lastRunId, lastFailureCode: null });
  } catch (failure) {
    // A refused call is kept with its delivery.
    if (occasion.kind === "WEBHOOK") throw failure;
    // An ApiError is a refusal with a code that can be shown, so only other failures are logged,
    // and those get a general code.
    if (!(failure instanceof ApiError))
      console.error(`[control-plane] The orchestration of trigger ${id} failed to start.`, failure);
    const code = failure instanceof ApiError ? failure.message : "ORCHESTRATION_START_FAILED";
    // Must be read before the state is overwritten on the next line. The owner hears of a code
    // once: a second failure in a row with the same code stops before the notice, while a
    // successful start resets the code to null and makes the next failure news again.
    const isKnown = triggerStateTable.find(plane, scope, id)?.lastFailureCode === code;
    remember(plane, trigger, { lastRunId: null, lastFailureCode: code });
    // A frozen workspace also leaves a record of the missed time, each time it happens, even when
    // the owner already knows the code.
    if (code === WORKSPACE_FROZEN) {
      const { orchestrationId, runAsActorId, locale } = trigger;
      const times = { first: occasion.dueAt, last: occasion.dueAt, count: 1 };
      const start = { ...scope, triggerId: id, orchestrationId, runAsActorId, locale };
      requireLauncher(plane).recordMissed({ ...start, times, reason: code });
    }
    if (isKnown) return;
    const deletedAt = orchestrationTable.find(plane, scope, trigger.orchestrationId)?.deletedAt;
    tellOwner(
      plane,
      trigger,
      "orchestration.runNotification.notStarted",
      (translate) => codeText(code, translate),
      // Whoever has heard of the deletion knows.
      deletedAt ? deletionKey(trigger.orchestrationId, deletedAt) : undefined,
    );
  }
}

/** One run of the schedule is at work, and another waits for its turn: more would only be later and later. */
function skipTime(plane: ControlPlane, trigger: StoredTrigger, dueAt: string): void {
  // A single time is both first and last, with a count of 1. The notice's key holds the trigger
  // and the UTC day, so the overlaps of one day share a key, while every skipped time gets its own
  // record.
  const { id: triggerId, tenantId, workspaceId, orchestrationId, runAsActorId, locale } = trigger;
  const times = { first: dueAt, last: dueAt, count: 1 };
  const start = { tenantId, workspaceId, triggerId, orchestrationId, runAsActorId, locale, times };
  requireLauncher(plane).recordMissed({ ...start, reason: RUN_OVERLAP });
  tellOwner(
    plane,
    trigger,
    "orchestration.runNotification.missed",
    (translate) => runFailureText(RUN_OVERLAP, translate),
    `overlaps:${triggerId}:${new Date(plane.now()).toISOString().slice(0, 10)}`,
  );
}

function miss(plane: ControlPlane, { id, ...scope }: Trigger, times: MissedTimes): void {
  const trigger = triggerTable.find(plane, scope, id);
  // A flow that is off would have missed nothing.
  if (!trigger?.enabled || obstacleOf(orchestrationTable.find(plane, scope, trigger.orchestrationId))) return;
  // The schedule's own time zone is used for the text, so the owner reads the missed times as they
  // were set. The key again covers one trigger and one UTC day.
  const { orchestrationId, runAsActorId, locale, timezone: timeZone } = trigger;
  requireLauncher(plane).recordMissed({
    ...scope,
    triggerId: id,
    orchestrationId,
    runAsActorId,
    locale,
    times,
  });
  tellOwner(
    plane,
    trigger,
    "orchestration.runNotification.missed",
    (translate, format) => missedTimesText(times, translate, format, timeZone),
    `missed:${id}:${new Date(plane.now()).toISOString().slice(0, 10)}`,
  );
}

/** What the workspace's policy says of a call, before anything of it is kept. */
function admit(plane: ControlPlane, trigger: Trigger, address: string): void {
  // The order matters: calls refused for disabled webhooks or for their address don't reach the
  // counter, and so don't use up the limit.
  const policy = workspacePolicy(plane, trigger);
  if (!policy.webhooksEnabled) throw new ApiError(403, "ORCHESTRATION_WEBHOOKS_DISABLED");
  if (!isSourceAllowed(policy.webhookSourceCidrs, address))
    throw new ApiError(403, "ORCHESTRATION_WEBHOOK_SOURCE_DENIED");
  const limit = {
    name: "orchestration-webhooks",
    maximum: policy.webhookRateLimitPerMinute,
    withinMs: 60_000,
    code: "ORCHESTRATION_WEBHOOK_RATE_LIMITED",
  };
  // Counted under the workspace's id, so its triggers share the limit: with a maximum of 60, two
  // triggers with 40 calls each within a minute go over it together.
  countAttempt(plane, limit, trigger.workspaceId);
}

export const orchestrationTriggerOwner = (plane: ControlPlane): TriggerOwner => ({
  type: TRIGGER_TYPE,
  webhookPath: WEBHOOK_PATH,
  admit: (trigger, address) => admit(plane, trigger, address),
  fire: (trigger, occasion) => fire(plane, trigger, occasion),
  miss: (trigger, times) => miss(plane, trigger, times),
});
