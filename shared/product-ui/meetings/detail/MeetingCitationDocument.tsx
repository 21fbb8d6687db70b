/*
 * Opens a cited document in a dialog, at the revision that the answer cites. The shared document
 * components read their client and abilities from a knowledge context, so this dialog supplies a
 * reduced one in which downloading is off and navigation does nothing. The content inside loads
 * the document by its id and then works out which revision to show.
 */
import type { KnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import type { MeetingQuestion } from "@corvane/client-sdk/meetings/records.ts";
import { useMemo } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "../../components/overlays/Dialog.tsx";
import { KnowledgeContext, type KnowledgeCenter } from "../../knowledge/context.ts";
import { DocumentContent } from "../../knowledge/document/DocumentContent.tsx";
import { TextSkeleton } from "../../knowledge/document/PassageText.tsx";
import { earlierRevision, useDocument } from "../../knowledge/document/useDocument.ts";
import { knowledgeErrors } from "../../knowledge/errors.ts";

/**
 * Derived from the question record, so it follows the SDK when the citation's fields change.
 */
type CitedDocument = NonNullable<MeetingQuestion["documents"]>[number];

/**
 * The revision can be settled only once the document has loaded, because earlierRevision compares
 * the two; hence it is computed inside the AsyncView callback.
 */
function Content({ documentId, revision }: CitedDocument) {
  return (
    <AsyncView query={useDocument(documentId)} errors={knowledgeErrors} skeleton={<TextSkeleton />}>
      {(document) => (
        <DocumentContent document={document} view="original" revision={earlierRevision(document, revision)} />
      )}
    </AsyncView>
  );
}

interface MeetingCitationDocumentProps {
  readonly client: KnowledgeCenterClient;
  readonly cited: CitedDocument;
  readonly onClose: () => void;
}

/** A document as it was when an answer was written from it, to be read only. */
export function MeetingCitationDocument({ client, cited, onClose }: MeetingCitationDocumentProps) {
  // Kept stable for as long as the client is the same, since a new context value would render
  // every consumer again.
  const knowledge = useMemo(
    (): KnowledgeCenter => ({
      client,
      canDownload: false,
      route: "",
      // The context requires these functions, and empty ones keep the reader inside the dialog.
      navigate: () => undefined,
      openDocument: () => undefined,
      changesOf: () => () => () => undefined,
    }),
    [client],
  );
  // The dialog is open whenever it is mounted, so closing works only if the parent stops rendering
  // it in onClose.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="full" className="max-w-250" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle className="truncate">{cited.title}</DialogTitle>
        </DialogHeader>
        <div className="flex min-h-0 grow flex-col overflow-hidden rounded-b-xl border-t border-line">
          <KnowledgeContext value={knowledge}>
            <Content {...cited} />
          </KnowledgeContext>
        </div>
      </DialogContent>
    </Dialog>
  );
}
