/*
 * Defines the states and events that a workflow recording sends to pages, along with the guards
 * that check them at run time. Each guard hands a table of member tests to `hasMembers`. Desktop
 * input and speech are checked in two steps: first the shared members, then those that belong to
 * the given `action` or `type`. The tables are written separately from the interfaces, so a change
 * to a shape has to be made in both.
 */
import {
  MAX_RECORDER_CHARACTER_COUNT,
  WORKFLOW_RECORDER_BUTTONS,
  WORKFLOW_RECORDER_INPUT_KINDS,
  type WorkflowRecorderAction,
  type WorkflowRecorderButton,
  type WorkflowRecorderInputKind,
  type WorkflowRecorderSemanticTarget,
} from "@corvane/client-sdk/workflowRecorder/events.ts";
import {
  absentOr,
  hasMembers,
  isBoolean,
  isCount,
  isOneOf,
  isRecord,
  isString,
  type ValueTest,
} from "@corvane/client-sdk/validation/values.ts";

/** What the host tells pages while a recording runs. */

export const WORKFLOW_RECORDER_CONTROL_PHASES = [
  "recording",
  "paused",
  "stopping",
  "completed",
  "failed",
] as const;
/**
 * Derived from the array that the guard also uses, so a new phase extends the type and the check
 * together.
 */
export type WorkflowRecorderControlPhase = (typeof WORKFLOW_RECORDER_CONTROL_PHASES)[number];

export const WORKFLOW_RECORDER_CONTROL_COMMANDS = ["pause", "resume", "stop"] as const;
export type WorkflowRecorderControlCommand = (typeof WORKFLOW_RECORDER_CONTROL_COMMANDS)[number];

/** Of the floating window that controls a recording. */
export interface WorkflowRecorderControlState {
  readonly sessionId: string;
  readonly workspaceId: string;
  readonly phase: WorkflowRecorderControlPhase;
  /** Milliseconds since the epoch, as `updatedAt`. */
  readonly startedAt: number;
  readonly elapsedMs: number;
  readonly updatedAt: number;
  /** Whether clicks and typing in other applications are noted. */
  readonly externalInputAvailable: boolean;
  readonly errorCode?: string;
}

/** Input in another application: a click unless `action` says otherwise, and never what was typed. */
export interface WorkflowRecorderDesktopClickEvent {
  readonly sessionId: string;
  /** Milliseconds since the epoch. */
  readonly timestamp: number;
  readonly processId: number;
  readonly action?: WorkflowRecorderAction;
  readonly button?: WorkflowRecorderButton;
  readonly x?: number;
  readonly y?: number;
  readonly inputKind?: WorkflowRecorderInputKind;
  readonly characterCount?: number;
  readonly semanticTarget?: WorkflowRecorderSemanticTarget & { readonly provider: "windows-uia" };
}

/**
 * `type` decides which other members exist: an error carries a code and no text, and only a result
 * may have a confidence.
 */
export type WorkflowRecorderSpeechEvent = { readonly sessionId: string } & (
  | { readonly type: "partial"; readonly text: string }
  | { readonly type: "result"; readonly text: string; readonly confidence?: number }
  | { readonly type: "error"; readonly code: string }
);

export type WorkflowRecorderSpeechAvailability =
  | { readonly available: false; readonly provider: "unavailable" }
  | { readonly available: true; readonly language: string; readonly provider: "windows-native" };

/**
 * `Number.isFinite` converts nothing, so "1" is refused, as are `NaN` and the infinities.
 */
const isFiniteNumber: ValueTest = Number.isFinite;
const isAbsent: ValueTest = (value) => value === undefined;
/**
 * The length is counted in UTF-16 units, and an empty string passes.
 */
const isShort =
  (max: number): ValueTest =>
  (value) =>
    isString(value) && value.length <= max;

export const isWorkflowRecorderControlCommand = (value: unknown): value is WorkflowRecorderControlCommand =>
  isOneOf(value, WORKFLOW_RECORDER_CONTROL_COMMANDS);

/**
 * Has to match `WorkflowRecorderControlState` by hand: a member added only to the interface would
 * be promised by the guard without being tested.
 */
const stateFields = {
  sessionId: isString,
  workspaceId: isString,
  phase: (value: unknown) => isOneOf(value, WORKFLOW_RECORDER_CONTROL_PHASES),
  startedAt: isFiniteNumber,
  elapsedMs: isFiniteNumber,
  updatedAt: isFiniteNumber,
  externalInputAvailable: isBoolean,
  errorCode: absentOr(isString),
};

