/*
 * Renders a labelled text area for the opinion, with one line of text beside the label that shows
 * either a hint or an error. The value is held by the caller, and each change goes straight back
 * through onValueChange. An error also moves focus to the field.
 */
import type { MessageKey } from "@corvane/localization";
import { useId, useRef } from "react";
import { Textarea } from "../../components/forms/Input.tsx";
import { useOncePer } from "../../data/useOncePer.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

/**
 * Given to the text area as maxLength, which limits what a member types or pastes but does not
 * shorten a value set by code.
 */
export const MAX_OPINION_LENGTH = 2000;

interface SignatureOpinionProps {
  /**
   * Undefined is shown as an empty string, which keeps the text area controlled.
   */
  readonly value: string | undefined;
  readonly onValueChange: (value: string) => void;
  /** Says what becomes of it. */
  readonly hint?: MessageKey;
  /**
   * Text ready to show, unlike hint, which is a message key. It takes the hint's place in the same
   * element, so aria-describedby stays valid; only undefined means there is no error.
   */
  readonly error?: string | undefined;
  readonly disabled?: boolean;
}

export function SignatureOpinion({
  value,
  onValueChange,
  hint = "autoApproval.signatureOpinionHint",
  error,
  disabled = false,
}: SignatureOpinionProps) {
  const t = useTranslate();
  const id = useId();
  const field = useRef<HTMLTextAreaElement>(null);
  // In a low window it may be out of sight.
  useOncePer(error, () => field.current?.focus());
  return (
    <div className="min-w-0">
      <div className="mb-1.5 flex flex-wrap items-baseline gap-x-3">
        <label htmlFor={id} className="font-medium">
          {t("externalTodos.signatureOpinion")}
        </label>
        <span
          id={`${id}-hint`}
          aria-live="polite"
          className={error === undefined ? "text-sm text-muted" : "text-sm text-danger-ink"}
        >
          {error ?? t(hint)}
        </span>
      </div>
      <Textarea
        ref={field}
        id={id}
        rows={3}
        maxLength={MAX_OPINION_LENGTH}
        aria-describedby={`${id}-hint`}
        aria-invalid={error !== undefined}
        disabled={disabled}
        value={value ?? ""}
        onValueChange={onValueChange}
      />
    </div>
  );
}
