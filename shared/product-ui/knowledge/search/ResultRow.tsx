/*
 * Draws one entry of the search tab, with marked title and excerpt for a hit and the plain title
 * for a home document. The title button spreads an invisible layer over the whole row, so a click
 * anywhere selects it; the play button is raised above that layer to receive its own clicks. The
 * title button's data-document and aria-current attributes are more than decoration: the search
 * tab finds rows to focus by the first and recognises the active row by both.
 */
import type {
  KnowledgeDocument,
  KnowledgeSearchHit,
  MarkedText,
} from "@corvane/client-sdk/knowledge/records.ts";
import Play from "lucide-react/icons/play";
import { cn } from "../../components/cn.ts";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { clockTime } from "../../components/media/clockTime.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentPlace } from "../documents/DocumentTable.tsx";
import { KnowledgeStatusBadge } from "../documents/KnowledgeStatusBadge.tsx";

/** A search's result, or without a search a document of one's own choice. */
export interface ResultEntry {
  readonly document: KnowledgeDocument;
  /**
   * Left out for home documents, whose rows then have no excerpt and no play button.
   */
  readonly hit?: KnowledgeSearchHit;
}

/**
 * Keeps the pieces in order and wraps the matched ones, so "Annual " and a matched "leave" read as
 * one title with its second word marked. Position serves as key because pieces have no identity of
 * their own.
 */
const Marked = ({ text }: { readonly text: MarkedText }) =>
  text.map((piece, index) => (piece.matched ? <mark key={index}>{piece.text}</mark> : piece.text));

interface ResultRowProps {
  readonly entry: ResultEntry;
  /**
   * False is turned into undefined for aria-current, which removes the attribute. A written
   * "false" would still match the selector by which the search tab recognises the active row.
   */
  readonly isActive: boolean;
  readonly onSelect: () => void;
  /** From where the passage is said. */
  readonly onPlay: (atMs: number) => void;
}

export function ResultRow({ entry: { document, hit }, isActive, onSelect, onPlay }: ResultRowProps) {
  const t = useTranslate();
  const placeOf = useDocumentPlace();
  // Compared with undefined further down, because 0 is a valid start and has to show its button
  // too. The button sits inside the excerpt, so a hit with an empty excerpt has none.
  const startMs = hit?.passage?.startMs;
  return (
    <div
      className={cn(
        "relative mb-1 flex gap-2.5 rounded-md px-2.5 py-2.5",
        isActive ? "bg-accent-soft" : "hover:bg-fill/60",
      )}
    >
      <ProductFileTypeIcon filename={document.fileName} className="mt-0.75 self-start" />
      <div className="min-w-0 grow">
        <button
          type="button"
          data-document={document.id}
          aria-current={isActive || undefined}
          className="line-clamp-2 w-full text-left break-words outline-none [&_mark]:bg-transparent [&_mark]:font-semibold after:absolute after:inset-0 after:rounded-md focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-accent-ink"
          onClick={onSelect}
        >
          {hit ? <Marked text={hit.title} /> : document.title}
        </button>
        {hit && hit.excerpt.length > 0 && (
          <p className="line-clamp-2 break-words">
            {startMs !== undefined && (
              <button
                type="button"
                aria-label={t("knowledgeCenter.playFrom", { time: clockTime(startMs) })}
                className="relative z-1 mr-1.5 inline-flex h-5 items-center gap-1 rounded-full bg-accent-soft px-2 align-middle text-xs font-medium text-accent-ink tabular-nums hover:bg-fill-strong"
                onClick={() => onPlay(startMs)}
              >
                <Play aria-hidden="true" className="size-2.5 fill-current" />
                {clockTime(startMs)}
              </button>
            )}
            <Marked text={hit.excerpt} />
          </p>
        )}
        <p className="mt-0.5 flex items-center gap-2 text-sm text-muted">
          <span className="truncate">{placeOf(document)}</span>
          <RelativeTime value={document.updatedAt} className="shrink-0" />
          <KnowledgeStatusBadge document={document} />
        </p>
      </div>
    </div>
  );
}
