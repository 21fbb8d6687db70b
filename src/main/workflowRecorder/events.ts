/*
 * Prepares recorder events for storage and checks them again when they are read back. On the way
 * in, unusable evidence of an action is dropped first, then the event is tested against a table of
 * rules for its kind and action, and its text is redacted. On the way out the same table applies,
 * but nothing is repaired: one bad finished line fails the whole text. The rules are small value
 * tests, combined into records with one test for each member.
 */
import {
  MAX_RECORDER_CHARACTER_COUNT,
  MAX_RECORDER_COORDINATE,
  MAX_RECORDER_EVENT_TEXT,
  MAX_RECORDER_FRAME_COUNT,
  WORKFLOW_RECORDER_BUTTONS,
  WORKFLOW_RECORDER_EVENT_KINDS,
  WORKFLOW_RECORDER_INPUT_KINDS,
  WORKFLOW_RECORDER_SOURCES,
  WORKFLOW_RECORDER_TARGET_PROVIDERS,
  type WorkflowRecorderEvent,
  type WorkflowRecorderSemanticTarget,
  type WorkflowRecorderStoredEvent,
} from "@corvane/client-sdk/workflowRecorder/events.ts";
import { redactSensitiveText } from "@corvane/client-sdk/workflowRecorder/redaction.ts";
import {
  absentOr,
  hasMembers,
  isBoolean,
  isOneOf,
  isRecord,
  isString,
  present,
  type ValueTest,
} from "@corvane/client-sdk/validation/values.ts";
import { requiredText } from "./texts.ts";

/**
 * What accompanies an action only supports it: a bad coordinate or element is dropped, and the action kept.
 * What the action itself consists of must be right.
 */

export const EVENT_INVALID = "WORKFLOW_RECORDER_EVENT_INVALID";

/**
 * Both ends are included. NaN fails both comparisons and is refused; a number written as a string
 * is refused too.
 */
const within =
  (min: number, max: number): ValueTest =>
  (value) =>
    typeof value === "number" && value >= min && value <= max;
/**
 * 1.5 is refused, and so is any number too large to be held exactly.
 */
const wholeWithin =
  (min: number, max: number): ValueTest =>
  (value) =>
    Number.isSafeInteger(value) && within(min, max)(value);
const shorterThan =
  (max: number): ValueTest =>
  (value) =>
    isString(value) && value.length <= max;
const choice =
  (allowed: readonly string[]): ValueTest =>
  (value) =>
    isOneOf(value, allowed);
/**
 * For members that belong to another kind of event: their presence makes the event invalid.
 */
const isAbsent: ValueTest = (value) => value === undefined;
const isCoordinate = within(-MAX_RECORDER_COORDINATE, MAX_RECORDER_COORDINATE);
/**
 * Whole numbers from 1 up; isStoredEvent applies the same test to an event's sequence.
 */
const isProcessId = wholeWithin(1, Number.MAX_SAFE_INTEGER);
const isConfidence = within(0, 1);

/**
 * Limits the role and also each single capability.
 */
const MAX_TARGET_ROLE = 100;
const MAX_TARGET_TEXT = 500;
const MAX_CAPABILITIES = 16;

const targetText = absentOr(shorterThan(MAX_TARGET_TEXT));
const targetFields = {
  provider: choice(WORKFLOW_RECORDER_TARGET_PROVIDERS),
  // The length test comes first, so only strings reach the trim. A role of blanks is refused.
  role: (value: unknown) => shorterThan(MAX_TARGET_ROLE)(value) && String(value).trim() !== "",
  name: targetText,
  automationId: targetText,
  className: targetText,
  application: targetText,
  windowTitle: targetText,
  sensitive: absentOr(isBoolean),
  confidence: absentOr(isConfidence),
  capabilities: absentOr(
    (value) =>
      Array.isArray(value) && value.length <= MAX_CAPABILITIES && value.every(shorterThan(MAX_TARGET_ROLE)),
  ),
  bounds: absentOr((value) =>
    hasMembers(value, { x: isCoordinate, y: isCoordinate, width: isCoordinate, height: isCoordinate }),
  ),
};

/**
 * One failing member makes the whole element invalid: a name of 501 characters is enough for
 * normalizeActionEvidence to drop all of it.
 */
export const validSemanticTarget = (value: unknown): value is WorkflowRecorderSemanticTarget =>
  hasMembers(value, targetFields);

