import { aiTagStatusKey } from "@corvane/client-sdk/knowledge/documentState.ts";
import type { KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { TargetFields, type KnowledgePlaceChoice } from "../adding/TargetFields.tsx";
import { KNOWLEDGE, useKnowledge } from "../context.ts";
import { documentLocation } from "../documents/DocumentTable.tsx";
import { TagsInput } from "../documents/TagsInput.tsx";
import { knowledgeErrors } from "../errors.ts";

interface PropertiesSheetProps {
  readonly document: KnowledgeDocument;
  readonly onClose: () => void;
}

export function PropertiesSheet({ document, onClose }: PropertiesSheetProps) {
  const t = useTranslate();
  const format = useFormat();
  const { client } = useKnowledge();
  const [title, setTitle] = useState(document.title);
  const [tags, setTags] = useState(document.tags);
  const [place, setPlace] = useState<KnowledgePlaceChoice>({
    libraryId: document.libraryId,
    folderId: document.folderId,
  });
  const isOwn = document.owner.id === client.scope.actorId;
  const isMoved = place.libraryId !== document.libraryId || place.folderId !== document.folderId;
  const canEdit = document.actions.includes("metadata");
  const write = useSharedEdit(
    document,
    { title: title.trim(), tags, place },
    {
      fieldsOf: (shown) => ({
        title: shown.title,
        tags: shown.tags,
        place: { libraryId: shown.libraryId, folderId: shown.folderId } as KnowledgePlaceChoice,
      }),
      reloads: [[KNOWLEDGE]],
      labels: {
        title: t("knowledgeCenter.documentTitle"),
        tags: [t("knowledgeCenter.tags"), format.list],
        place: [t("knowledgeCenter.location"), () => documentLocation(document)],
      },
    },
  );
  const { busy, error, onSubmit } = useWriteForm(
    () =>
      write((fields, { rowVersion }) =>
        client.api.changeKnowledgeLifecycle(document.id, "metadata", {
          rowVersion,
          title: fields.title,
          // Sending them says that somebody has looked at them.
          ...(tags !== document.tags && { tags: [...fields.tags] }),
          ...(isMoved && fields.place),
        }),
      ),
    {
      invalidates: [[KNOWLEDGE]],
      errors: knowledgeErrors,
      successMessage: t("common.saved"),
      onClose,
    },
  );
  return (
    <Sheet
      isForm
      title={t("knowledgeCenter.properties")}
      onClose={onClose}
      footer={
        canEdit && (
          <>
            <FormError text={error} className="mr-auto" />
            <Button onClick={onClose}>{t("common.cancel")}</Button>
            <Button tone="primary" busy={busy} disabled={title.trim() === ""} onClick={() => onSubmit()}>
              {t("common.save")}
            </Button>
          </>
        )
      }
    >
      {canEdit && (
        <>
          <Field label={t("knowledgeCenter.documentTitle")}>
            <Input readOnly={busy} value={title} maxLength={200} onValueChange={setTitle} />
          </Field>
          <Field
            label={t("knowledgeCenter.tags")}
            description={t(`knowledgeCenter.${aiTagStatusKey(document)}`)}
          >
            <TagsInput tags={tags} onChange={setTags} />
          </Field>
          {(isOwn || document.libraryId !== PERSONAL_LIBRARY) && (
            <TargetFields value={place} onChange={setPlace} allowsPersonal={isOwn} moved={[document]} />
          )}
        </>
      )}
      <DescriptionList>
        {!canEdit && (
          <>
            <DescriptionItem label={t("knowledgeCenter.tags")}>{format.list(document.tags)}</DescriptionItem>
            <DescriptionItem label={t("knowledgeCenter.location")}>
              {documentLocation(document)}
            </DescriptionItem>
          </>
        )}
        <DescriptionItem label={t("knowledgeCenter.fileName")}>{document.fileName}</DescriptionItem>
        <DescriptionItem label={t("knowledgeCenter.size")}>{format.bytes(document.byteSize)}</DescriptionItem>
        {document.durationMs !== undefined && (
          <DescriptionItem label={t("knowledgeCenter.duration")}>
            {format.duration(document.durationMs)}
          </DescriptionItem>
        )}
        <DescriptionItem label={t("knowledgeCenter.owner")}>{document.owner.displayName}</DescriptionItem>
        <DescriptionItem label={t("common.createdAt")}>{format.dateTime(document.createdAt)}</DescriptionItem>
        <DescriptionItem label={t("common.updatedAt")}>{format.dateTime(document.updatedAt)}</DescriptionItem>
      </DescriptionList>
    </Sheet>
  );
}
