/*
 * Runs the search that the route describes, or lists favourites and recent documents when it
 * describes none, and opens one entry next to the list. Filters live in the route and change
 * through navigation, while the selection is local state stored with the filters it was made
 * under. The highlighted row, the loaded document, the favourite shortcut and the pane all follow
 * from that selection. Clicks, keys and work inside the pane change it through select.
 */
import { shortcutKey } from "@corvane/localization/keyboard.ts";
import FileText from "lucide-react/icons/file-text";
import Search from "lucide-react/icons/search";
import { useRef, useState, type KeyboardEvent } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView, ErrorState } from "../../components/feedback/AsyncView.tsx";
import { ChoiceState, EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { isComposing } from "../../components/forms/composition.ts";
import { SplitView } from "../../components/layout/SplitView.tsx";
import { useOwnWidth } from "../../components/layout/useOwnWidth.ts";
import { KeyHints } from "../../components/lists/KeyHints.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { useCursorQuery, type CursorQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { KNOWLEDGE_CONTENT, useKnowledge, useKnowledgeQuery } from "../context.ts";
import { useFavorite } from "../document/actions.ts";
import type { PlayStart } from "../document/Recording.tsx";
import { TextSkeleton } from "../document/PassageText.tsx";
import { useDocument } from "../document/useDocument.ts";
import { knowledgeErrors } from "../errors.ts";
import { countFilters, searchFiltersOf, searchRoute, type SearchFilters } from "./filters.ts";
import { foundRoute, ResultPane } from "./ResultPane.tsx";
import { ResultRow, type ResultEntry } from "./ResultRow.tsx";
import { SearchToolbar } from "./SearchToolbar.tsx";

const LIST_WIDTH = 372;
const BESIDE_FROM = 900;
const PAGE_SIZE = 30;
const ROW_HEIGHT = 100;

const ResultSkeleton = () =>
  Array.from({ length: 6 }, (_, index) => (
    <div key={index} className="grid gap-2 px-2.5 py-3.5">
      <Skeleton className="w-3/5" />
      <Skeleton className="w-full" />
      <Skeleton className="w-2/5" />
    </div>
  ));

/**
 * Session and total belong to a page of results, but the query hands out one flat list, so each
 * entry carries them along.
 */
interface FoundEntry extends ResultEntry {
  readonly searchSession: string;
  readonly total: number;
}

/**
 * The filters are part of the key, so each combination has its own results and pages. Disabled
 * while the home lists are shown, when there is nothing to search for.
 */
function useResults(filters: SearchFilters, enabled: boolean): CursorQuery<FoundEntry> {
  const { client } = useKnowledge();
  return useCursorQuery({
    // Results stay as they are while somebody reads them, whatever changes meanwhile.
    key: [KNOWLEDGE_CONTENT, "search", filters],
    enabled,
    // With 65 results, pages 1 and 2 each name a next page and page 3 ends the list, since 90 is
    // past the total.
    async load(page: number | undefined = 1) {
      const found = await client.api.searchKnowledge({ ...filters, page, pageSize: PAGE_SIZE });
      const { items, total, searchSession } = found;
      return {
        items: items.map((hit) => ({ document: hit.document, hit, searchSession, total })),
        nextCursor: page * PAGE_SIZE < total ? page + 1 : undefined,
      };
    },
  });
}

interface Selection {
  readonly id: string;
  /**
   * Set only by a row's play button. Selecting the same row by its title makes a selection without
   * it.
   */
  readonly start?: PlayStart;
}

interface EntryListProps {
  readonly entries: readonly ResultEntry[];
  readonly activeId: string | undefined;
  readonly onSelect: (selection: Selection) => void;
}

/**
 * Takes what all rows share first and returns the function for a single entry, which fits both the
 * virtual list and a plain map over the home groups.
 */
const renderEntry =
  ({ activeId, onSelect }: Omit<EntryListProps, "entries">) =>
  (entry: ResultEntry) => {
    const { id } = entry.document;
    return (
      <ResultRow
        key={id}
        entry={entry}
        isActive={id === activeId}
        onSelect={() => onSelect({ id })}
        onPlay={(atMs) => onSelect({ id, start: { atMs } })}
      />
    );
  };

/** Favourites and recent documents, before anything is searched. */
function useHomeEntries(enabled: boolean) {
  const home = useKnowledgeQuery({
    key: ["home"],
    load: ({ api }) => api.getKnowledgeHome(),
    enabled,
  });
  const favorites = (home.data?.favorites ?? []).map((document) => ({ document }));
  // A document in both lists is kept among the favourites only: favourites A, B and recent B, C
  // give A, B, C. Twice in the list, it would be highlighted twice, and stepping down from its
  // second row would go back to the one after its first.
  const recent = (home.data?.recent ?? [])
    .filter(({ id }) => !favorites.some((entry) => entry.document.id === id))
    .map((document) => ({ document }));
  return { home, favorites, recent };
}

/**
 * Looks at the element and its ancestors, so a click target nested in an editable area counts as
 * well. Without this check, typing an "s" would toggle a favourite.
 */
const isTyping = (target: EventTarget) =>
  (target as Element).closest("input, textarea, select, [contenteditable=true], [role=combobox]") !== null;

export function SearchTab() {
  const t = useTranslate();
  const { route, navigate, openDocument } = useKnowledge();
  const { element, width } = useOwnWidth();
  const list = useRef<HTMLDivElement>(null);
  const filters = searchFiltersOf(route);
  // A filter or a sort order alone makes a search, even without words; an empty query does not.
  const isSearching = Boolean(filters.query) || countFilters(filters) > 0 || filters.sort !== undefined;
  const results = useResults(filters, isSearching);
  // Enabled exactly when the search is not, so only one of the two queries is ever asked to load.
  const { home, favorites, recent } = useHomeEntries(!isSearching);
  const found = results.data ?? [];
  // In the order shown on screen, which stepping with the keys relies on.
  const entries: readonly ResultEntry[] = isSearching ? found : [...favorites, ...recent];

  // A new search starts with its first result; where there is no room for both, with the list.
  const searchKey = JSON.stringify(filters);
  // Three cases matter. No record, or one from other filters, means nothing was chosen yet and the
  // default applies. A record with a selection means that entry is open. A record for these
  // filters without a selection means it was closed, and it stays closed.
  const [chosen, setChosen] = useState<{ readonly searchKey: string; readonly selection?: Selection }>();
  const isNarrow = width < BESIDE_FROM;
  // Home lists never open anything by themselves, and neither does a narrow tab, where the result
  // would cover the list.
  const first = isSearching && !isNarrow ? entries[0]?.document : undefined;
  // The default is derived at each render and not stored, so it follows the first result and
  // disappears when the tab becomes narrow, unless keep has made it a choice.
  const selection = chosen?.searchKey === searchKey ? chosen.selection : first && { id: first.id };
  const select = (next: Selection | undefined) => setChosen({ searchKey, ...(next && { selection: next }) });

  /** Whoever works in a result has chosen it, also where there is room for one of both only. */
  const keep = () => selection && chosen?.searchKey !== searchKey && select(selection);

  // Undefined when the selected document is no longer among the loaded entries; the pane can still
  // show it from its own query, but without hit or marked words.
  const entry = entries.find(({ document }) => document.id === selection?.id);
  const opened = useDocument(selection?.id);
  const favorite = useFavorite(opened.data);

  // Without an id it takes the first row. The id is escaped because it becomes part of a selector,
  // where a quote would otherwise break the query. A row that is not in the page at the moment is
  // passed over without an error.
  const focusRow = (id: string | undefined) =>
    list.current
      ?.querySelector<HTMLElement>(
        id === undefined ? "[data-document]" : `[data-document="${CSS.escape(id)}"]`,
      )
      ?.focus();
  function move(step: number): void {
    const index = entries.findIndex(({ document }) => document.id === selection?.id);
    // With nothing selected, both directions start at the first entry. Past either end the lookup
    // gives undefined and the selection stays where it is; it does not wrap around.
    const next = entries[index === -1 ? 0 : index + step]?.document;
    if (!next) return;
    select({ id: next.id });
    // Focus has to travel with the selection, since Enter and the arrow keys look at the focused
    // element.
    focusRow(next.id);
  }
  function openInTab(): void {
    if (!entry) return;
    openDocument(foundRoute(entry.document, entry.hit), entry.document.title);
  }
  function close(): void {
    select(undefined);
    // The selection here is still the one of this render, so it names the row that was just
    // closed.
    focusRow(selection?.id);
  }
  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const { target, currentTarget } = event;
    const key = shortcutKey(event);
    // React passes events up through portals, so keys pressed in a dialog opened from the pane
    // arrive here although its elements lie outside this one. Those are left alone, as is typing
    // in a field.
    const isElsewhere = !currentTarget.contains(target as Node) || isTyping(target);
    // Combinations with Ctrl, Meta or Alt stay with the browser, and keys that belong to an
    // unfinished input composition are not shortcuts.
    if (isElsewhere || isComposing(event) || event.ctrlKey || event.metaKey || event.altKey) return;
    const isInList = list.current?.contains(target as Node) ?? false;
    // J and K work in the whole tab, the arrows only from within the list, so that they can still
    // scroll the opened document. Enter opens a tab only from the active row; on another row it is
    // not handled here, and the button's own click selects that row.
    if (key === "j" || (isInList && key === "ArrowDown")) move(1);
    else if (key === "k" || (isInList && key === "ArrowUp")) move(-1);
    else if (key === "s") favorite.toggle();
    else if (key === "Escape" && selection) close();
    else if (key === "Enter" && (target as Element).matches("[data-document][aria-current]")) openInTab();
    else return;
    // Reached only by keys that were handled, also when J or K has nowhere left to go.
    event.preventDefault();
  }

  const rows = { activeId: selection?.id, onSelect: select };
  // An empty group leaves out its heading as well.
  const group = (title: string, members: readonly ResultEntry[]) =>
    members.length > 0 && (
      <section aria-label={title} className="mb-3">
        <h2 className="px-2.5 pb-1 text-sm text-muted">{title}</h2>
        {members.map(renderEntry(rows))}
      </section>
    );
  // The loaded home data is an object with two lists, so whether it is empty is judged by the
  // merged entries.
  const homeLists = (
    <AsyncView
      query={home}
      errors={knowledgeErrors}
      skeleton={<ResultSkeleton />}
      isEmpty={() => entries.length === 0}
      empty={
        <EmptyState
          icon={Search}
          title={t("knowledgeCenter.searchEmpty")}
          description={t("knowledgeCenter.searchEmptyHint")}
        />
      }
    >
      {() => (
        <div className="min-h-0 grow overflow-y-auto">
          {group(t("knowledgeCenter.favorites"), favorites)}
          {group(t("knowledgeCenter.recent"), recent)}
        </div>
      )}
    </AsyncView>
  );
  // The button keeps the words and drops everything else, including the sort order. It appears
  // only when filters are set, as there would be nothing to clear otherwise.
  const noResults = (
    <EmptyState
      icon={Search}
      title={t("common.noResults")}
      action={
        countFilters(filters) > 0 && (
          <Button onClick={() => navigate(searchRoute({ query: filters.query }))}>
            {t("knowledgeCenter.clearFilters")}
          </Button>
        )
      }
    />
  );
  // The total is read from the first entry. The search key on the virtual list mounts it anew for
  // other filters, so a new search does not inherit the scroll position of the last one.
  const resultList = (
    <AsyncView query={results} errors={knowledgeErrors} skeleton={<ResultSkeleton />} empty={noResults}>
      {(items) => (
        <>
          <p role="status" className="shrink-0 px-2.5 pb-1.5 text-sm text-muted">
            {t("knowledgeCenter.resultCount", { count: items[0]?.total ?? 0 })}
          </p>
          <VirtualList
            key={searchKey}
            aria-label={t("knowledgeCenter.results")}
            items={items}
            itemKey={({ document }) => document.id}
            estimatedHeight={ROW_HEIGHT}
            footer={<LoadMore query={results} />}
          >
            {renderEntry(rows)}
          </VirtualList>
        </>
      )}
    </AsyncView>
  );
  // The ref surrounds whichever list is shown, so finding rows and telling list keys from pane
  // keys work for both.
  const start = (
    <div className="flex min-h-0 grow flex-col">
      <div ref={list} className="flex min-h-0 grow flex-col px-3 pt-3">
        {isSearching ? resultList : homeLists}
      </div>
      <KeyHints
        hints={[
          ["J K", t("knowledgeCenter.keys.move")],
          ["Enter", t("knowledgeCenter.openInTab")],
          ["S", t("knowledgeCenter.homeFavorite")],
        ]}
      />
    </div>
  );
  // The list already knows enough to begin with.
  const shown = opened.data ?? (opened.error === undefined ? entry?.document : undefined);
  // Loaded data wins, and until it arrives the list's own copy fills the pane. Without either
  // there is a skeleton, or after a failure an error with a retry, even if the list still has a
  // copy. Without a selection this is undefined, and the invitation to choose takes its place.
  const pane =
    selection &&
    (shown ? (
      <ResultPane
        key={shown.id}
        document={shown}
        hit={entry?.hit}
        query={filters.query ?? ""}
        searchSession={found[0]?.searchSession}
        favorite={favorite}
        start={selection.start}
        onClose={close}
      />
    ) : opened.error === undefined ? (
      <TextSkeleton />
    ) : (
      <ErrorState message={knowledgeErrors(opened.error, t)} onRetry={opened.refetch} />
    ));
  // Keys are heard on the outermost element, so shortcuts work from the list and the pane alike.
  // Focus or a press anywhere in the pane calls keep, which turns a result opened by default into
  // a chosen one before the tab can become narrow and hide it.
  return (
    <div ref={element} className="-mt-2 flex min-h-0 grow flex-col pt-3" onKeyDown={onKeyDown}>
      <SearchToolbar
        filters={filters}
        onChange={(next) => navigate(searchRoute(next))}
        isNarrow={isNarrow}
        onLeave={() => focusRow(selection?.id)}
      />
      <SplitView startWidth={LIST_WIDTH} start={start} narrow={isNarrow && (pane ? "detail" : "list")}>
        <div className="flex min-h-0 min-w-0 grow flex-col" onFocus={keep} onPointerDown={keep}>
          {pane ?? <ChoiceState icon={FileText} title={t("knowledgeCenter.choose")} />}
        </div>
      </SplitView>
    </div>
  );
}