/**
 * Redaction comes before the cut, because a credential cut in half might no longer be recognised.
 * Cutting last also keeps the result within the limit, whatever was put in.
 */
const cleanText = (text: string | undefined) =>
  text === undefined ? undefined : redactSensitiveText(text).slice(0, MAX_TARGET_TEXT);

/**
 * Expects an element that passed validSemanticTarget, since it trims the role and rounds the
 * bounds without looking at their types.
 */
export function sanitizeSemanticTarget(
  target: WorkflowRecorderSemanticTarget,
): WorkflowRecorderSemanticTarget {
  const { bounds, capabilities } = target;
  // The bounds test lets a negative size through, and here it becomes 0: x 10.4 and width -1 turn
  // into 10 and 0. Capabilities are trimmed before the empty ones are removed, as a blank one
  // passes validation.
  return present({
    provider: target.provider,
    role: target.role.trim().slice(0, MAX_TARGET_ROLE),
    name: cleanText(target.name),
    automationId: cleanText(target.automationId),
    className: cleanText(target.className),
    application: cleanText(target.application),
    windowTitle: cleanText(target.windowTitle),
    bounds: bounds && {
      x: Math.round(bounds.x),
      y: Math.round(bounds.y),
      width: Math.max(Math.round(bounds.width), 0),
      height: Math.max(Math.round(bounds.height), 0),
    },
    capabilities: capabilities
      ?.map((each) => each.trim().slice(0, MAX_TARGET_ROLE))
      .filter((each) => each !== "")
      .slice(0, MAX_CAPABILITIES),
    sensitive: target.sensitive,
    confidence: target.confidence,
  }) as WorkflowRecorderSemanticTarget;
}

/** The members in the order in which they are stored. */
const inOrder = (event: WorkflowRecorderEvent): WorkflowRecorderEvent =>
  present({
    timestampMs: event.timestampMs,
    kind: event.kind,
    text: event.text,
    confidence: event.confidence,
    action: event.action,
    source: event.source,
    button: event.button,
    inputKind: event.inputKind,
    characterCount: event.characterCount,
    frameSequence: event.frameSequence,
    x: event.x,
    y: event.y,
    processId: event.processId,
    deduplicated: event.deduplicated,
    semanticTarget: event.semanticTarget,
  }) as WorkflowRecorderEvent;

/**
 * Only actions are repaired. An element or coordinate on any other kind is left in place, so that
 * validActionEvidence refuses the event instead of losing the member unnoticed.
 */
export function normalizeActionEvidence(event: WorkflowRecorderEvent): WorkflowRecorderEvent {
  if (event.kind !== "action") return event;
  // The button, input kind, source and frame number are not repaired; a wrong one makes the event
  // invalid.
  const { characterCount, x, y, processId, deduplicated, semanticTarget } = event;
  const keep = <Value>(value: Value, test: ValueTest) => (test(value) ? value : undefined);
  // With a limit of 10,000 a count of 20,000 becomes 10,000 and -3 becomes 0, while 2.5 becomes
  // undefined. Typing needs a count, so that last event is refused later.
  const evidence = {
    characterCount: Number.isSafeInteger(characterCount)
      ? Math.min(Math.max(characterCount ?? 0, 0), MAX_RECORDER_CHARACTER_COUNT)
      : undefined,
    x: keep(x, isCoordinate),
    y: keep(y, isCoordinate),
    processId: keep(processId, isProcessId),
    deduplicated: keep(deduplicated, isBoolean),
    semanticTarget: validSemanticTarget(semanticTarget) ? sanitizeSemanticTarget(semanticTarget) : undefined,
  };
  // The evidence is spread last, so that its undefined members override the bad originals.
  return inOrder({ ...event, ...evidence } as WorkflowRecorderEvent);
}

/**
 * Frames count from 1, so 0 is never a reference to one.
 */
const isFrameSequence = wholeWithin(1, MAX_RECORDER_FRAME_COUNT);
const noClick = { button: isAbsent, x: isAbsent, y: isAbsent };
const noTyping = { inputKind: isAbsent, characterCount: isAbsent };
const noEvidence = {
  ...noClick,
  ...noTyping,
  action: isAbsent,
  source: isAbsent,
  processId: isAbsent,
  deduplicated: isAbsent,
  semanticTarget: isAbsent,
};
/**
 * Spoken, marked and system events may not even point to a frame; a capture must.
 */
