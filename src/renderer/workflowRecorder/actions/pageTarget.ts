/*
 * Works out which control a click in the application's own page was meant for, and describes it as
 * a line of text and as a structured target. `pageTarget` finds the control once and derives both
 * from it, so they can't disagree. Names are gathered in a way that keeps typed text out: fields
 * are skipped when labels are read, and password fields get a fixed name instead of their own.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkflowRecorderSemanticTarget } from "@corvane/client-sdk/workflowRecorder/events.ts";
import { computeAccessibleName } from "dom-accessibility-api";
import type { RecorderTexts } from "../capture/recorderTexts.ts";

/** Where texts are written that are no field's value. */
const RICH_TEXT = "[contenteditable]:not([contenteditable=false]), [role=textbox]";
const CONTROLS = `button, a, input, textarea, select, [role=button], [role=link], [role^=menuitem], [role=tab], [role=option], [role=treeitem], ${RICH_TEXT}`;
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

/**
 * Holds for an `input` of any type, also for checkboxes and buttons, so callers that need the
 * difference must test the type first.
 */
const isField = (element: Element): element is HTMLInputElement | HTMLTextAreaElement =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;

const isPassword = (element: Element): boolean =>
  element instanceof HTMLInputElement && element.type === "password";

const isRichText = (element: Element): boolean => element.matches(RICH_TEXT);

const isTypedInto = (element: Element): boolean => isField(element) || isRichText(element);

/** The control that was meant by a click on it, on something inside it or on its label. */
export function controlAt(target: EventTarget | null): Element | undefined {
  // `closest` starts at the target itself, so a click on an icon inside a button finds the button.
  // Only without such a control is a surrounding label followed to its field.
  if (!(target instanceof Element)) return undefined;
  const control = target.closest(CONTROLS) ?? target.closest("label")?.control ?? undefined;
  // A link or a mention in a text belongs to the text, a button that the editor has put there doesn't.
  const text = control?.closest("[contenteditable]");
  // For a link in an editor the nearest `contenteditable` is the editor, which replaces it. For a
  // button in a part with `contenteditable=false` it is that part, which isn't rich text, so the
  // button stays.
  return text && isRichText(text) ? text : control;
}

/** Labels are read with what stands in the fields that they refer to or surround. */
function readsTypedText(element: Element): boolean {
  // An element can refer to several labels by ids split at spaces. One is enough if it is a field
  // itself or surrounds the field that is being named. Ids that find nothing are passed over.
  const ids = element.getAttribute("aria-labelledby")?.split(/\s+/) ?? [];
  return ids.some((id) => {
    const label = document.getElementById(id);
    return label && (isTypedInto(label) || (isTypedInto(element) && label.contains(element)));
  });
}

/**
 * Answers "none" for whatever property is asked, `display` included, so the name computation takes
 * the element for hidden and skips it with its content.
 */
const LEFT_OUT = { getPropertyValue: () => "none" } as unknown as CSSStyleDeclaration;

/** What a screen reader calls an element, without anything that was typed. */
const accessibleName = (named: Element): string =>
  computeAccessibleName(named, {
    computedStyleSupportsPseudoElements: false,
    // The named element is exempt from the first test, or no field could get a name from its
    // label. If its own label reads typed text, it is left out as well and `semanticName` goes on
    // to its other sources.
    getComputedStyle: (element) =>
      (element !== named && isTypedInto(element)) || readsTypedText(element)
        ? LEFT_OUT
        : getComputedStyle(element),
  });

/** For elements that a screen reader doesn't name by their text. */
function shownText(element: Element): string | null {
  // The text inside such an element is what was typed.
  if (isTypedInto(element)) return null;
  // Parts are removed from a copy, so the page stays untouched. An `input` needs no removal, as it
  // has no text content.
  const copy = element.cloneNode(true) as Element;
  for (const part of copy.querySelectorAll(`[aria-hidden=true], textarea, ${RICH_TEXT}`)) part.remove();
  return copy.textContent;
}

/**
 * The first source that isn't blank wins, from the accessible name down to the shown text. The
 * result is empty if all are, and callers must deal with that.
 */
export function semanticName(element: Element): string {
  const names = [
    accessibleName(element),
    element.getAttribute("title"),
    isField(element) ? element.placeholder : element.getAttribute("aria-placeholder"),
    shownText(element),
  ];
  return names.map(toLine).find((name) => name !== "") ?? "";
}

/**
 * A `role` attribute wins over the tag, so a link with `role=button` is a button. A tag that
 * `ROLES` doesn't have stands for itself.
 */
export const semanticRole = (element: Element): string => {
  const tag = element.localName;
  return element.getAttribute("role")?.trim() || (isRichText(element) ? "textbox" : (ROLES.get(tag) ?? tag));
};

const PRESSED_INPUTS =
  "[type=button], [type=submit], [type=reset], [type=image], [type=file], [type=color], [type=range]";

/**
 * The order matters: `isTypedInto` holds for each `input`, so checkboxes and submit buttons must
 * be sorted out before it, or they would count as something to type into.
 */
export function semanticCapabilities(element: Element): readonly string[] {
  const role = element.getAttribute("role") ?? "";
  if (element.matches("[type=checkbox], [type=radio]")) return ["select"];
  if (element.matches(`input:is(${PRESSED_INPUTS})`)) return ["invoke"];
  if (isTypedInto(element)) return ["focus", "type"];
  if (element.localName === "select" || role === "option") return ["select"];
  return element.matches("button, a, [role=button], [role=menuitem], [role=tab]") ? ["invoke"] : ["focus"];
}

/** What a click in the application's own page was on, in words. */
export function describeTarget(element: Element | undefined, { recorderText }: RecorderTexts): string {
  if (!element) return recorderText("workflowRecorder.capture.localClick");
  const hidden = isPassword(element) ? recorderText("workflowRecorder.capture.passwordField") : "";
  // The password test comes first, so the field's own name isn't even read. The tag's name is the
  // last resort and keeps the label from being empty.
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
  // Blank text becomes undefined instead of an empty string, and long text is cut at 500
  // characters.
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

export interface PageTarget {
  readonly text: string;
  readonly semanticTarget?: WorkflowRecorderSemanticTarget;
}

/** How a click there is recorded. */
export function pageTarget(target: EventTarget | null, texts: RecorderTexts): PageTarget {
  // Without a control the text is that of a click somewhere in the page, and the `semanticTarget`
  // key is absent, since spreading undefined adds nothing.
  const control = controlAt(target);
  return {
    text: describeTarget(control, texts),
    ...(control && { semanticTarget: semanticTargetFromElement(control, texts) }),
  };
}
