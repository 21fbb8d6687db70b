/*
 * Builds the content of a variable chip directly in the DOM: a hidden-from-readers icon and the
 * field's short name, with the full label kept for the tooltip and assistive technology. The
 * element's class and children are replaced whole, so the same element can be filled again with
 * another label or tone.
 */
import { splitVariableLabel } from "@corvane/client-sdk/orchestrations/variables/labels.ts";

export const chipClass =
  "orchestration-variable-chip mx-px inline-flex max-w-full items-baseline gap-1 rounded-sm bg-accent-soft px-1.5 align-baseline text-accent-ink select-all data-[tone=danger]:bg-danger-soft data-[tone=danger]:text-danger-ink";
export const chipIconClass = "orchestration-variable-chip__icon font-mono text-[0.7em]";
export const chipFieldClass = "orchestration-variable-chip__field truncate";

/** Fills an element of an editable text, where nothing of React's can stand. */
export function renderVariableChip(
  element: HTMLElement,
  sourcePrefix: string,
  label: string,
  tone: string,
): void {
  const { field, fullLabel } = splitVariableLabel(sourcePrefix, label);
  const { ownerDocument } = element;
  const icon = ownerDocument.createElement("span");
  icon.className = chipIconClass;
  icon.setAttribute("aria-hidden", "true");
  icon.textContent = "{x}";
  const name = ownerDocument.createElement("span");
  name.className = chipFieldClass;
  name.textContent = field;
  element.className = chipClass;
  element.dataset["tone"] = tone;
  element.dataset["tooltip"] = fullLabel;
  element.setAttribute("aria-label", fullLabel);
  // The full label already stands in data-tooltip; a title left here would make the browser show a
  // tooltip of its own.
  element.removeAttribute("title");
  element.replaceChildren(icon, name);
}
