/*
 * Checks automation definitions, which arrive as unknown values, and turns typed ones into the
 * objects for the control plane. validateDefinition goes through the fields and leaves triggers,
 * location and reliability to their own checks; the first broken rule throws an Error whose
 * message is a code. The materialize functions copy named fields and repeat almost none of these
 * checks, so they rely on input that was checked before.
 */
import {
  AUTOMATION_EXECUTOR_KINDS,
  AUTOMATION_LIMITS as LIMITS,
  AUTOMATION_MODES,
  AUTOMATION_TRIGGER_KINDS,
  CONCURRENCY_POLICIES,
  RELIABILITY_RANGES,
  type AutomationDefinition,
  type AutomationDefinitionPatch,
  type AutomationTrigger,
} from "@corvane/client-sdk/automations/definition.ts";
import { nextScheduledTimes } from "@corvane/client-sdk/automations/schedule.ts";
import type {
  AutomationChange,
  NewAutomation,
} from "@corvane/client-sdk/controlPlane/operations/automations.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import {
  isBoolean,
  isDateString,
  isOneOf,
  isRecord,
  isString,
  isUuid,
  present,
} from "@corvane/client-sdk/validation/values.ts";

/** What the host accepts of a definition before it reaches the control plane. */

const ID_INVALID = "DESKTOP_AUTOPILOT_ID_INVALID";
const TEXT_INVALID = "DESKTOP_AUTOPILOT_TEXT_INVALID";
const EXECUTOR_INVALID = "DESKTOP_AUTOPILOT_EXECUTOR_INVALID";
export const TRIGGER_INVALID = "DESKTOP_AUTOPILOT_TRIGGER_INVALID";
/**
 * An expiry has to lie more than five minutes ahead at the moment of the check.
 */
const MIN_VALIDITY_MS = 5 * 60_000;

/**
 * The written-out type is needed: TypeScript accepts a call as an assertion only if the called
 * name has an explicit annotation, and the code after each call relies on the narrowing.
 */
const refuseUnless: (holds: boolean, code: string) => asserts holds = (holds, code) => {
  if (!holds) throw new Error(code);
};

/** Trimmed; measured before that. */
export function bounded(value: unknown, maximum: number): string {
  // Surrounding blanks count towards the limit: with a maximum of 5, four letters after two blanks
  // are refused, although the trimmed text would fit.
  refuseUnless(isString(value) && value.length <= maximum, TEXT_INVALID);
  return trimText(value);
}

export function boundedRequired(value: unknown, maximum: number): string {
  const text = bounded(value, maximum);
  // Tested after trimming, so text made of blanks alone is refused too.
  refuseUnless(text !== "", TEXT_INVALID);
  return text;
}

export function requireUuid(value: unknown): string {
  refuseUnless(isUuid(value), ID_INVALID);
  return value;
}

/**
 * Only checks: the trimmed texts are dropped, and the caller's trigger keeps its values as they
 * were given.
 */
export function validateTrigger(trigger: unknown): void {
  refuseUnless(isRecord(trigger), TRIGGER_INVALID);
  const { kind, enabled, schedule, timezone, eventFilters } = trigger;
  refuseUnless(isOneOf(kind, AUTOMATION_TRIGGER_KINDS) && isBoolean(enabled), TRIGGER_INVALID);
  if (kind === "SCHEDULE") {
    const expression = boundedRequired(schedule, LIMITS.schedule);
    const zone = boundedRequired(timezone, LIMITS.schedule);
    // A schedule without any upcoming time is refused, as it would have nothing to fire on.
    refuseUnless(nextScheduledTimes(expression, zone).length > 0, TRIGGER_INVALID);
  }
  // Kinds other than SCHEDULE may leave these out, but whatever they do send has to be text within
  // the limit.
  for (const text of [schedule, timezone]) if (text !== undefined) bounded(text, LIMITS.schedule);
  if (eventFilters === undefined) return;
  refuseUnless(Array.isArray(eventFilters) && eventFilters.length <= LIMITS.eventFilters, TRIGGER_INVALID);
  for (const filter of eventFilters) boundedRequired(filter, LIMITS.eventFilter);
}

/**
 * Location and runtime id have to fit each other: LOGICAL_RUNTIME needs a UUID, while SERVER and
 * PRINCIPAL_DEFAULT refuse any id.
 */
function validateLocation(location: unknown, runtimeId: unknown): void {
  if (location === "LOGICAL_RUNTIME") requireUuid(runtimeId);
  else if (location === "SERVER" || location === "PRINCIPAL_DEFAULT")
    refuseUnless(runtimeId === undefined, "DESKTOP_AUTOPILOT_RUNTIME_INVALID");
}

function validateReliability(policy: unknown): void {
  if (policy === undefined) return;
  // Goes through the known ranges, not through the policy, so a field that is missing fails as
  // undefined. Both bounds are inclusive and fractions are refused.
  const isValid =
    isRecord(policy) &&
    Object.entries(RELIABILITY_RANGES).every(([name, [least, greatest]]) => {
      const value = policy[name];
      return Number.isInteger(value) && Number(value) >= least && Number(value) <= greatest;
    });
  refuseUnless(isValid, "DESKTOP_AUTOPILOT_RELIABILITY_INVALID");
}

