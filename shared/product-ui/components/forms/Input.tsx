import { createContext, use, type ChangeEvent, type ComponentProps, type KeyboardEvent } from "react";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { cn } from "../cn.ts";
import { isComposing } from "./composition.ts";
import { useFieldControl } from "./Field.tsx";

/** The look of every control that takes text or a choice. */
export const controlClass =
  "w-full min-h-8 rounded-md border border-edge bg-surface px-2.5 py-1 text-ink transition-colors placeholder:text-muted/80 hover:border-ink/60 not-aria-invalid:focus-visible:border-accent-ink focus-visible:outline-1 focus-visible:outline-offset-0 aria-invalid:border-danger-ink aria-invalid:outline-danger-ink disabled:opacity-45";

/**
 * Whether the form that surrounds a text is being saved. The text then stays as it was sent, as the form closes after it,
 * but keeps the focus. Undefined outside of forms.
 */
export const SavingContext = createContext<boolean | undefined>(undefined);

/** A whole document pasted by mistake would freeze the page. */
const MAX_LINE_LENGTH = 1000;

interface TextHandlers<Element> {
  readonly onValueChange?: (value: string) => void;
  /** Enter without Shift, and never the one that confirms an input method's candidate. */
  readonly onEnter?: (event: KeyboardEvent<Element>) => void;
  readonly onChange?: (event: ChangeEvent<Element>) => void;
  readonly onKeyDown?: (event: KeyboardEvent<Element>) => void;
}

function withTextHandlers<Element extends HTMLInputElement | HTMLTextAreaElement, Props>({
  onValueChange,
  onEnter,
  onChange,
  onKeyDown,
  ...rest
}: TextHandlers<Element> & Props) {
  return {
    ...rest,
    onChange(event: ChangeEvent<Element>) {
      onChange?.(event);
      onValueChange?.(event.currentTarget.value);
    },
    onKeyDown(event: KeyboardEvent<Element>) {
      // Neither this control's handlers nor shortcuts further up see an input method's keys.
      if (isComposing(event)) return event.stopPropagation();
      onKeyDown?.(event);
      if (!onEnter || event.key !== "Enter" || event.shiftKey || event.defaultPrevented) return;
      event.preventDefault();
      onEnter(event);
    },
  };
}

export type InputProps = ComponentProps<"input"> & TextHandlers<HTMLInputElement>;

/** A line of text. Inside a `Field` it has that field's label and error. */
export function Input({ className, ...rest }: InputProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const isSaving = use(SavingContext);
  // The browser writes a date or time by the language that the field itself has when it is made.
  const isTime = rest.type === "time";
  const lang = isTime || rest.type?.startsWith("date") ? locale : undefined;
  return (
    <input
      key={lang}
      data-slot="input"
      lang={lang}
      data-empty-date={rest.type === "date" && rest.value === "" ? t("common.emptyDate") : undefined}
      maxLength={MAX_LINE_LENGTH}
      // The browser would offer what was once typed elsewhere.
      autoComplete="off"
      {...useFieldControl()}
      // Wide enough for "오후 08:48".
      className={cn(controlClass, isTime && "w-32", className)}
      {...withTextHandlers<HTMLInputElement, typeof rest>(rest)}
      readOnly={isSaving === true || rest.readOnly}
    />
  );
}

export type TextareaProps = ComponentProps<"textarea"> &
  TextHandlers<HTMLTextAreaElement> & {
    /** Grows with its text, up to `max-h-*`. */
    readonly autoGrow?: boolean;
  };

export function Textarea({ autoGrow = false, className, ...rest }: TextareaProps) {
  const isSaving = use(SavingContext);
  return (
    <textarea
      data-slot="textarea"
      rows={3}
      {...useFieldControl()}
      className={cn(
        controlClass,
        "block py-1.5",
        autoGrow ? "field-sizing-content max-h-64 resize-none" : "resize-y",
        className,
      )}
      {...withTextHandlers<HTMLTextAreaElement, typeof rest>(rest)}
      readOnly={isSaving === true || rest.readOnly}
    />
  );
}