const note = { ...noEvidence, frameSequence: isAbsent };
/**
 * After normalizeActionEvidence the optional evidence is valid or absent. Stored events are not
 * normalized, and for them these tests decide.
 */
const anyAction = {
  source: choice(WORKFLOW_RECORDER_SOURCES),
  frameSequence: absentOr(isFrameSequence),
  processId: absentOr(isProcessId),
  deduplicated: absentOr(isBoolean),
  semanticTarget: absentOr(validSemanticTarget),
};
/**
 * The count is required but may be 0. A position is not allowed here, only with a click.
 */
const typing = {
  ...anyAction,
  ...noClick,
  inputKind: choice(WORKFLOW_RECORDER_INPUT_KINDS),
  characterCount: wholeWithin(0, MAX_RECORDER_CHARACTER_COUNT),
};
/**
 * Looked up by kind, or for actions by "action" and the action's name. In the capture entry the
 * frame test follows the spread so that it is not overridden.
 */
const evidenceOf: Readonly<Record<string, Readonly<Record<string, ValueTest>>>> = {
  speech: note,
  marker: note,
  system: note,
  capture: { ...noEvidence, frameSequence: isFrameSequence },
  "action click": {
    ...anyAction,
    ...noTyping,
    button: choice(WORKFLOW_RECORDER_BUTTONS),
    x: absentOr(isCoordinate),
    y: absentOr(isCoordinate),
  },
  "action focus": { ...anyAction, ...noClick, ...noTyping },
  "action type": typing,
  "action key": typing,
};

/** Whether the event has what its kind needs, and nothing of another kind. */
export function validActionEvidence(event: WorkflowRecorderEvent): boolean {
  // An action without a name, or with an unknown one, finds no entry and is invalid.
  const fields = evidenceOf[event.kind === "action" ? `action ${event.action}` : event.kind];
  return fields !== undefined && hasMembers(event, fields);
}

/** The event as it is stored, without its number. */
export function checkedEvent(input: WorkflowRecorderEvent): WorkflowRecorderEvent {
  // This has to come first, or a coordinate off the screen would cost the whole action.
  const event = normalizeActionEvidence(input);
  const { timestampMs, kind, confidence } = event;
  // requiredText gets the error code to refuse with. Its limit applies to the text as it came in,
  // before redaction can change its length.
  const text = redactSensitiveText(requiredText(event.text, MAX_RECORDER_EVENT_TEXT, EVENT_INVALID));
  // The confidence of the event itself is not repaired: 1.2 refuses the event, even an action.
  const isValid =
    Number.isFinite(timestampMs) &&
    timestampMs >= 0 &&
    isOneOf(kind, WORKFLOW_RECORDER_EVENT_KINDS) &&
    absentOr(isConfidence)(confidence) &&
    validActionEvidence(event);
  if (!isValid) throw new Error(EVENT_INVALID);
  // The time is rounded only after the checks, so -0.4 is refused and does not become 0.
  return inOrder({ ...event, timestampMs: Math.round(timestampMs), text });
}

/**
 * Tests the value and changes nothing, so a coordinate that checkedEvent would drop makes a stored
 * event invalid.
 */
export const isStoredEvent = (value: unknown): value is WorkflowRecorderStoredEvent =>
  isRecord(value) &&
  isProcessId(value.sequence) &&
  within(0, Infinity)(value.timestampMs) &&
  isOneOf(value.kind, WORKFLOW_RECORDER_EVENT_KINDS) &&
  isString(value.text) &&
  validActionEvidence(value as unknown as WorkflowRecorderEvent);

/** What a file of events holds. The host may have died while it wrote the last line. */
export function parseStoredEvents(text: string): WorkflowRecorderStoredEvent[] {
  // The piece after the last line break is cut off. In a complete file it is empty; otherwise it
  // is the unfinished line. An empty text gives no events.
  const lines = text.split(/\r?\n/).slice(0, -1);
  return lines.filter(Boolean).map((line) => {
    // Broken JSON in a finished line throws a SyntaxError, which is passed on to the caller.
    const event: unknown = JSON.parse(line);
    if (!isStoredEvent(event)) throw new Error(EVENT_INVALID);
    return event;
  });
}
