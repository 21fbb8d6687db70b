/*
 * Lays out an opened wiki: the tree, the tabs, one note, file or graph, and the links panel. The
 * active tab gives the path, and the page's `document` follows it with a delay; from the two the
 * component works out which note session belongs on screen. A path without a session is looked up
 * in the wiki, and the answer decides between a preview, a message and a new draft. `content` then
 * picks the first view that fits. The width of the component itself, not of the window, decides
 * whether tree and links stand beside the note or lie over it.
 */
import BookPlus from "lucide-react/icons/book-plus";
import FileQuestion from "lucide-react/icons/file-question-mark";
import FileText from "lucide-react/icons/file-text";
import Link from "lucide-react/icons/link-2";
import Network from "lucide-react/icons/waypoints";
import PanelLeft from "lucide-react/icons/panel-left";
import Plus from "lucide-react/icons/plus";
import { useEffect, useEffectEvent, useMemo, useRef, useState, type ReactNode } from "react";
import { isMarkdownPath, MAX_NOTE_BYTES } from "@corvane/client-sdk/personalWiki/paths.ts";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { LoadingState } from "../components/feedback/AsyncView.tsx";
import { DocumentTabs } from "../components/layout/DocumentTabs.tsx";
import { SplitView } from "../components/layout/SplitView.tsx";
import { useOwnWidth } from "../components/layout/useOwnWidth.ts";
import { shortcutName } from "../components/text/shortcutName.ts";
import { useQuery } from "../data/useQuery.ts";
import { useStableCallback, useStableCallbacks } from "../data/useStableCallback.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { lazyScreen } from "../start/lazyScreen.tsx";
import { OpenWikiContext, type OpenWiki } from "./context.ts";
import { foldersAbove } from "./entries.ts";
import { LinksPanel } from "./graph/LinksPanel.tsx";
import { NoteBar } from "./notes/NoteBar.tsx";
import { NotePane, useNotePath, type NoteMode } from "./notes/NotePane.tsx";
import { useShownSession } from "./notes/useShownSession.ts";
import { useWikiDocuments } from "./notes/useWikiDocuments.ts";
import { PersonalWikiEmptyState } from "./PersonalWikiEmptyState.tsx";
import { PersonalWikiFilePreview } from "./reading/PersonalWikiFilePreview.tsx";
import { useRepositoryActions } from "./dialogs/useRepositoryActions.tsx";
import type { PersonalWikiPageProps } from "./screen.ts";
import { useEntryActions } from "./tree/useEntryActions.tsx";
import { WikiSidebar } from "./tree/WikiSidebar.tsx";
import { isExternalDocument, type PersonalWikiIndexStatus } from "./types.ts";
import { useShortcuts } from "./useShortcuts.ts";
import { NoteModeControl } from "./WikiDocumentWindow.tsx";

/**
 * The graph's module is imported dynamically, so it isn't part of what the workspace loads up
 * front.
 */
const WikiGraph = lazyScreen(async () => (await import("./graph/WikiGraph.tsx")).WikiGraph, <LoadingState />);

const LINKS_BESIDE_FROM = 900;
/**
 * Both limits are widths in pixels and count from the value itself. At 700 the tree stands beside
 * the note, but the links lie over it; at 639 the tree becomes a drawer too.
 */
const TREE_BESIDE_FROM = 640;

interface WikiWorkspaceProps extends PersonalWikiPageProps {
  readonly wiki: OpenWiki;
  readonly status: PersonalWikiIndexStatus | undefined;
  readonly refetchStatus: () => void;
}

