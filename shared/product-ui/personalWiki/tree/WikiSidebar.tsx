/*
 * Draws the side panel of an open wiki: a header, a search field, the tree or the search results,
 * and the lines below them. Both views are turned into the same kind of rows, with a map from row
 * id to entry, so that one set of handlers serves them. What is selected, expanded or chosen
 * belongs to the parent and changes through callbacks; the panel itself keeps the search text, the
 * open context menu and the last selection it has seen. While entries are being chosen, opening a
 * row marks it instead.
 */
import Copy from "lucide-react/icons/copy";
import ExternalLink from "lucide-react/icons/external-link";
import FilePlus from "lucide-react/icons/file-plus";
import FolderPlus from "lucide-react/icons/folder-plus";
import FolderSearch from "lucide-react/icons/folder-search";
import ListChecks from "lucide-react/icons/list-checks";
import PanelTop from "lucide-react/icons/panel-top";
import Pencil from "lucide-react/icons/pencil";
import RefreshCw from "lucide-react/icons/refresh-cw";
import Trash from "lucide-react/icons/trash-2";
import { memo, useRef, useState, type ReactNode, type RefObject } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { ErrorState, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { useSearchWords, type GivenSearch } from "../../components/forms/useSearchWords.ts";
import { FileTree, type FileTreeHandle, type FileTreeRow } from "../../components/lists/FileTree.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuVirtualTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { OpenWiki } from "../context.ts";
import { foldersAbove, wikiEntryTitle, wikiFolderText } from "../entries.ts";
import { personalWikiIndexErrorKey } from "../errors.ts";
import type { PersonalWikiEntry, PersonalWikiIndexStatus } from "../types.ts";
import { LostNotes } from "./LostNotes.tsx";
import { GarbledNames, StatusLine } from "./StatusLine.tsx";
import { useWikiTree } from "./useWikiTree.ts";

/**
 * What the panel asks of its owner. The panel doesn't change files itself; the header, the rows,
 * the context menu and the lost notes all end in one of these.
 */
export interface WikiEntryActions {
  readonly open: (entry: PersonalWikiEntry, inNewTab: boolean) => void;
  /** For a text whose file is gone. */
  readonly openDraft: (path: string) => void;
  /** The note that is being opened is to be typed into. */
  readonly focusText: () => void;
  /**
   * The header gives no folder, a context menu gives the folder it was opened on or in, and the
   * empty state gives an empty path.
   */
  readonly createNote: (folder?: string) => void;
  readonly createFolder: (folder?: string) => void;
  readonly rename: (entry: PersonalWikiEntry) => void;
  readonly openExternally: (entry: PersonalWikiEntry) => void;
  readonly reveal: (entry: PersonalWikiEntry) => void;
  /**
   * Takes a list, so that one call covers a single row as well as everything chosen.
   */
  readonly remove: (entries: readonly PersonalWikiEntry[]) => void;
  readonly refresh: () => void;
  readonly openCopies: () => void;
}

interface WikiSidebarProps {
  readonly repositoryMenu: ReactNode;
  /**
   * Without it, neither the index line nor the one for garbled names is drawn.
   */
  readonly status: PersonalWikiIndexStatus | undefined;
  readonly onStatusChange: () => void;
  readonly actions: WikiEntryActions;
  readonly selectedPath: string | undefined;
  readonly expandedPaths: readonly string[];
  readonly onExpandedPathsChange: (paths: readonly string[]) => void;
  /** While several entries are being chosen. */
  readonly chosen: ReadonlyMap<string, PersonalWikiEntry> | undefined;
  /**
   * An empty map starts the choosing and undefined ends it, so the two must not be mixed up.
   */
  readonly onChosenChange: (chosen: ReadonlyMap<string, PersonalWikiEntry> | undefined) => void;
  readonly searchField: RefObject<HTMLDivElement | null>;
  readonly givenSearch: GivenSearch | undefined;
  readonly draftScope: string;
}

/**
 * False for a folder, which has no file type to show.
 */
const iconOf = ({ kind, name }: PersonalWikiEntry) =>
  kind === "FILE" && <ProductFileTypeIcon filename={name} size={15} />;

/**
 * Finds entries by name, in pages of 100 that are joined into one list. Blank text asks nothing,
 * and spaces around the words make no new search.
 */
function useSearch({ repositoryId, revision, query }: OpenWiki, search: string) {
  const text = search.trim();
  const [wanted, setWanted] = useState({ text, pages: 1 });
  // The page count holds only for the text it was asked for. After three pages of "plan", typing
  // "plans" starts again with one, without an effect to reset the state.
  const pages = wanted.text === text ? wanted.pages : 1;
  const found = useQuery({
    key: ["personalWiki", repositoryId, "search", text, revision, pages],
    enabled: text !== "",
    keepPrevious: true,
    async load() {
      // Every page up to the count is read afresh, because the count and the revision are in the
      // key. Two pages thus give up to 200 entries of the same revision's search, in page order.
      const read = await Promise.all(
        Array.from({ length: pages }, (_, index) =>
          query({ kind: "entries", search: text, page: index + 1, pageSize: 100 }),
        ),
      );
      return { entries: read.flatMap(({ entries }) => entries), total: read[0]?.total ?? 0 };
    },
  });
  // Stores the current text with the count, so that the larger count is taken for this text alone.
  return { ...found, showMore: () => setWanted({ text, pages: pages + 1 }) };
}

/**
 * The context menu of one row, placed at a point instead of a button. It is open for as long as it
 * is mounted, so the parent has to unmount it in onClose.
 */
function EntryMenu({
  entry,
  at,
  actions,
  onClose,
}: {
  readonly entry: PersonalWikiEntry;
  readonly at: { readonly x: number; readonly y: number };
  readonly actions: WikiEntryActions;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const isFolder = entry.kind === "DIRECTORY";
  // New entries go into a folder, but beside a file: for a file in "plans", the new note is made
  // in "plans" too.
  const folder = isFolder ? entry.path : entry.parentPath;
  return (
    <DropdownMenu open onOpenChange={(isOpen) => isOpen || onClose()}>
      <DropdownMenuVirtualTrigger {...at} />
      <DropdownMenuContent align="start">
        {!isFolder && (
          <DropdownMenuItem icon={PanelTop} onSelect={() => actions.open(entry, true)}>
            {t("personalWiki.openInNewTab")}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem icon={FilePlus} onSelect={() => actions.createNote(folder)}>
          {t("personalWiki.newNote")}
        </DropdownMenuItem>
        <DropdownMenuItem icon={FolderPlus} onSelect={() => actions.createFolder(folder)}>
          {t("personalWiki.newFolder")}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem icon={Pencil} onSelect={() => actions.rename(entry)}>
          {t("common.rename")}
        </DropdownMenuItem>
        {!isFolder && (
          <DropdownMenuItem icon={ExternalLink} onSelect={() => actions.openExternally(entry)}>
            {t("personalWiki.openExternally")}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem icon={FolderSearch} onSelect={() => actions.reveal(entry)}>
          {t("personalWiki.reveal")}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem icon={Trash} dangerous onSelect={() => actions.remove([entry])}>
          {t("common.delete")}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface SidebarHeaderProps extends Pick<WikiSidebarProps, "repositoryMenu" | "actions" | "onChosenChange"> {
  /**
   * A boolean instead of the map, so that marking one more entry leaves this prop of the memoised
   * header unchanged. The menu item uses it to switch the choosing on or off.
   */
  readonly isChoosing: boolean;
}

/** The same for every note. */
const SidebarHeader = memo(function SidebarHeader({
  repositoryMenu,
  actions,
  isChoosing,
  onChosenChange,
}: SidebarHeaderProps) {
  const t = useTranslate();
  return (
    <div className="flex h-11 shrink-0 items-center gap-0.5 border-b border-line px-2">
      {repositoryMenu}
      <span className="grow" />
      <IconButton
        size="compact"
        icon={FilePlus}
        label={t("personalWiki.newNote")}
        aria-keyshortcuts="Alt+N"
        onClick={() => actions.createNote()}
      />
      <ActionMenu>
        <DropdownMenuItem icon={FolderPlus} onSelect={() => actions.createFolder()}>
          {t("personalWiki.newFolder")}
        </DropdownMenuItem>
        <DropdownMenuItem
          icon={ListChecks}
          onSelect={() => onChosenChange(isChoosing ? undefined : new Map())}
        >
          {t("personalWiki.selectSeveral")}
        </DropdownMenuItem>
        <DropdownMenuItem icon={RefreshCw} onSelect={actions.refresh}>
          {t("common.refresh")}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem icon={Copy} onSelect={actions.openCopies}>
          {t("personalWiki.copies")}
        </DropdownMenuItem>
      </ActionMenu>
    </div>
  );
});

/** The folders and files of the open wiki, and the search for one by its name. A note opens beside it. */
export const WikiSidebar = memo(function WikiSidebar(props: WikiSidebarProps & { readonly wiki: OpenWiki }) {
  const { wiki, actions, selectedPath, expandedPaths, onExpandedPathsChange, chosen, onChosenChange } = props;
  const [t, format] = [useTranslate(), useFormat()];
  const [search, setSearch] = useSearchWords(props.givenSearch, props.searchField);
  const [menu, setMenu] = useState<{ entry: PersonalWikiEntry; at: { x: number; y: number } }>();
  // Lets the search field hand the keyboard focus to the rows.
  const list = useRef<FileTreeHandle>(null);
  const tree = useWikiTree(wiki, expandedPaths);
  const found = useSearch(wiki, search);
  const isSearching = search.trim() !== "";
  // A new note, or one that a link has opened, is shown in its folder.
  const [shownPath, setShownPath] = useState(selectedPath);
  // State is set while rendering, so React renders again before anything of the old state is
  // shown. The path is stored first, which makes this condition false on the next pass and
  // prevents a loop.
  if (shownPath !== selectedPath) {
    setShownPath(selectedPath);
    // A selected path that is among the results keeps the search, so several results can be opened
    // one after another. Any other newly selected path ends it, since its row would not be in the
    // list.
    const isFound = found.data?.entries.some(({ path }) => path === selectedPath);
    if (isSearching && selectedPath !== undefined && !isFound) setSearch("");
  }

  const moreName = (count: number) => (
    <span className="text-accent-ink">{t("common.moreRows", { count: format.number(count) })}</span>
  );
  // Filled together with the rows on each render. The rows that only offer more are left out of
  // the map, so that renaming, deleting and the context menu pass over them.
  const entries = new Map<string, PersonalWikiEntry>();
  const rows: FileTreeRow[] = [];
  if (isSearching) {
    for (const entry of found.data?.entries ?? []) {
      entries.set(entry.path, entry);
      rows.push({
        id: entry.path,
        name: wikiEntryTitle(entry),
        depth: 0,
        icon: iconOf(entry),
        detail: wikiFolderText(entry.path),
        title: entry.path,
      });
    }
    // Counted before the extra row is added: a total of 250 with 100 rows loaded leaves 150 to
    // announce.
    const hidden = (found.data?.total ?? 0) - rows.length;
    if (hidden > 0) rows.push({ id: "\0", name: moreName(hidden), depth: 0 });
  } else {
    const expanded = new Set(expandedPaths);
    for (const item of tree.items ?? []) {
      // The tree's items are of two kinds: entries, and places where a folder has more children
      // than are listed.
      if ("hiddenIn" in item) {
        // The folder's path with a NUL at its end can't clash with the row of the folder itself,
        // and open() gets the path back from it.
        rows.push({ id: `${item.hiddenIn}\0`, name: moreName(item.count), depth: item.depth });
        continue;
      }
      const { entry, depth } = item;
      entries.set(entry.path, entry);
      // Only folders get a value for isExpanded; undefined tells a file apart from a closed
      // folder.
      rows.push({
        id: entry.path,
        name: wikiEntryTitle(entry),
        depth,
        isExpanded: entry.kind === "DIRECTORY" ? expanded.has(entry.path) : undefined,
        icon: iconOf(entry),
        title: entry.name,
      });
    }
  }

  // Closing takes out this path alone. The paths of open folders inside it stay in the list.
  function toggle(path: string): void {
    const isOpen = expandedPaths.includes(path);
    onExpandedPathsChange(isOpen ? expandedPaths.filter((each) => each !== path) : [...expandedPaths, path]);
  }

  // Handles every row that is opened, and the order of its tests matters: rows that offer more
  // come first as they have no entry, and choosing comes before the kind, so that folders can be
  // marked too.
  function open(id: string, inNewTab: boolean): void {
    // For a tree row "plans\0" the last character is cut off and "plans" is asked for more; in a
    // search, the next page is added.
    if (id.endsWith("\0")) return isSearching ? found.showMore() : tree.showMore(id.slice(0, -1));
    const entry = entries.get(id);
    if (!entry) return;
    if (chosen) {
      // Works on a copy, as the map belongs to the parent. Deleting returns false for a path that
      // isn't in it, which is then added, so opening a row twice restores the choice. An emptied
      // map still means choosing.
      const next = new Map(chosen);
      if (!next.delete(id)) next.set(id, entry);
      onChosenChange(next);
    } else if (entry.kind !== "DIRECTORY") actions.open(entry, inNewTab);
    else if (isSearching) {
      // A folder found by search is shown in the tree, so every folder above it has to be open as
      // well. The set drops those that already were.
      onExpandedPathsChange([...new Set([...expandedPaths, ...foldersAbove(id), id])]);
      setSearch("");
    } else toggle(id);
  }

  // Turns a handler for entries into one for row ids, which does nothing for an id without an
  // entry.
  const withEntry = (run: (entry: PersonalWikiEntry) => void) => (id: string) => {
    const entry = entries.get(id);
    if (entry) run(entry);
  };

  function content() {
    // Loading and failure take the whole place only while there are no items, so a tree that is
    // already there stays visible when an error comes. A search goes past this, as it has its own
    // query.
    if (!isSearching && !tree.items)
      return tree.error === undefined ? (
        <div className="px-3">
          <LoadingState />
        </div>
      ) : (
        <ErrorState
          message={t(personalWikiIndexErrorKey(tree.error, "personalWiki.indexQueryFailed"))}
          onRetry={actions.refresh}
        />
      );
    // A search that is still pending leaves the place blank, so that it doesn't claim for a moment
    // that nothing was found.
    if (rows.length === 0 && isSearching)
      return found.isPending ? (
        <div className="grow" />
      ) : (
        <p className="grow px-4 py-6 text-center text-balance text-muted">{t("personalWiki.searchEmpty")}</p>
      );
    // Reached only once the tree has loaded without a single row, so the invitation to write a
    // first note can't show up during loading.
    if (rows.length === 0)
      return (
        <EmptyState
          icon={FilePlus}
          title={t("personalWiki.emptyRepository")}
          action={<Button onClick={() => actions.createNote("")}>{t("personalWiki.newNote")}</Button>}
        />
      );
    // Deleting from a row takes all chosen entries if there are some, even when that row isn't one
    // of them; otherwise it takes the row's own entry.
    return (
      <FileTree
        aria-label={t("personalWiki.files")}
        handle={list}
        rows={rows}
        selectedId={selectedPath}
        checkedIds={chosen && new Set(chosen.keys())}
        onOpen={open}
        onToggle={toggle}
        onRename={withEntry(actions.rename)}
        onDelete={withEntry((entry) => actions.remove(chosen?.size ? [...chosen.values()] : [entry]))}
        onMenu={(id, at) => withEntry((entry) => setMenu({ entry, at }))(id)}
      />
    );
  }

  return (
    <section aria-label={t("personalWiki.files")} className="flex min-h-0 grow flex-col">
      <SidebarHeader
        repositoryMenu={props.repositoryMenu}
        actions={actions}
        isChoosing={chosen !== undefined}
        onChosenChange={onChosenChange}
      />
      <div ref={props.searchField} className="shrink-0 p-2">
        <SearchField
          className="w-full"
          placeholder={t("personalWiki.searchByName")}
          aria-keyshortcuts="Control+P"
          value={search}
          onValueChange={setSearch}
          onKeyDown={(event) => {
            // The arrow moves on into the list. Enter opens the first result, but only during a
            // search, as the first row of the tree is not an answer to anything typed.
            if (event.key === "ArrowDown") list.current?.focus();
            else if (event.key === "Enter" && isSearching && rows[0]) {
              // Comes before the search is cleared, and Ctrl or Cmd asks for a new tab, as the
              // second argument.
              open(rows[0].id, event.ctrlKey || event.metaKey);
              actions.focusText();
              setSearch("");
            } else return;
            // Reached for the handled keys alone; others have returned above and keep their usual
            // effect in the field.
            event.preventDefault();
          }}
        />
      </div>
      {content()}
      {chosen && (
        <div className="flex shrink-0 items-center gap-1.5 border-t border-line px-3 py-2">
          <span className="grow text-sm text-muted">
            {t("common.selectedCount", { count: format.number(chosen.size) })}
          </span>
          <Button size="compact" tone="ghost" onClick={() => onChosenChange(undefined)}>
            {t("common.cancel")}
          </Button>
          <Button
            size="compact"
            tone="danger"
            disabled={chosen.size === 0}
            onClick={() => actions.remove([...chosen.values()])}
          >
            {t("common.delete")}
          </Button>
        </div>
      )}
      <LostNotes wiki={wiki} draftScope={props.draftScope} onOpen={actions.openDraft} />
      {props.status?.garbledNames && <GarbledNames count={props.status.garbledNames} />}
      {props.status && <StatusLine status={props.status} onChanged={props.onStatusChange} />}
      {menu && <EntryMenu {...menu} actions={actions} onClose={() => setMenu(undefined)} />}
    </section>
  );
});
