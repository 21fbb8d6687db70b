/*
 * Shows one document from the search tab, with a title bar, its content and a footer that can ask
 * for a rating. For a hit it works out the revision that was searched and gives this same number
 * to the content, the menu and the footer, because a passage's ordinal is meaningful only within
 * the revision it was counted in. The words to mark are put together from the hit and the query.
 * The route to the found passage is exported, so that the tab's keyboard shortcut and the button
 * here open the same place.
 */
import { knowledgeDocumentRoute, knowledgeTabRoute } from "@corvane/client-sdk/knowledge/places.ts";
import type { KnowledgeDocument, KnowledgeSearchHit } from "@corvane/client-sdk/knowledge/records.ts";
import ExternalLink from "lucide-react/icons/external-link";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledge, useNoticeMark } from "../context.ts";
import type { useFavorite } from "../document/actions.ts";
import { DocumentViewSwitch, type DocumentView } from "../../preview/documents/DocumentViewSwitch.tsx";
import { DocumentContent, isLaidOut } from "../document/DocumentContent.tsx";
import { DocumentMenu } from "../document/DocumentMenu.tsx";
import { ShareButton } from "../document/DocumentPage.tsx";
import { FavoriteButton } from "../document/FavoriteButton.tsx";
import type { PlayStart } from "../document/Recording.tsx";
import { useDocumentPlace } from "../documents/DocumentTable.tsx";
import { FeedbackRatings } from "./FeedbackRatings.tsx";
import { KnowledgeFileTypeIcon } from "../documents/KnowledgeFileTypeIcon.tsx";

/**
 * Counts for words of the query only; pieces the search itself has matched are marked at any
 * length.
 */
const MIN_MARKED_LENGTH = 3;

/** The words as the search has found them, and those of the query that are too long to stand everywhere. */
function foundWords(query: string, hit: KnowledgeSearchHit | undefined): string {
  // A document from the home lists was not searched for, so nothing in it is marked.
  if (!hit) return "";
  // Taken in the spelling of the title and excerpt, which may differ from what was typed.
  const matched = [...hit.title, ...hit.excerpt].filter((piece) => piece.matched).map(({ text }) => text);
  // A short word stays if it holds anything besides Latin letters and digits. So "to" is dropped
  // and "tax" stays, while "東京" and "C#" stay with two characters each. The empty pieces that
  // spaces at either end leave behind fail both tests and drop out.
  const asked = query
    .split(/\s+/)
    .filter((word) => word.length >= MIN_MARKED_LENGTH || /[^\p{Script=Latin}\p{N}]/u.test(word));
  // Removes exact repeats only: "Tax" from the title and "tax" from the query both remain.
  return [...new Set([...matched, ...asked])].join(" ");
}

/** What readers see is what was searched. */
const searchedRevision = ({ publishedRevision, revision }: KnowledgeDocument) =>
  publishedRevision ?? revision;

/** Opens the document where the words were found. */
export const foundRoute = (document: KnowledgeDocument, hit: KnowledgeSearchHit | undefined): string =>
  knowledgeDocumentRoute(document.id, {
    passage: hit?.passage && { ordinal: hit.passage.ordinal, revision: searchedRevision(document) },
  });

interface ResultPaneProps {
  readonly document: KnowledgeDocument;
  /**
   * Undefined for a favourite or recent document; the content then gets no passage, no revision
   * and no words.
   */
  readonly hit: KnowledgeSearchHit | undefined;
  readonly query: string;
  /**
   * Ties a rating to its search. Without it the footer asks for none.
   */
  readonly searchSession: string | undefined;
  /**
   * Comes from the caller, because the tab's keyboard shortcut toggles the same favourite as the
   * button here.
   */
  readonly favorite: ReturnType<typeof useFavorite>;
  readonly start: PlayStart | undefined;
  /**
   * Also called once the document has been deleted from the menu, as there is nothing left to
   * show.
   */
  readonly onClose: () => void;
}

/** A result, opened at the passage that was found. Give it another key for another document. */
export function ResultPane(props: ResultPaneProps) {
  const { document, hit, query, searchSession, favorite, start, onClose } = props;
  const t = useTranslate();
  const { navigate, openDocument } = useKnowledge();
  const placeOf = useDocumentPlace();
  // Each newly mounted pane begins with the text. The switch is offered only for documents that
  // are laid out, and the content can return to the text by itself through onRead.
  const [view, setView] = useState<DocumentView>("text");
  const { id, title, revision, actions } = document;
  // With a published revision 4 and a current revision 5, a hit opens 4 and the footer says 4.
  // Without a hit this is undefined and the footer falls back to 5. The approval notice names 5 in
  // both cases, since it speaks of the current revision.
  const found = hit && searchedRevision(document);
  return (
    <div {...useNoticeMark(id)} className="flex min-h-0 min-w-0 grow flex-col">
      <div className="flex h-12 shrink-0 items-center gap-1 border-b border-line pr-3 pl-4">
        <KnowledgeFileTypeIcon filename={document.fileName} className="mr-1.5" />
        <h2 className="min-w-0 grow truncate font-medium" title={title}>
          {title}
        </h2>
        {isLaidOut(document) && <DocumentViewSwitch view={view} onChange={setView} />}
        <FavoriteButton {...favorite} />
        <ShareButton document={document} />
        <IconButton
          icon={ExternalLink}
          label={t("knowledgeCenter.openInTab")}
          onClick={() => openDocument(foundRoute(document, hit), title)}
        />
        <DocumentMenu
          document={document}
          revision={found}
          onDeleted={onClose}
          onViewVersion={(chosen) => openDocument(knowledgeDocumentRoute(id, { revision: chosen }), title)}
        />
        <IconButton icon={X} label={t("common.close")} onClick={onClose} />
      </div>
      {actions.includes("approve") && (
        <Alert
          tone="info"
          className="mx-4 mt-3"
          action={
            <Button size="compact" onClick={() => navigate(`${knowledgeTabRoute("reviews")}/${id}`)}>
              {t("knowledgeCenter.viewChanges")}
            </Button>
          }
        >
          {t("knowledgeCenter.awaitsYou", { revision })}
        </Alert>
      )}
      <DocumentContent
        document={document}
        revision={found}
        view={view}
        onRead={() => setView("text")}
        passage={hit?.passage?.ordinal}
        words={foundWords(query, hit)}
        start={start}
      />
      <div className="flex min-h-9 shrink-0 items-center gap-4 border-t border-line px-4 py-1 text-sm text-muted">
        <span className="min-w-0 grow truncate">
          {[t("knowledgeCenter.version", { revision: found ?? revision }), placeOf(document)].join(" · ")}
        </span>
        {searchSession !== undefined && <FeedbackRatings result={{ searchSession, documentId: id }} />}
      </div>
    </div>
  );
}