/** An opened folder of notes: its tree, the open notes, and the links between them. */
export function WikiWorkspace(props: WikiWorkspaceProps) {
  const { wiki, document, loadingDocument, selectedPath, status } = props;
  const t = useTranslate();
  const documents = useWikiDocuments(props, wiki);
  const repositories = useRepositoryActions(props);
  const entries = useEntryActions(props, documents);
  const { element, width } = useOwnWidth();
  const [mode, setMode] = useState<NoteMode>("edit");
  // Undefined until the user toggles the links; until then the width decides.
  const [wantsLinks, setWantsLinks] = useState<boolean>();
  const [givenSearch, setGivenSearch] = useState(props.givenSearch);
  // Only matters while the tree is a drawer. A search that is given from the start opens it, so
  // that its results can be seen.
  const [isTreeOpen, setTreeOpen] = useState(givenSearch !== undefined);
  // Compared while rendering, so React starts over with the new search before anything is painted.
  // Remembering the value first ends the comparison; without that, this would render forever. A
  // search that is cleared is taken over but doesn't open the drawer.
  if (props.givenSearch !== givenSearch) {
    setGivenSearch(props.givenSearch);
    if (props.givenSearch) setTreeOpen(true);
  }
  const searchField = useRef<HTMLDivElement>(null);
  // The spread comes first, so the two methods below replace those of `entries.actions`. Sidebar,
  // shortcuts and buttons have to use this object, or the drawer and the mode wouldn't follow.
  const actions = useStableCallbacks({
    ...entries.actions,
    open(...opened: Parameters<typeof entries.actions.open>) {
      // Also a change to the same value would have all effects run before the note shows.
      if (isTreeOpen) setTreeOpen(false);
      entries.actions.open(...opened);
    },
    createNote(folder?: string) {
      // What is typed next is meant for the note.
      setMode("edit");
      entries.actions.createNote(folder);
    },
  });
  const refetchStatus = useStableCallback(props.refetchStatus);

  const { activeTab, sessions, view } = documents;
  const isExternal = document !== undefined && isExternalDocument(document);
  // A document from outside has no path in this wiki. Undefined here also turns off the lookup,
  // the links panel and the selection in the tree.
  const path = isExternal ? undefined : activeTab?.path;
  // After a change of tab, `document` may still be the one of the tab before. With the tab on
  // `b.md` and the document on `a.md` this is false, and the wrong text isn't opened.
  const isLoaded = document !== undefined && (isExternal || document.path === path);
  // A session this path already had, so returning to a tab doesn't have to wait for its document.
  const earlier = path === undefined ? undefined : sessions.find(wiki.repositoryId, path);
  const movedTo = useNotePath(earlier);
  // The session knows its note under another path than the tab does, as after a rename.
  const isMoved = movedTo !== undefined && movedTo !== path;
  // While the tab lags behind a move, the session that moved is kept. Opening the loaded document
  // then would start one under the old path.
  const known = isLoaded && !isMoved ? sessions.open(document) : earlier;
  const follow = useEffectEvent(documents.follow);
  useEffect(() => {
    // Brings the tab to the new path. On the next render the paths agree and `isMoved` is false
    // again.
    if (path !== undefined && isMoved) follow(path, movedTo);
  }, [path, isMoved, movedTo]);
  useEffect(() => {
    // Held back during a move for the same reason: the document still belongs to the old path.
    if (isLoaded && !isMoved) known?.offer(document);
  }, [isLoaded, isMoved, document, known]);
  // A note counts as being read while it loads, and also before that, while the page's
  // `selectedPath` hasn't caught up with the tab. Otherwise the lookup below would start too
  // early.
  const isReading = path !== undefined && isMarkdownPath(path) && (loadingDocument || path !== selectedPath);
  // Neither open nor on its way: a file that isn't Markdown, or a note that couldn't be had as a
  // document.
  const isUnknown = path !== undefined && !known && !isReading;
  // The revision is part of the key, so a change in the wiki asks again whether the entry exists.
  const found = useQuery({
    key: ["personalWiki", wiki.repositoryId, "entry", path, wiki.revision],
    enabled: isUnknown,
    // At most one entry matters; an empty result gives undefined, which `isGone` relies on.
    load: async () => (await wiki.query({ kind: "entry", path: path ?? "" })).entries[0],
  });
  // Whatever else changes in the wiki, a film that is shown plays on.
  const [lastFound, setLastFound] = useState(found.data);
  if (found.data && found.data !== lastFound) setLastFound(found.data);
  // While the lookup for a new revision is pending, the entry found before stands in, so the
  // preview isn't taken down and built again. The path has to match, or a new tab would briefly
  // show the file of the last one.
  const entry = found.data ?? (found.isPending && lastFound?.path === path ? lastFound : undefined);
  // Gone only if the lookup has finished without an error and found nothing. An error proves
  // nothing about the entry, so it must not lead to a draft.
  const isGone = isUnknown && !found.isPending && found.error === undefined && !found.data;
  // A path with nothing behind it becomes a draft under that path, for example when a link leads
  // to a note that doesn't exist yet.
  const session = known ?? (isGone ? sessions.openDraft(wiki.repositoryId, path) : undefined);
  const shown = useShownSession(session, isReading, sessions.find);

  // A note that was opened by a link or by the search is shown in its folder.
  const reveal = useEffectEvent((shown: string) => {
    // Reads the latest expanded folders, yet as an effect event it doesn't make the effect depend
    // on them.
    const folders = foldersAbove(shown).filter((folder) => !props.expandedPaths.includes(folder));
    // Nothing is reported if all the folders are open already.
    if (folders.length > 0) props.onExpandedPathsChange([...props.expandedPaths, ...folders]);
  });
  // Runs on a new path only. If it also followed the expanded folders, a folder closed by hand
  // around the open note would open again at once.
  useEffect(() => {
    if (path !== undefined) reveal(path);
  }, [path]);

  const isTreeBeside = width >= TREE_BESIDE_FROM;
  // A choice by the user, even false, goes before the width, hence `??` and not `||`. The panel
  // needs a path and stays away in the graph view.
  const areLinksShown = view === "file" && path !== undefined && (wantsLinks ?? width >= LINKS_BESIDE_FROM);
  const toggleMode = () => setMode(mode === "edit" ? "read" : "edit");
  // Stores the opposite of what is on screen, so the first toggle works whether the width had
  // shown the panel or not.
  const toggleLinks = () => setWantsLinks(!areLinksShown);
  const toggleGraph = () => documents.setView(view === "graph" ? "file" : "graph");
  const bar = useStableCallbacks({
    newTab: documents.openNewTab,
    selectTab: (id: string) => {
      // The tab strip only knows ids. One that is no longer among the tabs is ignored.
      const tab = documents.tabs.find((each) => each.id === id);
      if (tab) documents.activateDocumentTab(tab);
    },
    closeTab: documents.closeDocumentTab,
    toggleLinks,
    toggleGraph,
  });
  // Kept until the tabs or the language function change, so other renders pass the strip the same
  // array. A tab without a title gets the name of a new tab.
  const tabs = useMemo(
    () => documents.tabs.map(({ id, title }) => ({ id, title: title || t("personalWiki.newTab") })),
    [documents.tabs, t],
  );
  useShortcuts({
    "mod+p": () => {
      setTreeOpen(true);
      // In a narrow layout the search field exists only once the drawer has rendered, so focusing
      // waits for the next frame. If there is still no field, nothing happens.
      requestAnimationFrame(() => searchField.current?.querySelector("input")?.focus());
    },
    "mod+e": toggleMode,
    "mod+s": () => void session?.save(),
    "mod+shift+w": () => activeTab && documents.closeDocumentTab(activeTab.id),
    "mod+shift+b": toggleLinks,
    "mod+shift+g": toggleGraph,
    "alt+n": () => actions.createNote(),
    "alt+arrowleft": documents.back,
    "alt+arrowright": documents.forward,
  });

  // The order of the checks is part of the result: each one relies on those before it having
  // failed.
  function content(): ReactNode {
    if (view === "graph") return <WikiGraph wiki={wiki} path={activeTab?.path} onOpen={documents.openPath} />;
    // Has to come before the check for a missing path, since a document from outside has a session
    // but no path.
    if (shown)
      return (
        <>
          <NoteBar
            path={shown.document.path}
            session={shown}
            back={documents.back}
            forward={documents.forward}
          />
          <NotePane
            key={shown.id}
            session={shown}
            mode={mode}
            takesFocus={documents.takesFocus}
            onFollow={documents.followLink}
            onSaveCopy={props.onSaveCopy}
            onSaveAsNewNote={documents.saveAsNewNote}
          />
        </>
      );
    // No tab with a path and no document: a hint at how to find or add a note.
    if (path === undefined)
      return (
        <PersonalWikiEmptyState
          icon={FileText}
          message={t("personalWiki.chooseNote")}
          description={t("personalWiki.chooseNoteHint", {
            find: shortcutName("Ctrl+P"),
            add: shortcutName("Alt+N"),
          })}
        >
          <Button onClick={() => actions.createNote()}>{t("personalWiki.newNote")}</Button>
        </PersonalWikiEmptyState>
      );
    // Comes before the loading state, so an entry that stands in during a new lookup keeps its
    // preview.
    if (entry?.kind === "FILE")
      return (
        <>
          <NoteBar path={path} session={undefined} back={documents.back} forward={documents.forward} />
          <PersonalWikiFilePreview
            entry={entry}
            loader={wiki.loadPreview}
            onOpen={() => actions.openExternally(entry)}
          />
        </>
      );
    // Covers all three waits: for the document, for the lookup, and for the page to take over the
    // tab's path.
    if (loadingDocument || (found.isPending && !entry) || path !== selectedPath)
      return (
        <div className="mx-auto w-full max-w-180 px-6 pt-12">
          <LoadingState />
        </div>
      );
    // A failed lookup ends here, because it leaves no entry and doesn't count as gone.
    if (!entry)
      return <PersonalWikiEmptyState icon={FileQuestion} message={t("personalWiki.documentUnavailable")} />;
    // From here on there is an entry that isn't a `FILE` but couldn't be opened as a note; its
    // size decides what is shown.
    const openOutside = () => actions.openExternally(entry);
    const openButton = <Button onClick={openOutside}>{t("personalWiki.openExternally")}</Button>;
    // In another encoding, which a save would change.
    if (entry.size <= MAX_NOTE_BYTES)
      return (
        <>
          <NoteBar path={path} session={undefined} back={documents.back} forward={documents.forward} />
          <Alert tone="info" className="m-3 mb-1" action={openButton}>
            {t("personalWiki.documentReadOnly")}
          </Alert>
          <PersonalWikiFilePreview entry={entry} loader={wiki.loadPreview} onOpen={openOutside} />
        </>
      );
    // Above `MAX_NOTE_BYTES` there is no preview, only the way to open it outside. A note of
    // exactly that size still gets one.
    return (
      <PersonalWikiEmptyState
        icon={FileQuestion}
        message={t("personalWiki.documentUnreadable")}
        description={t("personalWiki.documentUnreadableReason")}
      >
        {openButton}
      </PersonalWikiEmptyState>
    );
  }

  // Built once and placed either beside the note or in the drawer, never in both. Crossing
  // `TREE_BESIDE_FROM` moves it to another parent, so React mounts it again and state held inside
  // it is lost; what has to last is passed in.
  const sidebar = (
    <WikiSidebar
      wiki={wiki}
      repositoryMenu={repositories.menu}
      status={status}
      onStatusChange={refetchStatus}
      actions={actions}
      selectedPath={path}
      expandedPaths={props.expandedPaths}
      onExpandedPathsChange={props.onExpandedPathsChange}
      chosen={entries.chosen}
      onChosenChange={entries.setChosen}
      searchField={searchField}
      givenSearch={givenSearch}
      draftScope={props.draftScope}
    />
  );
  const { onAddDocumentToWiki } = props;
  // Everything to the right of the tree. The links panel shares a `relative` container with the
  // content, so when it lies over the note it stays below the bar of tabs.
  const pane = (
    <div className="flex min-h-0 min-w-0 grow flex-col">
      <div className="flex h-11 shrink-0 items-center gap-1 border-b border-line pr-2">
        {!isTreeBeside && (
          <IconButton
            size="compact"
            icon={PanelLeft}
            label={t("personalWiki.files")}
            aria-expanded={isTreeOpen}
            className="ml-2"
            onClick={() => setTreeOpen(!isTreeOpen)}
          />
        )}
        <DocumentTabs
          aria-label={t("personalWiki.openNotes")}
          tabs={tabs}
          activeId={activeTab?.id}
          onSelect={bar.selectTab}
          onClose={bar.closeTab}
        />
        <IconButton size="compact" icon={Plus} label={t("personalWiki.newTab")} onClick={bar.newTab} />
        <span className="grow" />
        {isExternal && session && onAddDocumentToWiki && (
          <Button
            size="compact"
            icon={BookPlus}
            onClick={() => onAddDocumentToWiki(session.document, session.editor.text)}
          >
            {t("personalWiki.addToWiki")}
          </Button>
        )}
        <NoteModeControl mode={mode} onModeChange={setMode} />
        <IconButton
          icon={Link}
          label={t("personalWiki.links")}
          aria-pressed={areLinksShown}
          aria-keyshortcuts="Control+Shift+B"
          onClick={bar.toggleLinks}
        />
        <IconButton
          icon={Network}
          label={t("personalWiki.graph")}
          aria-pressed={view === "graph"}
          aria-keyshortcuts="Control+Shift+G"
          onClick={bar.toggleGraph}
        />
      </div>
      <div className="relative flex min-h-0 grow">
        <div className="flex min-h-0 min-w-0 grow flex-col">{content()}</div>
        {areLinksShown && (
          <aside
            aria-label={t("personalWiki.links")}
            className={
              width >= LINKS_BESIDE_FROM
                ? "flex w-58 shrink-0 flex-col border-l border-line"
                : "absolute inset-y-0 right-0 z-10 flex w-58 flex-col border-l border-line bg-raised shadow-overlay"
            }
          >
            <LinksPanel
              wiki={wiki}
              path={path}
              isIncomplete={status !== undefined && status.state !== "READY"}
              onOpen={documents.openPath}
            />
          </aside>
        )}
      </div>
    </div>
  );
  // The dialogs stand outside the measured element but inside the context, so they can still reach
  // the open wiki.
  return (
    <OpenWikiContext value={wiki}>
      <div ref={element} data-slot="personal-wiki" className="relative flex size-full min-h-0 bg-surface">
        <SplitView start={isTreeBeside && sidebar} startWidth={240} narrow={!isTreeBeside && "detail"}>
          {pane}
        </SplitView>
        {!isTreeBeside && isTreeOpen && (
          <div className="absolute inset-y-0 left-0 z-20 mt-11 flex w-64 flex-col border-r border-line bg-raised shadow-overlay">
            {sidebar}
          </div>
        )}
      </div>
      {entries.dialog}
      {repositories.dialog}
    </OpenWikiContext>
  );
}
