import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkflowRecorderSemanticTarget } from "@corvane/client-sdk/workflowRecorder/events.ts";
import type { RecorderTexts } from "../capture/recorderTexts.ts";

const CONTROLS =
  "button, a, input, textarea, select, [role=button], [role=link], [role=menuitem], [role=tab], [role=option]";
const MAX_LABEL = 120;
const MAX_TARGET_TEXT = 500;
const APPLICATION = "Corvane";

const ROLES = new Map<string, string>([
  ["a", "link"],
  ["button", "button"],
  ["input", "input"],
  ["option", "option"],
  ["select", "combobox"],
  ["textarea", "textbox"],
]);

const toLine = (text: string | null | undefined): string => text?.replace(/\s+/g, " ").trim() ?? "";

const isField = (element: Element): element is HTMLInputElement | HTMLTextAreaElement =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;

const isPassword = (element: Element): boolean =>
  element instanceof HTMLInputElement && element.type === "password";

/** What an element that is typed into contains is not its name. */
const isTypedInto = (element: Element): boolean =>
  isField(element) ||
  element.closest("[contenteditable]:not([contenteditable=false]), [role=textbox]") !== null ||
  element.querySelector("input, textarea, [contenteditable]:not([contenteditable=false])") !== null;

/** The control that was meant by a click on it or on something inside it. */
export const controlAt = (target: EventTarget | null): Element | undefined =>
  target instanceof Element ? (target.closest(CONTROLS) ?? undefined) : undefined;

export function semanticName(element: Element): string {
  const names = [
    element.getAttribute("aria-label"),
    element.getAttribute("title"),
    isField(element) ? element.placeholder : "",
    isTypedInto(element) ? "" : element.textContent,
  ];
  return names.map(toLine).find((name) => name !== "") ?? "";
}

export const semanticRole = (element: Element): string => {
  const tag = element.localName;
  return element.getAttribute("role")?.trim() || (ROLES.get(tag) ?? tag);
};

export function semanticCapabilities(element: Element): readonly string[] {
  const role = element.getAttribute("role") ?? "";
  if (isField(element)) return ["focus", "type"];
  if (element.localName === "select" || role === "option") return ["select"];
  return element.matches("button, a, [role=button], [role=menuitem], [role=tab]") ? ["invoke"] : ["focus"];
}

/** What a click in the application's own page was on, in words. */
export function describeTarget(element: Element | undefined, { recorderText }: RecorderTexts): string {
  if (!element) return recorderText("workflowRecorder.capture.localClick");
  const hidden = isPassword(element) ? recorderText("workflowRecorder.capture.passwordField") : "";
  const label = (hidden || semanticName(element) || element.localName).slice(0, MAX_LABEL);
  return recorderText("workflowRecorder.capture.targetClick", { application: APPLICATION, label });
}

export function semanticTargetFromElement(
  element: Element,
  { recorderText }: RecorderTexts,
): WorkflowRecorderSemanticTarget {
  const isSecret = isPassword(element);
  const name = isSecret ? recorderText("workflowRecorder.capture.passwordField") : semanticName(element);
  const { x, y, width, height } = element.getBoundingClientRect();
  const short = (text: string) => text.trim().slice(0, MAX_TARGET_TEXT) || undefined;
  return present({
    provider: "corvane-dom",
    role: semanticRole(element).slice(0, 100),
    name: short(name),
    automationId: short(element.id),
    className: element.localName,
    application: APPLICATION,
    windowTitle: short(document.title),
    bounds: {
      x: Math.round(x),
      y: Math.round(y),
      width: Math.max(0, Math.round(width)),
      height: Math.max(0, Math.round(height)),
    },
    capabilities: semanticCapabilities(element),
    sensitive: isSecret,
    confidence: 0.98,
  }) as WorkflowRecorderSemanticTarget;
}
