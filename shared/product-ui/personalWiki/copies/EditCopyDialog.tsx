/*
 * Lets the member change the title and Markdown text of one copy in a form. The typed values live
 * in local state, pass through `useSharedEdit`, and reach `actions.update` along with the
 * `updatedAt` that the shared edit hands over.
 */
import {
  MAX_WIKI_BODY_LENGTH,
  MAX_WIKI_TITLE_LENGTH,
  type PersonalWikiPage,
} from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { copyErrors, COPIES, type WikiCopiesActions } from "./actions.ts";

interface EditCopyDialogProps {
  readonly copy: PersonalWikiPage;
  readonly actions: WikiCopiesActions;
  readonly onClose: () => void;
}

export function EditCopyDialog({ copy, actions, onClose }: EditCopyDialogProps) {
  const t = useTranslate();
  // Both states take their start from `copy` once, so a reload of the list behind the dialog
  // doesn't overwrite what is being typed.
  const [title, setTitle] = useState(copy.title);
  const [bodyMarkdown, setBodyMarkdown] = useState(copy.bodyMarkdown);
  // The title is compared and saved without outer spaces, the text exactly as typed, since leading
  // spaces can carry meaning in Markdown.
  const save = useSharedEdit(
    copy,
    { title: title.trim(), bodyMarkdown },
    {
      fieldsOf: (shown) => ({ title: shown.title, bodyMarkdown: shown.bodyMarkdown }),
      labels: { title: t("common.name"), bodyMarkdown: t("personalWiki.copies.text") },
      load: () => actions.page(copy.id),
    },
  );
  // `updatedAt` must come from the record that `save` hands over, not from `copy`, which can be
  // older by the time the form is submitted.
  const form = useWriteForm(
    () => save((texts, { updatedAt }) => actions.update(copy.id, { ...texts, expectedUpdatedAt: updatedAt })),
    { errors: copyErrors, invalidates: [COPIES], successMessage: t("common.saved"), onClose },
  );
  return (
    <FormDialog
      {...form}
      size="large"
      title={t("common.edit")}
      submitDisabled={title.trim() === "" || bodyMarkdown.trim() === ""}
    >
      <Field label={t("common.name")}>
        <Input value={title} maxLength={MAX_WIKI_TITLE_LENGTH} onValueChange={setTitle} />
      </Field>
      <Field label={t("personalWiki.copies.text")}>
        <Textarea
          rows={18}
          value={bodyMarkdown}
          maxLength={MAX_WIKI_BODY_LENGTH}
          onValueChange={setBodyMarkdown}
        />
      </Field>
    </FormDialog>
  );
}
