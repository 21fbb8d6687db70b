/*
 * Turns clicks, focus changes and key input from other applications into one translated line each.
 * The functions keep no state: they take what is known of the target and the recorder's texts, and
 * put more general words where a detail is missing. The chains use `||`, so an empty string counts
 * as missing too.
 */
import type { WorkflowRecorderSemanticTarget } from "@corvane/client-sdk/workflowRecorder/events.ts";
import type { WorkflowRecorderDesktopClickEvent } from "../../../shared/workflowRecorder/control.ts";
import type { RecorderTexts } from "../capture/recorderTexts.ts";

/** Words for what the system's input capture has seen in other applications. */

type Target = WorkflowRecorderSemanticTarget | undefined;

export function describeDesktopTarget(
  target: Target,
  x: number,
  y: number,
  { recorderText, recorderNumber }: RecorderTexts,
): string {
  if (!target) {
    // Rounded before it is formatted, so 103.6 goes to `recorderNumber` as 104. The cast restores
    // the pair that `map` widens to an array of any length.
    const [left, top] = [x, y].map((value) => recorderNumber(Math.round(value))) as [string, string];
    return recorderText("workflowRecorder.capture.positionClick", { x: left, y: top });
  }
  return recorderText("workflowRecorder.capture.targetClick", {
    application: target.application || recorderText("workflowRecorder.capture.externalWindow"),
    label: target.name || target.automationId || target.role,
  });
}

const applicationOf = (target: Target, { recorderText }: RecorderTexts): string =>
  target?.application || recorderText("workflowRecorder.capture.externalApplication");

/**
 * Here the window's title comes before the element's name, where a click is worded by the element
 * alone.
 */
export function describeDesktopFocus(target: Target, texts: RecorderTexts): string {
  if (!target) return texts.recorderText("workflowRecorder.capture.externalFocus");
  return texts.recorderText("workflowRecorder.capture.targetFocus", {
    application: applicationOf(target, texts),
    label: target.windowTitle || target.name || target.role,
  });
}

/**
 * Takes the kind of input and a count of characters, never the typed text, so the line can't
 * reveal it.
 */
export function describeDesktopInput(
  {
    semanticTarget: target,
    inputKind,
    characterCount = 0,
  }: Pick<WorkflowRecorderDesktopClickEvent, "semanticTarget" | "inputKind" | "characterCount">,
  texts: RecorderTexts,
): string {
  const { recorderText, recorderNumber } = texts;
  const application = applicationOf(target, texts);
  const label =
    target?.name ||
    target?.automationId ||
    target?.role ||
    recorderText("workflowRecorder.capture.inputPosition");
  if (inputKind === "text") {
    const count = recorderNumber(characterCount);
    return recorderText("workflowRecorder.capture.textInput", { application, label, count });
  }
  if (inputKind === "enter") return recorderText("workflowRecorder.capture.enter", { application, label });
  // Neither line tells which key it was, only that it was an action or navigation. Any kind that
  // isn't handled before ends up as navigation.
  return inputKind === "shortcut"
    ? recorderText("workflowRecorder.capture.shortcut", {
        application,
        key: recorderText("workflowRecorder.capture.action"),
      })
    : recorderText("workflowRecorder.capture.key", {
        application,
        key: recorderText("workflowRecorder.capture.navigation"),
      });
}
