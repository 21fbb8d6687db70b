import { knowledgeDocumentRoute, knowledgeTabRoute } from "@corvane/client-sdk/knowledge/places.ts";
import type { KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledge, useKnowledgeQuery } from "../context.ts";
import { useDocumentChange } from "./actions.ts";

function SubmitDialog({
  document,
  onClose,
}: {
  readonly document: KnowledgeDocument;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const [note, setNote] = useState("");
  const submit = useDocumentChange(document, onClose);
  return (
    <FormDialog
      title={t("knowledgeCenter.submitTitle", { title: document.title })}
      description={t("knowledgeCenter.submitHint")}
      submitLabel={t("knowledgeCenter.submit")}
      busy={submit.isPending}
      onSubmit={() => submit.mutate({ action: "submit", ...(note.trim() !== "" && { note: note.trim() }) })}
      onClose={onClose}
    >
      <Field label={t("knowledgeCenter.submitNote")}>
        <Textarea autoFocus autoGrow maxLength={2000} value={note} onValueChange={setNote} />
      </Field>
    </FormDialog>
  );
}

/** On the document's own page: the one thing that most wants doing: submit, publish or review it, or else edit its text. */
export function NextStep({ document }: { readonly document: KnowledgeDocument }) {
  const t = useTranslate();
  const { client, navigate } = useKnowledge();
  const [isSubmitting, setSubmitting] = useState(false);
  const { id, libraryId, actions, textEditable } = document;
  const canSubmit = actions.includes("submit");
  const library = useKnowledgeQuery({
    key: ["library", libraryId],
    load: ({ api }) => api.getKnowledgeLibrary(libraryId),
    enabled: canSubmit,
  });
  const publish = useDocumentChange(document);
  if (actions.includes("approve"))
    return (
      <Button tone="primary" onClick={() => navigate(`${knowledgeTabRoute("reviews")}/${id}`)}>
        {t("knowledgeCenter.review")}
      </Button>
    );
  if (canSubmit) {
    const { reviewerIds, canManage } = library.data ?? {};
    if (reviewerIds?.every((reviewerId) => canManage && reviewerId === client.scope.actorId))
      return (
        <Button tone="primary" busy={publish.isPending} onClick={() => publish.mutate({ action: "submit" })}>
          {t("knowledgeCenter.publish")}
        </Button>
      );
    return (
      <>
        <Button tone="primary" disabled={!library.data} onClick={() => setSubmitting(true)}>
          {t("knowledgeCenter.submit")}
        </Button>
        {isSubmitting && <SubmitDialog document={document} onClose={() => setSubmitting(false)} />}
      </>
    );
  }
  if (!textEditable) return undefined;
  return (
    <Button onClick={() => navigate(knowledgeDocumentRoute(id, { edit: true }))}>{t("common.edit")}</Button>
  );
}
