import { knowledgeDocumentRoute, knowledgeTabRoute } from "@corvane/client-sdk/knowledge/places.ts";
import { PERSONAL_LIBRARY, type KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import Share from "lucide-react/icons/share-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Page, PageHeader } from "../../components/layout/Page.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { lazyScreen } from "../../start/lazyScreen.tsx";
import { useKnowledge, useNoticeMark } from "../context.ts";
import { useDocumentPlace } from "../documents/DocumentTable.tsx";
import { KnowledgeFileTypeIcon } from "../documents/KnowledgeFileTypeIcon.tsx";
import { KnowledgeStatusBadge } from "../documents/KnowledgeStatusBadge.tsx";
import { knowledgeErrors } from "../errors.ts";
import { useFavorite } from "./actions.ts";
import { DocumentViewSwitch, type DocumentView } from "../../preview/documents/DocumentViewSwitch.tsx";
import { DocumentContent, isLaidOut } from "./DocumentContent.tsx";
import { DocumentMenu } from "./DocumentMenu.tsx";
import { FavoriteButton } from "./FavoriteButton.tsx";
import { NextStep } from "./NextStep.tsx";
import { SharingSheet } from "./SharingSheet.tsx";
import { TextSkeleton } from "./PassageText.tsx";
import { UnsavedText } from "./textDraft.tsx";
import { earlierRevision, newestRevision, useDocument } from "./useDocument.ts";

const TextEditor = lazyScreen(async () => (await import("./TextEditor.tsx")).TextEditor, <TextSkeleton />);

export function ShareButton({ document }: { readonly document: KnowledgeDocument }) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  if (!document.canShare) return undefined;
  return (
    <>
      <IconButton icon={Share} label={t("knowledgeCenter.share")} onClick={() => setOpen(true)} />
      {isOpen && <SharingSheet document={document} onClose={() => setOpen(false)} />}
    </>
  );
}

interface OpenedDocumentProps {
  readonly document: KnowledgeDocument;
  readonly isEditing: boolean;
  readonly passage: string | undefined;
  /** The version that a source refers to. */
  readonly cited: string | undefined;
}

function OpenedDocument({ document, isEditing, passage, cited }: OpenedDocumentProps) {
  const t = useTranslate();
  const { navigate } = useKnowledge();
  const placeOf = useDocumentPlace();
  const [view, setView] = useState<DocumentView>(passage === undefined ? "original" : "text");
  const [revision, setRevision] = useState(() => earlierRevision(document, Number(cited)));
  const favorite = useFavorite(document);
  const { id, libraryId, title, fileName, reviewStatus, reviewNote, textEditable, publishedRevision } =
    document;
  const shown = revision ?? newestRevision(document);
  const isCitedShown = passage !== undefined && (cited === undefined || Number(cited) === shown);
  const isEdited = isEditing && textEditable;
  return (
    <>
      <PageHeader
        leading={<KnowledgeFileTypeIcon filename={fileName} size={20} />}
        title={title}
        meta={<KnowledgeStatusBadge always={libraryId !== PERSONAL_LIBRARY} document={document} />}
        description={placeOf(document)}
        className="border-b border-line"
        actions={
          <>
            {!isEdited && isLaidOut(document) && <DocumentViewSwitch view={view} onChange={setView} />}
            <FavoriteButton {...favorite} />
            <ShareButton document={document} />
            <DocumentMenu
              document={document}
              revision={isEdited ? undefined : revision}
              onEdit={() => navigate(knowledgeDocumentRoute(id, { edit: true }))}
              onViewVersion={setRevision}
              onDeleted={() => navigate(knowledgeTabRoute("search"))}
            />
            {/* Nobody publishes a version that isn't in view. */}
            {!isEdited && revision === undefined && <NextStep document={document} />}
          </>
        }
      />
      {reviewStatus === "rejected" && reviewNote !== undefined && (
        <Alert tone="warning" className="mx-6 mt-3" title={t("knowledgeCenter.returned")}>
          <p className="whitespace-pre-wrap">{reviewNote}</p>
        </Alert>
      )}
      {revision !== undefined && !isEdited && (
        <Alert
          tone="info"
          className="mx-6 mt-3"
          action={
            <Button size="compact" onClick={() => setRevision(undefined)}>
              {t("knowledgeCenter.backToNewest")}
            </Button>
          }
        >
          {t("knowledgeCenter.earlierVersion", { revision })}
        </Alert>
      )}
      {isEdited ? (
        <TextEditor document={document} onClose={() => navigate(knowledgeDocumentRoute(id))} />
      ) : (
        <DocumentContent
          key={revision}
          document={document}
          // Of the other earlier versions there is no text to search.
          view={revision === undefined || revision === publishedRevision ? view : "original"}
          onRead={() => setView("text")}
          revision={revision}
          passage={isCitedShown ? Number(passage) : undefined}
        />
      )}
    </>
  );
}

interface DocumentPageProps {
  readonly id: string;
  readonly isEditing: boolean;
}

export function DocumentPage({ id, isEditing }: DocumentPageProps) {
  const document = useDocument(id);
  const { route, visit } = useKnowledge();
  const noticeMark = useNoticeMark(id);
  const { searchParams } = parseRoute(route);
  const [passage, cited] = ["passage", "revision"].map(
    (name) => /^\d+$/.exec(searchParams.get(name) ?? "")?.[0],
  );
  const canSave = document.data ? document.data.textEditable : document.error === undefined;
  return (
    <Page {...noticeMark}>
      {!canSave && <UnsavedText documentId={id} />}
      <AsyncView query={document} errors={knowledgeErrors} skeleton={<TextSkeleton />}>
        {(opened) => (
          // Another passage or version, or the same once more, may be asked for while the document is open.
          <OpenedDocument
            key={`${passage} ${cited} ${(passage ?? cited) === undefined || isEditing ? "" : visit}`}
            document={opened}
            isEditing={isEditing}
            passage={passage}
            cited={cited}
          />
        )}
      </AsyncView>
    </Page>
  );
}
