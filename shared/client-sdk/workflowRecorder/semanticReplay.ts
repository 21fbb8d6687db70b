/*
 * Builds a step-by-step proposal from recorded events alone.
 * `buildWorkflowRecorderSemanticReplayFallback` picks the user's actions and hands each one, with
 * those after it, to `replayStep`, since whether a step asks for input depends on what came next.
 * The step gets its wording from the event's text or its key, and a line of evidence from
 * `evidenceOf`. The start of that line is also the mark by which `isWorkflowRecorderReplay`
 * recognises such a proposal later.
 */
import { createTranslator, defaultLocale, type Locale, type Translate } from "@corvane/localization";
import { inWrittenOrder } from "@corvane/localization/writtenOrder.ts";
import type { WorkflowRecorderAnalysis, WorkflowRecorderAnalysisStep } from "./analysis.ts";
import { MAX_RECORDER_ANALYSIS_STEPS } from "./analysis.ts";
import {
  WORKFLOW_RECORDER_WINDOW_TITLE,
  type WorkflowRecorderSemanticTarget,
  type WorkflowRecorderStoredEvent,
} from "./events.ts";
import type { WorkflowRecorderSession } from "./recording.ts";

/**
 * Written by `evidenceOf` and looked for by `isWorkflowRecorderReplay`: after a change here,
 * proposals built before it no longer count as replays.
 */
const EVIDENCE = "本地语义事件 event-";

/**
 * A cut can split a surrogate pair; `toWellFormed` then puts U+FFFD in place of the half that is
 * left, and the length stays within the limit.
 */
const cut = (text: string, length: number) => text.slice(0, length).toWellFormed();

/** The name that an element has on the screen stays a name: in quotation marks that it can't close. */
const quote = (name: string) =>
  `“${inWrittenOrder(name)
    .replaceAll(/[“”"\s]+/g, " ")
    .trim()}”`;

function evidenceOf({
  sequence,
  action,
  inputKind,
  characterCount,
  semanticTarget,
}: WorkflowRecorderStoredEvent) {
  // The order here is the order in the text. Event 7, a key of kind "enter" without a target,
  // gives "本地语义事件 event-7；动作=key；输入类别=enter".
  const parts = {
    动作: action ?? "unknown",
    输入类别: inputKind,
    字符数: characterCount,
    来源: semanticTarget?.provider,
    应用: semanticTarget?.application,
    窗口: semanticTarget?.windowTitle,
    角色: semanticTarget?.role,
    名称: semanticTarget?.name,
  };
  const present = Object.entries(parts).filter(([, value]) => value !== undefined);
  return [`${EVIDENCE}${sequence}`, ...present.map(([name, value]) => `${name}=${value}`)].join("；");
}

const labelOf = ({ name, automationId, role }: WorkflowRecorderSemanticTarget) =>
  quote(name ?? automationId ?? role);

/**
 * With the application "设置" and an element named "保存", this gives “设置”中的“保存”. `isSameTarget`
 * compares these texts, so the wording also decides which targets count as one.
 */
function targetText({ semanticTarget: target }: WorkflowRecorderStoredEvent): string {
  if (!target) return "录制时的输入位置";
  return target.application ? `${quote(target.application)}中的${labelOf(target)}` : labelOf(target);
}

function keyInstruction(event: WorkflowRecorderStoredEvent): string {
  const focus = `先观察并聚焦${targetText(event)}`;
  if (event.inputKind === "enter") return `${focus}，然后按 Enter。`;
  // Any kind but "enter" and "navigation" ends up as a shortcut. The sentence names no key, and so
  // refers to the context of the recording.
  const keys = event.inputKind === "navigation" ? "导航键" : "快捷键";
  return `${focus}，再按录制上下文复刻一次${keys}操作；不得因界面不确定向用户提问。`;
}

/** Windows calls a page that is only read a document, too. */
const isTextField = ({ capabilities, role }: WorkflowRecorderSemanticTarget) =>
  capabilities?.includes("type") === true && role !== "Document";

const isSameTarget = (one: WorkflowRecorderStoredEvent, other: WorkflowRecorderStoredEvent) =>
  targetText(one) === targetText(other) &&
  one.semanticTarget?.automationId === other.semanticTarget?.automationId;

/**
 * Whether something was filled in here that isn't recorded. Not every system notes that somebody types: there, a
 * click into a text field is all that tells.
 */
function isFilledIn(event: WorkflowRecorderStoredEvent, later: readonly WorkflowRecorderStoredEvent[]) {
  if (event.action === "type") return true;
  if (event.action !== "click" || !event.semanticTarget || !isTextField(event.semanticTarget)) return false;
  // Only the next typing or click counts; keys in between are passed over. If typing follows, that
  // event asks, and if the same target is clicked again, the later click decides, so one field
  // isn't asked for twice. A click into a text field with neither after it counts as filled in.
  const next = later.find(({ action }) => action === "type" || action === "click");
  return next === undefined || (next.action === "click" && !isSameTarget(event, next));
}

function replayStep(
  event: WorkflowRecorderStoredEvent,
  later: readonly WorkflowRecorderStoredEvent[],
  t: Translate,
): WorkflowRecorderAnalysisStep {
  const { action, text, semanticTarget: target } = event;
  const isSecret = target?.sensitive === true;
  const isFilled = isFilledIn(event, later);
  // A sensitive field never leads to a question: its step gets the password sentence if it was
  // filled in, and needs confirmation either way.
  const asks = isFilled && !isSecret;
  const instruction = action === "key" ? keyInstruction(event) : text;
  return {
    title: cut(text, 200),
    instruction:
      isFilled && isSecret
        ? `${cut(instruction, 3000)}\n${t("workflowRecorder.skill.password")}`
        : instruction,
    expectedResult: "",
    evidenceRefs: [cut(evidenceOf(event), 4000)],
    assumptions: [],
    origin: "recorded",
    confidence: target ? (target.confidence ?? 0.5) : 0.2,
    inputPolicy: asks ? "ask" : "none",
    runtimeQuestion: asks && target ? t("workflowRecorder.skill.askField", { field: labelOf(target) }) : null,
    requiresConfirmation: isSecret,
  };
}

/** A proposal without a model: the user's actions in their order. Undefined when there were none. */
export function buildWorkflowRecorderSemanticReplayFallback(
  { title, objective }: WorkflowRecorderSession,
  events: readonly WorkflowRecorderStoredEvent[],
  locale: Locale = defaultLocale,
): WorkflowRecorderAnalysis | undefined {
  // Leaves out what was done in the recorder's own window. Actions without a target stay, as they
  // have no title to compare.
  const actions = events.filter(
    ({ kind, semanticTarget }) =>
      kind === "action" && semanticTarget?.windowTitle !== WORKFLOW_RECORDER_WINDOW_TITLE,
  );
  const t = createTranslator(locale);
  // `later` comes from the uncut list, so that the last step kept still sees the actions beyond
  // the limit and judges its field correctly.
  const steps = actions
    .slice(0, MAX_RECORDER_ANALYSIS_STEPS)
    .map((event, index) => replayStep(event, actions.slice(index + 1), t));
  if (steps.length === 0) return undefined;
  return { title, description: objective || title, prerequisites: [], steps, successCriteria: [] };
}

/** Whether the proposal is still such a replay. */
export const isWorkflowRecorderReplay = ({ steps }: WorkflowRecorderAnalysis): boolean =>
  steps.every(({ evidenceRefs: [first] }) => first?.startsWith(EVIDENCE));
