import { use, useEffect, useId, useLayoutEffect, useRef } from "react";
import { FieldProblemContext } from "./Field.tsx";

/** Marks a button that saves or sends. */
const SENDS = "[data-sends]";
const FORM = "form, [data-form]";
const SECTION = "section, article, main, li, [role=dialog], [role=tabpanel]";

/** What a field is saved with: its form, or else what surrounds it and the nearest button that sends. */
function savedWith(field: Element): Element | undefined {
  // Whoever searches changes nothing.
  if (field.matches("[role=searchbox], [type=search]")) return undefined;
  const form = field.closest(FORM);
  if (form) return form;
  for (let each = field.parentElement; each; each = each.parentElement) {
    if (each.querySelector(SENDS)) return each;
    if (each.matches(SECTION)) return undefined;
  }
  return undefined;
}

function isSending(event: Event, target: Element): boolean {
  if (event instanceof KeyboardEvent)
    return event.key === "Enter" && (event.ctrlKey || event.metaKey || target instanceof HTMLInputElement);
  return event.type === "submit" || target.closest(SENDS) !== null;
}

/** Until the returned function is called, nothing saves the field, and whoever tries is led back to it. */
function holdSaves(field: HTMLElement): () => void {
  const listening = new AbortController();
  function hold(event: Event): void {
    const { target } = event;
    if (!(target instanceof Element) || target === field || !isSending(event, target)) return;
    if (!savedWith(field)?.contains(target)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    field.focus();
  }
  // Before any handler of the page.
  for (const type of ["click", "keydown", "submit"])
    document.addEventListener(type, hold, { signal: listening.signal, capture: true });
  return () => listening.abort();
}

/**
 * Why a text can't be saved as it is, such as one that is too long. It stands behind the text's control, and shows in the
 * line of its `Field`, or on the control's edge. Nothing saves the control meanwhile.
 */
export function TextProblem({ text }: { readonly text: string }) {
  const report = use(FieldProblemContext);
  const mark = useRef<HTMLSpanElement>(null);
  const anchor = `--field-${useId()}`;
  useLayoutEffect(() => {
    report?.(text);
    return () => report?.(undefined);
  }, [report, text]);
  useEffect(() => {
    const field = mark.current?.previousElementSibling;
    if (!(field instanceof HTMLElement)) return undefined;
    field.style.setProperty("anchor-name", anchor);
    return holdSaves(field);
  }, [anchor]);
  return (
    <span
      ref={mark}
      role="status"
      data-slot="text-problem"
      hidden={report !== undefined}
      className="pointer-events-none absolute right-[anchor(right)] bottom-[anchor(bottom)] mr-2 translate-y-3/4 rounded-sm bg-surface px-1 text-xs whitespace-nowrap text-danger-ink tabular-nums [position-visibility:anchors-visible]"
      style={{ positionAnchor: anchor }}
    >
      {text}
    </span>
  );
}
