/*
 * Lists what has been collected for a brief as plain rows, for members without a model. One query
 * loads the materials while the tab is visible, and rowsOf turns to-dos, conversations, news and
 * files into a common row shape, in that order. Each row is then drawn as a link, a button or
 * plain text, depending on what it can open. Rows already loaded stay on the page when a later
 * load fails, with a line above them that offers to try again.
 */
import type { TodayBriefMaterials } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import { todayNewsLeadSentence } from "@corvane/client-sdk/todayHome/brief/newsText.ts";
import FileText from "lucide-react/icons/file-text";
import MessageSquare from "lucide-react/icons/message-square";
import Newspaper from "lucide-react/icons/newspaper";
import Stamp from "lucide-react/icons/stamp";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { SkeletonRows } from "../../components/feedback/Skeleton.tsx";
import { decorativeIcon, type Icon } from "../../components/icon.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { useTodayHome } from "../context.ts";
import { BRIEF_KEY } from "../keys.ts";
import type { TodayBriefSlot } from "../types.ts";

interface Row {
  /**
   * Serves as the React key in a list that mixes all kinds. A file joins its folder and relative
   * path, so the same relative path in two folders still makes two rows.
   */
  readonly id: string;
  readonly icon: Icon;
  readonly title: string;
  readonly note?: string | undefined;
  /**
   * Set for news only, and opened in a new tab. A row with an address becomes a link even if it
   * could also be opened here.
   */
  readonly url?: string;
  /**
   * Absent for files and for conversations that have an origin; without an address either, their
   * rows are plain text that can't be clicked.
   */
  readonly onOpen?: () => void;
}

/**
 * The limit for each kind, so four kinds make at most 16 rows and a long to-do list can't push the
 * news out.
 */
const EACH = 4;
/** What was collected changes slowly, and reading it again asks many sources. */
const STALE_MS = 15 * 60_000;
/** A note that has no room beside its title wraps out of sight, rather than leave both of them cut. */
const rowClass = "flex h-9 w-full flex-wrap gap-x-2.5 overflow-hidden text-left leading-9";

interface CollectedRowsProps {
  readonly source: TodayBriefSlot;
  /** What stands above asks for a model already. */
  readonly isIntroduced: boolean;
}

/** What a brief would be written from, for members without a model. */
export function CollectedRows({ source, isIntroduced }: CollectedRowsProps) {
  // The heading depends on isIntroduced: if the welcome stands above, only the collection is
  // named; otherwise the missing model is explained, with a button to set one up where the host
  // offers that.
  const t = useTranslate();
  const { openSection, onOpenConversation, onConfigureModels } = useTodayHome();
  // Data and error can both be set: a failed reload keeps the old rows and says that the update
  // failed, while a failed first load says that the sources are out of reach.
  const { data, error, refetch } = useQuery({
    key: [...BRIEF_KEY, "collected"],
    enabled: useDocumentTabVisible(),
    staleMs: STALE_MS,
    load: source.loadCollected,
  });
  // Kinds that weren't collected default to empty lists; conversations are always expected. The
  // one with the partner is filtered out before the cut, so it doesn't use up one of the four
  // places.
  const rowsOf = ({
    externalTodoItems = [],
    conversations,
    news = [],
    files = [],
    partnerName,
  }: TodayBriefMaterials): Row[] => [
    ...externalTodoItems.slice(0, EACH).map(({ id, title, nodeName }) => ({
      id,
      icon: Stamp,
      title,
      note: nodeName,
      onOpen: () => openSection("unified"),
    })),
    // That with the companion stands beside the page.
    ...conversations
      .filter(({ title }) => title !== partnerName)
      .slice(0, EACH)
      .map(({ id, title, origin }) => ({
        id,
        icon: MessageSquare,
        title,
        note: origin,
        ...(origin === undefined && { onOpen: () => onOpenConversation(id) }),
      })),
    ...news.slice(0, EACH).map((item) => ({
      id: item.id,
      icon: Newspaper,
      title: item.title,
      note: todayNewsLeadSentence(item) ?? item.publisher,
      url: item.url,
    })),
    ...files.slice(0, EACH).map(({ name, relativePath, folder }) => ({
      id: `${folder}/${relativePath}`,
      icon: FileText,
      title: name,
    })),
  ];
  // Stays undefined until the first load succeeds, which tells "still loading" (skeleton) from
  // "nothing collected" (an empty list).
  const rows = data && rowsOf(data);
  return (
    <section data-slot="brief-collected" aria-labelledby="today-collected">
      <h2 id="today-collected" className="font-semibold">
        {t(isIntroduced ? "todayBrief.collected" : "todayBrief.noModel")}
      </h2>
      {!isIntroduced && (
        <p className="text-sm text-muted">
          {t("todayBrief.noModelHint")}{" "}
          {onConfigureModels && (
            <TextButton onClick={onConfigureModels}>{t("todayHome.start.model")}</TextButton>
          )}
        </p>
      )}
      {!rows && error === undefined && <SkeletonRows count={4} className="h-9" />}
      {error !== undefined && (
        <p role="status" className="py-1 text-sm text-warning-ink">
          {t(data ? "todayHome.waiting.failed" : "todayHome.waiting.outOfReach")} ·{" "}
          <TextButton onClick={refetch}>{t("common.retry")}</TextButton>
        </p>
      )}
      <ul className="mt-2">
        {rows?.map(({ id, icon, title, note, url, onOpen }) => {
          // Built once and shared by the three kinds of row, so they look alike and differ only in
          // what a click does.
          const content = (
            <>
              <span className="flex h-9 max-w-full items-center gap-2.5">
                {decorativeIcon(icon, "text-muted")}
                <span className="truncate" title={title}>
                  {title}
                </span>
              </span>
              {note && <span className="h-9 min-w-32 flex-1 truncate text-sm/9 text-muted">{note}</span>}
            </>
          );
          return (
            <li key={id}>
              {url ? (
                <a
                  href={url}
                  target="_blank"
                  rel="noreferrer"
                  data-home-item=""
                  className={`${rowClass} hover:text-accent-ink`}
                >
                  {content}
                </a>
              ) : onOpen ? (
                <button
                  type="button"
                  data-home-item=""
                  className={`${rowClass} rounded-sm hover:text-accent-ink`}
                  onClick={onOpen}
                >
                  {content}
                </button>
              ) : (
                <div className={rowClass}>{content}</div>
              )}
            </li>
          );
        })}
      </ul>
    </section>
  );
}
