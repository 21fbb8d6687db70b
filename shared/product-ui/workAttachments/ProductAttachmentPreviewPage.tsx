/*
 * Shows one stored file on a page, with actions in the header and one of four bodies below: the
 * office editor, the comparison of versions, the text that agents read, or the file's own preview.
 * They are tried in that order, so an open editor hides the others. The page keeps the reader's
 * choices as state and leaves loading, saving and navigation to callbacks from its owner. Closing
 * the editor gives the preview a new key, so that the file is loaded again, and tells the owner.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import type { AttachmentEvidenceTarget } from "@corvane/client-sdk/files/evidence.ts";
import BookPlus from "lucide-react/icons/book-plus";
import Download from "lucide-react/icons/download";
import ExternalLink from "lucide-react/icons/external-link";
import History from "lucide-react/icons/history";
import Pencil from "lucide-react/icons/pencil";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { AsyncView, ErrorState } from "../components/feedback/AsyncView.tsx";
import { ProductFileTypeIcon } from "../components/files/ProductFileTypeIcon.tsx";
import { Page, PageHeader } from "../components/layout/Page.tsx";
import { VisibleText } from "../components/text/decidedText.ts";
import { useMutation } from "../data/useMutation.ts";
import type { AsyncState } from "../data/useQuery.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { SaveToWikiDialog, type WikiSave } from "../personalWiki/dialogs/SaveToWikiDialog.tsx";
import { CompareAddButton } from "../preview/documents/CompareAddButton.tsx";
import { DocumentViewSwitch, type DocumentView } from "../preview/documents/DocumentViewSwitch.tsx";
import { OfficeFrame } from "../preview/documents/OfficeFrame.tsx";
import { leaveWithEscape } from "../preview/leaveWithEscape.ts";
import { AttachmentContent } from "./AttachmentContent.tsx";
import { ATTACHMENT_ERRORS } from "./errors.ts";
import type { LoadPreview } from "./types.ts";
import { useAttachmentPreview } from "./useAttachmentPreview.ts";
import { isOfficeFileName, VersionComparison, type AttachmentComparison } from "./VersionComparison.tsx";

interface ProductAttachmentPreviewPageProps {
  /**
   * The name as stored. The title shows it through visibleFileName, while the icon and the check
   * for office files use it as it is.
   */
  readonly filename: string;
  readonly loadPreview: LoadPreview;
  readonly inlineUrl: string;
  readonly webPreviewUrl: string;
  /**
   * The promise has to last as long as the download does, since the buttons are busy until it
   * settles.
   */
  readonly onDownload: () => Promise<unknown>;
  /** Saves an HTML file and opens it in the browser. */
  readonly onOpenHtml: () => Promise<unknown>;
  readonly onBack: () => void;
  /**
   * Given, the header also shows the file's size and the buttons for comparing.
   */
  readonly comparison?: AttachmentComparison | undefined;
  /** Resolves to the URL of the office editor's frame. */
  readonly onEdit?: (() => Promise<string>) | undefined;
  /** The editor was closed, and may have saved a new version. */
  readonly onEdited: () => void;
  /** Given once there is a newer version than the one in view. */
  readonly onOpenNewest?: (() => Promise<void>) | undefined;
  /**
   * A passage handed on to the file's viewer. The agents' text and the comparison don't use it.
   */
  readonly evidenceTarget?: AttachmentEvidenceTarget | undefined;
  /** What agents read of the file. It comes first for whoever decides on it: the file's own look can hide words. */
  readonly decidedText?: AsyncState<{ readonly text: string | null }> | undefined;
  /** Saves a copy in the user's wiki. */
  readonly wikiSave?: WikiSave | undefined;
}

