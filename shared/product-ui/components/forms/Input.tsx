import { pastedPlainText, isPlainText } from "@corvane/client-sdk/validation/values.ts";
import {
  createContext,
  use,
  type ChangeEvent,
  type ClipboardEvent,
  type ComponentProps,
  type DragEvent,
  type FocusEvent,
  type KeyboardEvent,
  type SyntheticEvent,
} from "react";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { cn } from "../cn.ts";
import { productToast } from "../feedback/ProductToaster.tsx";
import { isComposing } from "./composition.ts";
import { useFieldControl } from "./Field.tsx";
import { excessError } from "./limits.ts";
import { TextProblem } from "./TextProblem.tsx";

/** The look of every control that takes text or a choice. */
export const controlClass =
  "w-full min-h-8 rounded-md border border-edge bg-surface px-2.5 py-1 text-ink transition-colors placeholder:text-muted/80 hover:border-ink/60 not-aria-invalid:focus-visible:border-accent-ink focus-visible:outline-1 focus-visible:outline-offset-0 aria-invalid:border-danger-ink aria-invalid:outline-danger-ink disabled:opacity-45";

/**
 * Whether the form that surrounds a text is being saved. The text then stays as it was sent, as the form closes after it,
 * but keeps the focus. Undefined outside of forms.
 */
export const SavingContext = createContext<boolean | undefined>(undefined);

/** Whether its writer sends messages with Ctrl or Command and Enter, so that Enter alone starts a new line. */
export const SendsWithChordContext = createContext(false);

/** A whole document pasted by mistake would freeze the page. */
const MAX_LINE_LENGTH = 100_000;

interface TextProps<Element> {
  /**
   * What can be saved. The browser never gets it, as it would cut what is pasted: the control keeps all, says how much is
   * too long, and isn't saved meanwhile.
   */
  readonly maxLength?: number;
  /** Another reason why the text can't be saved as it is. */
  readonly problem?: string | undefined;
  readonly onValueChange?: (value: string) => void;
  /**
   * Enter without Shift, and never the one that confirms an input method's candidate. In a text of several lines, the
   * member's key for sending messages.
   */
  readonly onEnter?: (event: KeyboardEvent<Element>) => void;
  readonly onChange?: (event: ChangeEvent<Element>) => void;
  readonly onKeyDown?: (event: KeyboardEvent<Element>) => void;
  readonly onBlur?: (event: FocusEvent<Element>) => void;
  readonly value?: string | number | readonly string[] | undefined;
}

/**
 * Presentations, PDF files and chats leave invisible characters in what is copied from them, and a text that holds one
 * would be refused.
 */
function cleanField(field: HTMLInputElement | HTMLTextAreaElement): void {
  const { value, selectionEnd } = field;
  const clean = (text: string) => pastedPlainText(text, field.type === "textarea" ? "\n" : " ");
  if (isPlainText(value)) return;
  field.value = clean(value);
  if (selectionEnd === null) return;
  const caret = clean(value.slice(0, selectionEnd)).length;
  field.setSelectionRange(caret, caret);
}

function useTextProps<Element extends HTMLInputElement | HTMLTextAreaElement, Props>(
  {
    maxLength = Infinity,
    problem: given,
    onValueChange,
    onEnter,
    onChange,
    onKeyDown,
    onBlur,
    ...rest
  }: TextProps<Element> & Props,
  needsChord = false,
) {
  const t = useTranslate();
  const problem = given ?? excessError(String(rest.value ?? ""), maxLength, t);
  const isHeld = problem !== undefined;
  const props = {
    ...rest,
    ...(isHeld && { "aria-invalid": true }),
    // Leaving a field may save it, as Enter may.
    onBlur: isHeld ? undefined : onBlur,
    onChange(event: ChangeEvent<Element>) {
      cleanField(event.currentTarget);
      onChange?.(event);
      onValueChange?.(event.currentTarget.value);
    },
    onKeyDown(event: KeyboardEvent<Element>) {
      // Neither this control's handlers nor shortcuts further up see an input method's keys.
      if (isComposing(event)) return event.stopPropagation();
      if (isHeld && event.key === "Enter") {
        event.stopPropagation();
        if (onEnter || event.ctrlKey || event.metaKey || event.currentTarget instanceof HTMLInputElement)
          event.preventDefault();
        return;
      }
      onKeyDown?.(event);
      if (!onEnter || event.key !== "Enter" || event.shiftKey || event.defaultPrevented) return;
      if (needsChord && !event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      // A held key would answer the next question, too.
      if (!event.repeat) onEnter(event);
    },
  };
  return { props, problem: isHeld && <TextProblem text={problem} /> };
}

/** Refuses what would freeze the page, and says so. */
export function useLineGuard({ onPaste, onDrop }: Pick<ComponentProps<"input">, "onPaste" | "onDrop">) {
  const t = useTranslate();
  function refuses(event: SyntheticEvent<HTMLInputElement>, data: DataTransfer): boolean {
    const length = event.currentTarget.value.length + data.getData("text").length;
    if (length <= MAX_LINE_LENGTH) return false;
    event.preventDefault();
    productToast.error(t("common.limits.line", { max: MAX_LINE_LENGTH, length }));
    return true;
  }
  return {
    onPaste: (event: ClipboardEvent<HTMLInputElement>) =>
      refuses(event, event.clipboardData) || onPaste?.(event),
    onDrop: (event: DragEvent<HTMLInputElement>) => refuses(event, event.dataTransfer) || onDrop?.(event),
  };
}

export type InputProps = Omit<ComponentProps<"input">, keyof TextProps<HTMLInputElement>> &
  TextProps<HTMLInputElement>;

/** A line of text. Inside a `Field` it has that field's label and error. */
export function Input({ className, ...rest }: InputProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const isSaving = use(SavingContext);
  // The browser writes a date or time by the language that the field itself has when it is made.
  const isTime = rest.type === "time";
  const lang = isTime || rest.type?.startsWith("date") ? locale : undefined;
  const { props, problem } = useTextProps<HTMLInputElement, typeof rest>(rest);
  return (
    <>
      <input
        key={lang}
        data-slot="input"
        lang={lang}
        data-empty-date={rest.type === "date" && rest.value === "" ? t("common.emptyDate") : undefined}
        // The browser would offer what was once typed elsewhere.
        autoComplete="off"
        {...useFieldControl()}
        // Wide enough for "오후 08:48".
        className={cn(controlClass, isTime && "w-32", className)}
        {...props}
        {...useLineGuard(rest)}
        readOnly={isSaving === true || rest.readOnly}
      />
      {problem}
    </>
  );
}

export type TextareaProps = Omit<ComponentProps<"textarea">, keyof TextProps<HTMLTextAreaElement>> &
  TextProps<HTMLTextAreaElement> & {
    /** Grows with its text, up to `max-h-*`. */
    readonly autoGrow?: boolean;
  };

export function Textarea({ autoGrow = false, className, ...rest }: TextareaProps) {
  const isSaving = use(SavingContext);
  const { props, problem } = useTextProps<HTMLTextAreaElement, typeof rest>(rest, use(SendsWithChordContext));
  return (
    <>
      <textarea
        data-slot="textarea"
        rows={3}
        {...useFieldControl()}
        className={cn(
          controlClass,
          "block py-1.5",
          // A long address would widen the page with it.
          autoGrow ? "field-sizing-content max-h-64 resize-none wrap-anywhere" : "resize-y",
          className,
        )}
        {...props}
        readOnly={isSaving === true || rest.readOnly}
      />
      {problem}
    </>
  );
}
