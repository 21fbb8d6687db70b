/*
 * Holds one text in state and passes it, trimmed, to `onSave` when the form is submitted.
 * `useWriteForm` runs the save, and its result is spread into the `FormDialog` along with the
 * caller's title and labels.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { useState } from "react";
import { Field } from "../components/forms/Field.tsx";
import { Textarea } from "../components/forms/Input.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import type { ErrorTable } from "../data/errorMessage.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { WORKER_ERRORS } from "./errors.ts";
import { agentsWrite } from "./writes.ts";

interface TextDialogProps {
  readonly title: string;
  readonly description?: string;
  readonly label: string;
  readonly initialText?: string;
  readonly maxLength: number;
  readonly mayBeEmpty?: boolean;
  readonly submitLabel?: string;
  readonly successMessage?: string;
  readonly errors?: ErrorTable;
  readonly onSave: (text: string) => Promise<unknown>;
  readonly onClose: () => void;
}

/** Asks for one text, such as a reason or a summary. */
export function TextDialog({
  label,
  initialText = "",
  maxLength,
  mayBeEmpty = false,
  successMessage,
  errors = WORKER_ERRORS,
  onSave,
  onClose,
  ...dialog
}: TextDialogProps) {
  // The initial text is read on mount, so a later change of the prop doesn't overwrite what was
  // typed.
  const [text, setText] = useState(initialText);
  const form = useWriteForm(() => onSave(trimText(text)), {
    ...agentsWrite,
    successMessage,
    errors,
    onClose,
  });
  // Blanks count as empty: three spaces keep the submit button disabled unless `mayBeEmpty` is
  // set.
  return (
    <FormDialog {...dialog} {...form} submitDisabled={!mayBeEmpty && text.trim() === ""}>
      <Field label={label}>
        <Textarea autoGrow className="min-h-20" maxLength={maxLength} value={text} onValueChange={setText} />
      </Field>
    </FormDialog>
  );
}
