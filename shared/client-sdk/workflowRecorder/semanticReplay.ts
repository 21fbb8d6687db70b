import { inWrittenOrder } from "@corvane/localization/writtenOrder.ts";
import type { WorkflowRecorderAnalysis, WorkflowRecorderAnalysisStep } from "./analysis.ts";
import { MAX_RECORDER_ANALYSIS_STEPS } from "./analysis.ts";
import { WORKFLOW_RECORDER_WINDOW_TITLE, type WorkflowRecorderStoredEvent } from "./events.ts";
import type { WorkflowRecorderSession } from "./recording.ts";

const EVIDENCE = "本地语义事件 event-";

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

function targetText({ semanticTarget: target }: WorkflowRecorderStoredEvent): string {
  if (!target) return "录制时的输入位置";
  const label = target.name ?? target.automationId ?? target.role;
  return target.application ? `${quote(target.application)}中的${quote(label)}` : quote(label);
}

function keyInstruction(event: WorkflowRecorderStoredEvent): string {
  const focus = `先观察并聚焦${targetText(event)}`;
  if (event.inputKind === "enter") return `${focus}，然后按 Enter。`;
  const keys = event.inputKind === "navigation" ? "导航键" : "快捷键";
  return `${focus}，再按录制上下文复刻一次${keys}操作；不得因界面不确定向用户提问。`;
}

function replayStep(event: WorkflowRecorderStoredEvent): WorkflowRecorderAnalysisStep {
  return {
    title: cut(event.text, 200),
    instruction: event.action === "key" ? keyInstruction(event) : event.text,
    expectedResult: "",
    evidenceRefs: [cut(evidenceOf(event), 4000)],
    assumptions: [],
    origin: "recorded",
    confidence: event.semanticTarget ? (event.semanticTarget.confidence ?? 0.5) : 0.2,
    // What was typed is not recorded.
    inputPolicy: event.action === "type" ? "ask" : "none",
    runtimeQuestion: null,
    requiresConfirmation: event.semanticTarget?.sensitive === true,
  };
}

/** A proposal without a model: the user's actions in their order. Undefined when there were none. */
export function buildWorkflowRecorderSemanticReplayFallback(
  { title, objective }: WorkflowRecorderSession,
  events: readonly WorkflowRecorderStoredEvent[],
): WorkflowRecorderAnalysis | undefined {
  const steps = events
    .filter(
      ({ kind, semanticTarget }) =>
        kind === "action" && semanticTarget?.windowTitle !== WORKFLOW_RECORDER_WINDOW_TITLE,
    )
    .slice(0, MAX_RECORDER_ANALYSIS_STEPS)
    .map(replayStep);
  if (steps.length === 0) return undefined;
  return { title, description: objective || title, prerequisites: [], steps, successCriteria: [] };
}

/** Whether the proposal is still such a replay. */
export const isWorkflowRecorderReplay = ({ steps }: WorkflowRecorderAnalysis): boolean =>
  steps.every(({ evidenceRefs: [first] }) => first?.startsWith(EVIDENCE));