export const isWorkflowRecorderControlState = (value: unknown): value is WorkflowRecorderControlState =>
  hasMembers(value, stateFields);

/**
 * These descriptions may be missing, but one that is present has to be a string of at most 500
 * units.
 */
const targetText = absentOr(isShort(500));
const targetFields = {
  // Narrower than the type that `isSemanticTarget` promises, as targets from any other provider
  // are refused.
  provider: (value: unknown) => value === "windows-uia",
  // The first half refuses just the empty string; values that aren't strings get past it and fail
  // in `isShort`.
  role: (value: unknown) => value !== "" && isShort(100)(value),
  name: targetText,
  automationId: targetText,
  className: targetText,
  application: targetText,
  windowTitle: targetText,
  sensitive: absentOr(isBoolean),
  confidence: absentOr((value) => typeof value === "number" && value >= 0 && value <= 1),
  capabilities: absentOr((value) => Array.isArray(value) && value.length <= 16 && value.every(isShort(100))),
  bounds: absentOr((value) =>
    hasMembers(value, {
      x: isFiniteNumber,
      y: isFiniteNumber,
      width: isFiniteNumber,
      height: isFiniteNumber,
    }),
  ),
};

/** An element of another application, as UI Automation describes it. */
export const isSemanticTarget = (value: unknown): value is WorkflowRecorderSemanticTarget =>
  hasMembers(value, targetFields);

/**
 * Members common to all desktop inputs. `action`, the button and the rest aren't tested here, so
 * passing this table alone doesn't make an event valid.
 */
const inputFields = {
  sessionId: isString,
  timestamp: isFiniteNumber,
  processId: Number.isSafeInteger,
  semanticTarget: absentOr(isSemanticTarget),
};
/**
 * `hasMembers` lets members that a table doesn't list go by, so those of other actions must be
 * listed as absent. Without this, a focus event with coordinates would pass.
 */
const noClick = { button: isAbsent, x: isAbsent, y: isAbsent };
const noTyping = { inputKind: isAbsent, characterCount: isAbsent };
export const typingFields = {
  inputKind: (value: unknown) => isOneOf(value, WORKFLOW_RECORDER_INPUT_KINDS),
  // Bounds the reported number of characters; the text itself has no member in the event.
  characterCount: (value: unknown) => isCount(value) && value <= MAX_RECORDER_CHARACTER_COUNT,
};
const typing = { ...noClick, ...typingFields };
/**
 * One table for each action that the guard below accepts. A click needs a button and both
 * coordinates and may carry no typing members; "type" and "key" share the reverse rule. A new
 * action needs an entry here and in the guard's list.
 */
const actionFields = {
  click: {
    button: (value: unknown) => isOneOf(value, WORKFLOW_RECORDER_BUTTONS),
    x: isFiniteNumber,
    y: isFiniteNumber,
    ...noTyping,
  },
  focus: { ...noClick, ...noTyping },
  type: typing,
  key: typing,
};

export function isWorkflowRecorderDesktopClickEvent(
  value: unknown,
): value is WorkflowRecorderDesktopClickEvent {
  if (!hasMembers(value, inputFields)) return false;
  // The default stands in for a missing or `undefined` action only. So { button: "left", x: 1, y:
  // 2 } with the shared members is checked as a click, while an action of `null` is refused by the
  // next line.
  const { action = "click" } = value;
  // The list check must come first: it ensures that the lookup finds one of the table's own
  // entries and not an inherited name such as "toString".
  return isOneOf(action, ["click", "focus", "type", "key"]) && hasMembers(value, actionFields[action]);
}

const speechFields = {
  partial: { text: isString },
  result: { text: isString, confidence: absentOr((value) => typeof value === "number") },
  error: { code: isString },
};

/**
 * The order matters: the value must be a record before its members are read, and `type` must be a
 * known one before it selects a table. A "result" thus needs its text, while an "error" without a
 * code is refused.
 */
export const isWorkflowRecorderSpeechEvent = (value: unknown): value is WorkflowRecorderSpeechEvent =>
  isRecord(value) &&
  isString(value.sessionId) &&
  isOneOf(value.type, ["partial", "result", "error"]) &&
  hasMembers(value, speechFields[value.type]);
