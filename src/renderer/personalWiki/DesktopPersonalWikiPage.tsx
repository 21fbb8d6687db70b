/*
 * Shows the personal wiki once its snapshot is there, and until then a loading line or an error
 * with a retry. State and actions come from usePersonalWikiPage and are handed on to the shared
 * product page. What is added here is the way from an outside document into the wiki: the page
 * hands over title and text, which become a draft, and the draft opens the import dialog.
 */
import { ErrorState } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductPersonalWikiPage } from "@corvane/product-ui/personalWiki/ProductPersonalWikiPage.tsx";
import { useState } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useGivenSearch } from "../routes/useGivenSearch.ts";
import { useNavigation, useRoute } from "../shell/context.ts";
import {
  ExternalMarkdownWikiImportDialog,
  type WikiImportDraft,
} from "./ExternalMarkdownWikiImportDialog.tsx";
import { usePersonalWikiPage, type DesktopPersonalWikiPageProps } from "./usePersonalWikiPage.ts";

export function DesktopPersonalWikiPage(props: DesktopPersonalWikiPageProps) {
  const t = useTranslate();
  const { snapshot, loadFailure, onRetryLoad, ...page } = usePersonalWikiPage(props);
  // Doubles as the open state of the dialog. Clearing it unmounts the dialog, so the next import
  // starts with fresh fields.
  const [wikiImportDraft, setWikiImportDraft] = useState<WikiImportDraft>();
  // A failure takes over only while there is no snapshot. If a later load fails, the page that is
  // already shown stays.
  if (!snapshot && loadFailure !== undefined)
    return (
      <div className="flex size-full">
        <ErrorState message={loadFailure} onRetry={onRetryLoad} />
      </div>
    );
  if (!snapshot)
    return (
      <p role="status" className="grid size-full place-items-center text-muted">
        {t("common.loading")}
      </p>
    );
  // The page's document, not the browser's. Only one with a sourceId is offered for adding to the
  // wiki.
  const { document } = page;
  return (
    <>
      <ProductPersonalWikiPage
        {...page}
        snapshot={snapshot}
        givenSearch={props.givenSearch}
        onUnsavedChange={props.onUnsavedChange}
        onAddDocumentToWiki={
          document && "sourceId" in document
            ? ({ title }, bodyMarkdown) => setWikiImportDraft({ title, bodyMarkdown })
            : undefined
        }
      />
      {wikiImportDraft && (
        <ExternalMarkdownWikiImportDialog
          controller={props.controller}
          draft={wikiImportDraft}
          locale={props.locale}
          workspaceId={props.workspaceId}
          onOpenChange={() => setWikiImportDraft(undefined)}
        />
      )}
    </>
  );
}

/** In a tab of the main window, or inside the workbench. */
export function PersonalWikiTab() {
  // Takes from context what the window for outside files passes itself. Here the route, the search
  // and navigation are those of the shell.
  const { personalWiki } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const { actorId, locale } = useAccount();
  const { navigate } = useNavigation();
  return (
    <DesktopPersonalWikiPage
      actorId={actorId}
      controller={personalWiki}
      locale={locale}
      onNavigate={navigate}
      route={useRoute().route}
      givenSearch={useGivenSearch()}
      workspaceId={workspaceId}
    />
  );
}