/** Without `requireExecutor` an absent one passes: a patch keeps it, and a quick create gets one later. */
export function validateDefinition(definition: unknown, requireExecutor = true): void {
  refuseUnless(isRecord(definition), "DESKTOP_AUTOPILOT_DEFINITION_INVALID");
  const { mode, concurrencyPolicy, executorKind, executorId, idempotencyKey, triggers } = definition;
  const { projectId, subscriberIds, validFrom, expiresAt } = definition;
  boundedRequired(definition["title"], LIMITS.title);
  bounded(definition["description"], LIMITS.description);
  if (idempotencyKey !== undefined) boundedRequired(idempotencyKey, LIMITS.idempotencyKey);
  refuseUnless(
    isOneOf(mode, AUTOMATION_MODES) && isOneOf(concurrencyPolicy, CONCURRENCY_POLICIES),
    "DESKTOP_AUTOPILOT_DEFINITION_INVALID",
  );
  // An executor id in a patch brings the full check with it, so it can't arrive without a valid
  // kind.
  if (requireExecutor || executorId !== undefined) {
    requireUuid(executorId);
    refuseUnless(isOneOf(executorKind, AUTOMATION_EXECUTOR_KINDS), EXECUTOR_INVALID);
  }
  // Applies even where the check above was skipped, so a kind sent without an id is still held
  // against the mode.
  refuseUnless(executorKind !== "ORCHESTRATION" || mode === "CREATE_WORK_ITEM", EXECUTOR_INVALID);
  if (projectId !== undefined && projectId !== "") requireUuid(projectId);
  if (subscriberIds !== undefined) {
    refuseUnless(Array.isArray(subscriberIds), ID_INVALID);
    for (const id of subscriberIds) requireUuid(id);
  }
  validateLocation(definition["executionLocation"], definition["executionLogicalRuntimeId"]);
  // Both ends are optional. The comparison is strict and uses this computer's clock: at 12:00:00
  // an expiry of 12:05:00 is refused, and one of 12:05:01 passes.
  refuseUnless(
    (validFrom === undefined || isDateString(validFrom)) &&
      (expiresAt === undefined ||
        (isDateString(expiresAt) && Date.parse(expiresAt) > Date.now() + MIN_VALIDITY_MS)),
    "DESKTOP_AUTOPILOT_VALIDITY_INVALID",
  );
  validateReliability(definition["reliabilityPolicy"]);
  refuseUnless(
    Array.isArray(triggers) && triggers.length >= 1 && triggers.length <= LIMITS.triggers,
    "DESKTOP_AUTOPILOT_TRIGGERS_INVALID",
  );
  // Comes after the check of the list's length, so an overlong list is refused without looking at
  // its triggers.
  for (const trigger of triggers) validateTrigger(trigger);
}

/** Copies only what the control plane knows; absent fields stay away. */
export const materializeTriggers = (triggers: readonly AutomationTrigger[]) =>
  triggers.map(({ kind, schedule, timezone, eventFilters, enabled }) =>
    present({ kind, schedule, timezone, eventFilters: eventFilters && [...eventFilters], enabled }),
  );

/**
 * The fields that creating and patching pass on alike; one added here reaches both. Absent ones
 * are still keys with undefined at this point, until the caller's present call.
 */
const sharedFields = (definition: AutomationDefinitionPatch) => {
  const { reliabilityPolicy, validFrom, expiresAt, executionLocation, executionLogicalRuntimeId } =
    definition;
  const { connectorUse } = definition;
  return {
    reliabilityPolicy,
    validFrom,
    expiresAt,
    executionLocation,
    executionLogicalRuntimeId,
    connectorUse,
  };
};

/**
 * Here the executor is mandatory. A definition that was validated with requireExecutor off must
 * have been given one by now, or this throws.
 */
export function materializeDefinition(definition: AutomationDefinition): NewAutomation {
  const { title, description, mode, concurrencyPolicy, executorKind, executorId } = definition;
  refuseUnless(executorKind !== undefined && executorId !== undefined, EXECUTOR_INVALID);
  return present({
    title,
    description,
    mode,
    concurrencyPolicy,
    executorKind,
    executorId,
    projectId: definition.projectId,
    subscriberIds: [...definition.subscriberIds],
    ...sharedFields(definition),
    idempotencyKey: definition.idempotencyKey,
    triggers: materializeTriggers(definition.triggers),
  }) as NewAutomation;
}

/**
 * An idempotency key isn't carried over to a change. The triggers go along as a complete list,
 * while absent subscribers stay absent and don't turn into an empty list.
 */
export function materializePatch(patch: AutomationDefinitionPatch): AutomationChange {
  const { title, description, mode, concurrencyPolicy, executorKind, executorId, projectId } = patch;
  return present({
    title,
    description,
    mode,
    concurrencyPolicy,
    executorKind,
    executorId,
    projectId,
    subscriberIds: patch.subscriberIds && [...patch.subscriberIds],
    ...sharedFields(patch),
    triggers: materializeTriggers(patch.triggers),
  }) as AutomationChange;
}
