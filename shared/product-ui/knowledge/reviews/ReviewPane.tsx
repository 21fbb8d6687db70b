/*
 * Shows a document under review and lets the reviewer approve or reject it. The outer component
 * loads the changes; the inner one picks the views that the document allows and opens the first. A
 * reading state, tied to the document and its revision, links the content shown to the approve
 * button through a context. Approval is sent directly, while rejection goes through a dialog that
 * asks for a reason, and both report to the same callback.
 */
import type { KnowledgeChanges, KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { visibleText } from "@corvane/client-sdk/text/visibleText.ts";
import X from "lucide-react/icons/x";
import { useMemo, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { DecidedTextContext } from "../../components/text/decidedText.ts";
import { TextCompare } from "../../components/text/TextCompare.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DecisionButton } from "../../permissions/DecisionButton.tsx";
import { ReadingMark, ReadingMarkContext } from "../../permissions/ReadingMark.tsx";
import { useReading } from "../../permissions/useReading.ts";
import { useKnowledgeQuery, useNoticeMark } from "../context.ts";
import { useDocumentChange } from "../document/actions.ts";
import type { DocumentView } from "../../preview/documents/DocumentViewSwitch.tsx";
import { DocumentContent, isLaidOut } from "../document/DocumentContent.tsx";
import { TextSkeleton } from "../document/PassageText.tsx";
import { documentLocation } from "../documents/DocumentTable.tsx";
import { knowledgeErrors } from "../errors.ts";
import { KnowledgeFileTypeIcon } from "../documents/KnowledgeFileTypeIcon.tsx";
import { KnowledgeStatusBadge } from "../documents/KnowledgeStatusBadge.tsx";

/**
 * The two callbacks differ in meaning: onDone belongs to a completed rejection, onClose to leaving
 * the dialog.
 */
interface RejectDialogProps {
  readonly document: KnowledgeDocument;
  readonly onDone: () => void;
  readonly onClose: () => void;
}

function RejectDialog({ document, onDone, onClose }: RejectDialogProps) {
  const t = useTranslate();
  const [reason, setReason] = useState("");
  // The reason is about this version. For a newer one, it has to be given once more.
  const [returned, setReturned] = useState<KnowledgeDocument | undefined>(document);
  // Aims at the document as it was when the dialog opened, even if a newer one arrives in the
  // meantime. Opened at revision 4, it still rejects 4 after 5 has loaded. Once an attempt has
  // failed, the held document is dropped and the current one is used.
  const reject = useDocumentChange(returned ?? document, onDone);
  const submit = async () => {
    // A falsy result means that the rejection did not go through. The dialog stays open with the
    // typed reason, and the next submit concerns the document as it is passed in by then.
    if (!(await reject.run({ action: "reject", note: trimText(reason) }))) setReturned(undefined);
  };
  // A reason of nothing but spaces keeps the submit button disabled, so an empty note is not sent
  // from here.
  return (
    <FormDialog
      title={t("knowledgeCenter.rejectTitle", { title: document.title })}
      submitLabel={t("knowledgeCenter.reject")}
      submitDisabled={reason.trim() === ""}
      busy={reject.isPending}
      onSubmit={() => void submit()}
      onClose={onClose}
    >
      <Field label={t("knowledgeCenter.reason")} description={t("knowledgeCenter.reasonHint")}>
        <Textarea autoFocus autoGrow maxLength={2000} value={reason} onValueChange={setReason} />
      </Field>
    </FormDialog>
  );
}

type ReviewView = "changes" | DocumentView;

/**
 * The switch looks its labels up by view, so each view that can be offered needs an entry.
 */
const VIEW_LABELS = {
  changes: "knowledgeCenter.changes",
  text: "knowledgeCenter.view.text",
  original: "knowledgeCenter.view.original",
} as const;

interface ReviewPaneProps {
  readonly id: string;
  readonly onDecided: () => void;
  /**
   * Undefined leaves the close button out. The property itself is required, so the caller has to
   * decide.
   */
  readonly onClose: (() => void) | undefined;
}

/**
 * Which buttons appear follows the document's list of actions, not a right worked out here. If
 * approving is not among them, the status takes the button's place.
 */
function Review({
  changes: { document, published, submitted, isCut },
  onDecided,
  onClose,
}: Omit<ReviewPaneProps, "id"> & { readonly changes: KnowledgeChanges }) {
  const t = useTranslate();
  // Tests for null rather than for emptiness: an empty text is still a version that can be
  // compared.
  const canCompare = published !== null && submitted !== null;
  // The order matters, since the first entry is the view that opens. A laid-out document with both
  // texts gets changes, text and original; one with neither quality gets the original alone, and
  // then no switch is shown.
  const views: readonly ReviewView[] = [
    ...(canCompare ? (["changes"] as const) : []),
    // What agents will read comes first: a file's own look can hide words.
    ...(isLaidOut(document) ? (["text"] as const) : []),
    "original",
  ];
  // Stays undefined until the reviewer picks a view, so the default can still follow the document
  // when its changes are loaded again.
  const [chosen, setView] = useState<ReviewView>();
  // The last fallback satisfies the type, because the list ends with "original" in every case.
  const view = chosen ?? views[0] ?? "original";
  // Both texts pass through visibleText before they are compared. Memoizing spares that work on
  // renders that leave them alone, such as opening the dialog. A null becomes an empty string
  // because the hook also runs when there is nothing to compare.
  const [before, after] = useMemo(
    () => [visibleText(published ?? ""), visibleText(submitted ?? "")],
    [published, submitted],
  );
  const [isRejecting, setRejecting] = useState(false);
  const approve = useDocumentChange(document, onDecided);
  // The zero is a default for the label of the published side, which is drawn in the comparison
  // alone.
  const { title, fileName, revision, publishedRevision = 0, actions, reviewNote } = document;
  // The revision is part of the key, so reading one version does not count for the next: "d7 4"
  // and "d7 5" are different readings.
  const reading = useReading(`${document.id} ${revision}`);
  // The context has to enclose every view, because the mark that takes its value sits with the
  // content, while the decision button receives the reading directly. In the comparison the mark
  // stands before the two texts.
  return (
    <ReadingMarkContext value={reading.end}>
      <div className="flex shrink-0 items-center gap-2 border-b border-line px-4 py-2.5">
        <KnowledgeFileTypeIcon filename={fileName} size={20} />
        <div className="min-w-0 grow">
          <h2 className="truncate font-medium">{title}</h2>
          <p className="truncate text-sm text-muted">
            {[t("knowledgeCenter.version", { revision }), documentLocation(document)].join(" · ")}
          </p>
        </div>
        {views.length > 1 && (
          <SegmentedControl
            aria-label={t("knowledgeCenter.view")}
            value={view}
            onValueChange={setView}
            choices={views.map((value) => ({ value, label: t(VIEW_LABELS[value]) }))}
          />
        )}
        {actions.includes("reject") && (
          <Button onClick={() => setRejecting(true)}>{t("knowledgeCenter.reject")}</Button>
        )}
        {actions.includes("approve") ? (
          <DecisionButton
            reading={reading}
            tone="primary"
            busy={approve.isPending}
            onClick={() => approve.mutate({ action: "approve" })}
          >
            {t("knowledgeCenter.approve")}
          </DecisionButton>
        ) : (
          // Its author has withdrawn it, or another reviewer was faster.
          <KnowledgeStatusBadge always document={document} />
        )}
        {onClose && <IconButton icon={X} label={t("common.close")} onClick={onClose} />}
      </div>
      {reviewNote !== undefined && (
        <Alert tone="info" className="mx-4 mt-3">
          <p className="whitespace-pre-wrap">{reviewNote}</p>
        </Alert>
      )}
      {view === "changes" ? (
        <div className="flex min-h-0 grow flex-col gap-3 p-4">
          {isCut && <Alert tone="warning">{t("knowledgeCenter.changesCut")}</Alert>}
          <ReadingMark />
          <TextCompare
            before={{
              label: t("knowledgeCenter.publishedVersion", { revision: publishedRevision }),
              text: before,
            }}
            after={{ label: t("knowledgeCenter.submittedVersion", { revision }), text: after }}
          />
        </div>
      ) : (
        <DecidedTextContext value>
          <DocumentContent document={document} revision={revision} view={view} />
        </DecidedTextContext>
      )}
      {isRejecting && (
        <RejectDialog document={document} onDone={onDecided} onClose={() => setRejecting(false)} />
      )}
    </ReadingMarkContext>
  );
}

/**
 * The id is used up here for loading, and both callbacks are passed on as they are. The notice
 * mark sits on the outer element, so it is in place while the changes are still loading or have
 * failed to load.
 */
export function ReviewPane({ id, ...events }: ReviewPaneProps) {
  const changes = useKnowledgeQuery({
    key: ["changes", id],
    load: ({ api }) => api.getKnowledgeChanges(id),
    documentId: id,
  });
  return (
    <div {...useNoticeMark(id)} className="flex min-h-0 min-w-0 grow flex-col">
      <AsyncView query={changes} errors={knowledgeErrors} skeleton={<TextSkeleton />}>
        {(loaded) => <Review changes={loaded} {...events} />}
      </AsyncView>
    </div>
  );
}
