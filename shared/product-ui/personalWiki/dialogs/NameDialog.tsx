/*
 * Asks for one name in a small dialog and hands it, trimmed, to the caller's `onSubmit`. The
 * dialog closes only when that promise resolves; a failure is shown at the field instead.
 */
import { useState, type ReactNode } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { wikiFailureText } from "../errors.ts";

interface NameDialogProps {
  readonly title: string;
  readonly initialName?: string;
  readonly submitLabel: string;
  /** Below the name. */
  readonly note?: ReactNode;
  readonly onSubmit: (name: string) => Promise<unknown>;
  readonly onClose: () => void;
}

/** For a new folder, a new wiki and a new name. What was typed stays when it can't be used. */
export function NameDialog({
  title,
  initialName = "",
  submitLabel,
  note,
  onSubmit,
  onClose,
}: NameDialogProps) {
  const t = useTranslate();
  const [name, setName] = useState(initialName);
  // Slash and backslash separate folders in paths, so "a/b" and "a\b" are refused while "a-b"
  // passes.
  const isInvalid = /[\\/]/.test(name);
  const submit = useMutation(() => onSubmit(name.trim()), {
    inlineError: true,
    // Failures are worded by `wikiFailureText`, with the general text handed in as its fallback.
    errors: (failure, translate) => wikiFailureText(failure, translate("personalWiki.actionFailed")),
    onSuccess: onClose,
  });
  // The complaint about a separator goes before the error of the last attempt, as it concerns what
  // is typed now. Focus selects the whole name, so typing replaces `initialName` at once.
  return (
    <FormDialog
      title={title}
      size="small"
      submitLabel={submitLabel}
      submitDisabled={name.trim() === "" || isInvalid}
      busy={submit.isPending}
      onSubmit={() => submit.mutate()}
      onClose={onClose}
    >
      <Field label={t("common.name")} error={isInvalid ? t("personalWiki.nameInvalid") : submit.errorText}>
        <Input
          autoFocus
          maxLength={120}
          value={name}
          onValueChange={setName}
          onFocus={(event) => event.currentTarget.select()}
        />
      </Field>
      {note}
    </FormDialog>
  );
}