/** One attachment in a tab of its own. Key it by the attachment. */
export function ProductAttachmentPreviewPage(props: ProductAttachmentPreviewPageProps) {
  const { filename, comparison, onEdit, wikiSave, decidedText } = props;
  const [t, format] = [useTranslate(), useFormat()];
  // Counts the editing sessions closed with the finish button. As text it is the key of the
  // preview: "0" at first, "1" after the first session, so the hook sees a new file to load.
  const [edits, setEdits] = useState(0);
  const state = useAttachmentPreview(String(edits), props.loadPreview);
  // Not touched by editing, so a comparison that was open before the editor comes back after it.
  const [isComparing, setComparing] = useState(false);
  const [isSavingToWiki, setSavingToWiki] = useState(false);
  // Being set is what puts the page in editing mode. The header's actions, the Escape key, the
  // notice of a newer version and the body all go by it, so there is no second flag to keep in
  // step.
  const [editorUrl, setEditorUrl] = useState<string>();
  const [chosenView, setView] = useState<DocumentView>("text");
  // Only a loaded null counts as having no text. While data is still undefined this is true, so
  // the page waits in the text view and doesn't show the file's own look first.
  const hasText = decidedText !== undefined && decidedText.data?.text !== null;
  // The choice itself is kept when there is no text; it just has no effect.
  const view = hasText ? chosenView : "original";
  // The header's button and the one offered for a file that can't be shown share this mutation, so
  // both are busy during a download.
  const download = useMutation(props.onDownload);
  const openHtml = useMutation(props.onOpenHtml, { errors: { fallback: "attachment.downloadFailed" } });
  // The optional call lets this hook run on every render, as hooks must. The button that uses it
  // is rendered only when onOpenNewest is given.
  const openNewest = useMutation(async () => props.onOpenNewest?.());
  // The editor opens once its URL has arrived. If onEdit rejects, the state isn't set and the page
  // stays in the view it was in.
  const edit = useMutation(async () => setEditorUrl(await onEdit?.()), { errors: ATTACHMENT_ERRORS });
  const downloadLabel = t("attachment.downloadOriginal");

  function closeEditor(): void {
    // Ends editing mode, and the next edit asks onEdit for a URL again.
    setEditorUrl(undefined);
    // The session may have changed the file, so the preview loaded before it can't be kept.
    setEdits(edits + 1);
    props.onEdited();
  }

  // While the editor is open the finish button stands alone, so no other action from this group
  // can be started over it. Otherwise each button has its own condition: the view switch goes away
  // during a comparison, which takes the place of both views, editing needs onEdit as well as an
  // office file's name, and opening in the browser waits until the loaded preview turns out to be
  // HTML_SANDBOX.
  const actions = editorUrl ? (
    <Button tone="primary" onClick={closeEditor}>
      {t("attachment.finishEditing")}
    </Button>
  ) : (
    <>
      {hasText && !isComparing && <DocumentViewSwitch view={view} onChange={setView} />}
      {comparison && (
        <>
          <CompareAddButton
            candidate={{
              scope: comparison.scope,
              workItemId: comparison.workItemId,
              fileId: comparison.file.id,
              fileName: filename,
            }}
          />
          <Button
            icon={History}
            aria-pressed={isComparing}
            className="aria-pressed:bg-fill-strong"
            onClick={() => setComparing(!isComparing)}
          >
            {t("attachment.compare.title")}
          </Button>
        </>
      )}
      {onEdit && isOfficeFileName(filename) && (
        <Button icon={Pencil} busy={edit.isPending} onClick={() => edit.mutate()}>
          {t("common.edit")}
        </Button>
      )}
      {state.preview?.kind === "HTML_SANDBOX" && (
        <IconButton
          icon={ExternalLink}
          label={t("attachment.openInBrowser")}
          busy={openHtml.isPending}
          onClick={() => openHtml.mutate()}
        />
      )}
      {wikiSave && (
        <IconButton
          icon={BookPlus}
          label={t("personalWiki.addToWiki")}
          onClick={() => setSavingToWiki(true)}
        />
      )}
      <IconButton
        icon={Download}
        label={downloadLabel}
        busy={download.isPending}
        onClick={() => download.mutate()}
      />
    </>
  );

  // A tabIndex of -1 lets code move the focus to the page without making it a tab stop, so key
  // presses can reach its handler. The newer-version notice is held back while the editor is open.
  // In the body, isComparing counts only together with comparison, so the page falls back to the
  // text or the file if comparison is no longer given.
  return (
    <Page
      tabIndex={-1}
      className="outline-none"
      // What has been written in the editor is saved by its own button.
      onKeyDown={editorUrl ? undefined : leaveWithEscape(props.onBack)}
    >
      <PageHeader
        title={visibleFileName(filename)}
        leading={<ProductFileTypeIcon filename={filename} size={20} />}
        meta={
          comparison && (
            <span className="shrink-0 text-sm text-muted">{format.bytes(comparison.file.length)}</span>
          )
        }
        onBack={props.onBack}
        actions={actions}
      />
      {props.onOpenNewest && !editorUrl && (
        <Alert
          tone="warning"
          className="mx-6 mb-3"
          action={
            <Button size="compact" busy={openNewest.isPending} onClick={() => openNewest.mutate()}>
              {t("attachment.openNewest")}
            </Button>
          }
        >
          {t("attachment.newerVersion")}
        </Alert>
      )}
      <div data-slot="task-attachment-preview" className="flex min-h-0 grow flex-col border-t border-line">
        {editorUrl ? (
          <OfficeFrame
            url={editorUrl}
            title={filename}
            fallback={<ErrorState message={t("attachment.editorUnavailable")} />}
          />
        ) : isComparing && comparison ? (
          <VersionComparison {...comparison} />
        ) : view === "text" && decidedText ? (
          <div tabIndex={0} className="min-h-0 grow overflow-y-auto -outline-offset-2">
            <AsyncView query={decidedText} errors={ATTACHMENT_ERRORS}>
              {({ text }) => (
                <p className="mx-auto max-w-184 px-6 py-5 leading-6 wrap-anywhere whitespace-pre-wrap">
                  <VisibleText text={text ?? ""} />
                </p>
              )}
            </AsyncView>
          </div>
        ) : (
          <AttachmentContent
            name={filename}
            state={state}
            inlineUrl={props.inlineUrl}
            webPreviewUrl={props.webPreviewUrl}
            evidence={props.evidenceTarget}
            download={
              <Button icon={Download} busy={download.isPending} onClick={() => download.mutate()}>
                {downloadLabel}
              </Button>
            }
          />
        )}
      </div>
      {wikiSave && isSavingToWiki && (
        <SaveToWikiDialog {...wikiSave} name={filename} onClose={() => setSavingToWiki(false)} />
      )}
    </Page>
  );
}
