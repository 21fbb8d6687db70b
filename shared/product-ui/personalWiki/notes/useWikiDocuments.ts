import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { parentOfWikiPath } from "@corvane/client-sdk/personalWiki/paths.ts";
import { useRef, useState } from "react";
import type { WikiName } from "../../components/text/editor/wikiLinks.ts";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { isMailLink } from "../../components/text/MailAddress.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { OpenWiki } from "../context.ts";
import { isWikiPreviewableFile, wikiEntryTitle, wikiFolderText, wikiPathTitle } from "../entries.ts";
import type { PersonalWikiPageProps } from "../screen.ts";
import { isExternalDocument, type PersonalWikiEntry, type WikiDocument } from "../types.ts";
import { useGuardedAction } from "../useGuardedAction.ts";
import type { NoteSession } from "./noteSession.ts";
import { useNoteSessions } from "./useNoteSessions.ts";
import {
  addWikiTab,
  initialWikiTabs,
  moveInTabs,
  removeWikiTab,
  showInTab,
  type WikiDocumentTab,
} from "./tabs.ts";

const PAGE_SIZE = 100;
/** A folder with more notes is not searched for one that has gone. */
const SEARCHED_PAGES = 10;

/** The open documents: their tabs, the way back and forward, and the links between them. */
export function useWikiDocuments(props: PersonalWikiPageProps, wiki: OpenWiki | undefined) {
  const { snapshot, selectedPath, onSelectEntry, onOpenFile, onOpenDocumentLink, onQueryRepository } = props;
  const [t, confirm, guard] = [useTranslate(), useConfirm(), useGuardedAction()];
  const repositoryId = snapshot.activeRepositoryId;
  const [state, setState] = useState(initialWikiTabs);
  const [view, setView] = useState<"file" | "graph">("file");
  const takesFocus = useRef(false);
  const [list, setList] = useState<{ readonly paths: readonly string[]; readonly position: number }>({
    paths: [],
    position: -1,
  });

  /** Where its file is since another program or desktop has given it another name, by which it stays the same. */
  async function findRenamed(document: WikiDocument, { query }: OpenWiki): Promise<string | undefined> {
    const { path, modifiedAt, size, bodyMarkdown } = document;
    for (let page = 1; page <= SEARCHED_PAGES; page += 1) {
      // oxlint-disable-next-line no-await-in-loop -- the pages of one list
      const { entries, total } = await query({
        kind: "entries",
        path: parentOfWikiPath(path),
        page,
        pageSize: PAGE_SIZE,
      });
      const found = entries.find(
        (each) => each.kind === "MARKDOWN" && each.modifiedAt === modifiedAt && each.size === size,
      );
      if (found) {
        // oxlint-disable-next-line no-await-in-loop -- the last step
        const read = await props.onReadDocument({ ...document, path: found.path });
        return read.bodyMarkdown === bodyMarkdown ? found.path : undefined;
      }
      if (entries.length === 0 || page * PAGE_SIZE >= total) return undefined;
    }
    return undefined;
  }

  const sessions = useNoteSessions({
    draftScope: props.draftScope,
    save: props.onSaveDocument,
    nameByTitle: props.onNameDocument,
    onNamed: (from, path, named) => from === repositoryId && follow(path, named),
    async readChanged(document) {
      if (isExternalDocument(document) || !wiki || document.repositoryId !== wiki.repositoryId) {
        try {
          const found = await props.onReadDocument(document);
          return found.modifiedAt === document.modifiedAt ? undefined : found;
        } catch (failure) {
          if (/\b(?:ENOENT|ENOTDIR)\b|ENTRY_UNAVAILABLE/.test(failureText(failure))) return null;
          throw failure;
        }
      }
      const [entry] = (await wiki.query({ kind: "entry", path: document.path })).entries;
      if (entry) return entry.modifiedAt === document.modifiedAt ? undefined : props.onReadDocument(document);
      const renamed = await findRenamed(document, wiki);
      if (renamed === undefined) return null;
      sessions.move(document.repositoryId, document.path, renamed);
      return undefined;
    },
    async findNames(typed, document) {
      // Links of a file outside the wiki don't lead into it.
      if (!wiki || isExternalDocument(document)) return [];
      const query = { kind: "entries", path: document.path, target: typed.trim(), pageSize: 50 } as const;
      return (await wiki.query(query)).entries.flatMap((entry): readonly WikiName[] => {
        const { path, link } = entry;
        return link ? [{ name: wikiEntryTitle(entry), folder: wikiFolderText(path), target: link }] : [];
      });
    },
    onFollow: (target, document) => void followLink(target, document),
  });

  /** Whether the text of the active tab can't be saved for now, so that its tab has to stay in view. */
  function holdsText(): boolean {
    const { repositoryId: from, path } = state.tabs.find(({ id }) => id === state.activeId) ?? {};
    const session = from !== undefined && path !== undefined ? sessions.find(from, path) : undefined;
    const { phase, theirs } = session?.getStatus() ?? {};
    return phase === "failed" || theirs !== undefined;
  }

  /** Notes the document that is being opened, in its tab and on the way back. */
  function record(path: string, entry?: PersonalWikiEntry): void {
    if (repositoryId === undefined) return;
    setView("file");
    const file = { title: wikiPathTitle(path), repositoryId, path, ...(entry && { entry }) };
    const keepsActive = holdsText();
    setState((last) => showInTab(last, file, keepsActive));
    setList(({ paths, position }) =>
      paths[position] === path
        ? { paths, position }
        : {
            paths: [...paths.slice(0, position + 1), path].slice(-100),
            position: Math.min(position + 1, 99),
          },
    );
  }

  async function openEntry(entry: PersonalWikiEntry): Promise<void> {
    if (repositoryId === undefined) return;
    // What opens in another application leaves the page as it is; the selection tells.
    if (entry.kind === "MARKDOWN") {
      if (await onSelectEntry(repositoryId, entry)) record(entry.path, entry);
    } else await onOpenFile(repositoryId, entry);
  }

  // The page selects: what was open at the last visit, a new note, a renamed one, a file with a preview.
  const [recordedPath, setRecordedPath] = useState<string>();
  if (recordedPath !== selectedPath) {
    setRecordedPath(selectedPath);
    if (selectedPath !== undefined) record(selectedPath);
  }

  async function findEntry(path: string): Promise<PersonalWikiEntry> {
    const entry = (await wiki?.query({ kind: "entry", path }))?.entries[0];
    if (!entry) throw new Error(t("personalWiki.documentLinkNotFound"));
    return entry;
  }

  const openPath = (path: string) => guard(async () => openEntry(await findEntry(path)));

  async function openListedPath(position: number): Promise<void> {
    const path = list.paths[position];
    if (path === undefined) return;
    await guard(async () => {
      const entry = await findEntry(path);
      setList(({ paths }) => ({ paths, position }));
      await openEntry(entry);
    });
  }

  async function followWikiLink(target: string, sourcePath: string): Promise<void> {
    const entry = (await wiki?.query({ kind: "resolve", path: sourcePath, target }))?.entries[0];
    if (entry) return openEntry(entry);
    // Without an index a link that leads nowhere does nothing.
    if (onQueryRepository) throw new Error(t("personalWiki.documentLinkNotFound"));
  }

  function followLink(target: string, document: WikiDocument): Promise<boolean> {
    // No click opens a mail program.
    if (isMailLink(target)) return Promise.resolve(false);
    if (/^https?:\/\//i.test(target)) {
      window.open(target, "_blank", "noreferrer");
      return Promise.resolve(true);
    }
    return guard(() =>
      isExternalDocument(document)
        ? onOpenDocumentLink(document, target)
        : followWikiLink(target, document.path),
    );
  }

  function activateDocumentTab(tab: WikiDocumentTab): void {
    setState((last) => ({ ...last, activeId: tab.id }));
    setView("file");
    const { path } = tab;
    if (path === undefined || tab.repositoryId === undefined) return;
    if (path === selectedPath && tab.repositoryId === repositoryId) return;
    void guard(async () => openEntry(tab.entry ?? (await findEntry(path))));
  }

  async function closeDocumentTab(id: string): Promise<void> {
    const tab = state.tabs.find((each) => each.id === id);
    if (!tab) return;
    const { path, repositoryId: from } = tab;
    if (path !== undefined && from !== undefined && !(await sessions.release(from, path))) {
      const isDiscarded = await confirm({
        title: t("personalWiki.discardTitle", { title: tab.title }),
        description: t("personalWiki.discardDescription"),
        confirmLabel: t("personalWiki.discard"),
        dangerous: true,
      });
      if (!isDiscarded) return;
      sessions.discard(from, path);
    }
    const closed = removeWikiTab(state, id);
    setState(closed.state);
    if (closed.neighbour) activateDocumentTab(closed.neighbour);
  }

  /** After a rename, or without a new path a deletion. */
  function moved(from: string, to?: string): void {
    if (repositoryId === undefined) return;
    setState((last) => moveInTabs(last, repositoryId, from, to));
    const isInside = (path: string) => path === from || path.startsWith(`${from}/`);
    setList(({ paths, position }) => {
      if (to !== undefined)
        return {
          paths: paths.map((path) => (isInside(path) ? to + path.slice(from.length) : path)),
          position,
        };
      const gone = paths.slice(0, position + 1).filter(isInside).length;
      return { paths: paths.filter((path) => !isInside(path)), position: position - gone };
    });
  }

  /** After another page, or the note itself, has given it another name. */
  function follow(from: string, to: string): void {
    sessions.followMoves();
    moved(from, to);
    props.onDocumentMoved(from, to);
  }

  /** Gives a text whose file is gone another file, and shows that in its place. */
  async function saveAsNewNote({ document, editor }: NoteSession): Promise<void> {
    const { content } = editor;
    const saved = await props.onSaveCopy(document, editor.text);
    // What was typed meanwhile is in no file yet.
    if (!saved || editor.content !== content) return;
    sessions.discard(document.repositoryId, document.path);
    sessions.forget(document.repositoryId, document.path);
    moved(document.path);
    await openPath(saved.path);
  }

  return {
    tabs: state.tabs,
    activeTab: state.tabs.find(({ id }) => id === state.activeId),
    view,
    setView,
    sessions,
    openEntry: (entry: PersonalWikiEntry, inNewTab: boolean) => {
      takesFocus.current = false;
      const isShown = state.tabs.some(({ path }) => path === entry.path);
      const isShowable = entry.kind === "MARKDOWN" || isWikiPreviewableFile(entry);
      if (inNewTab && isShowable && !isShown) setState(addWikiTab);
      void guard(() => openEntry(entry));
    },
    openPath: (path: string) => void openPath(path),
    /** Shows what was never saved of a note whose file is gone. */
    openDraft: (path: string) => {
      if (repositoryId !== undefined && sessions.openDraft(repositoryId, path)) record(path);
    },
    saveAsNewNote,
    followLink: (target: string, document: WikiDocument) => void followLink(target, document),
    activateDocumentTab,
    closeDocumentTab: (id: string) => void closeDocumentTab(id),
    openNewTab: () => setState(addWikiTab),
    moved,
    follow,
    /** Until an entry is chosen in the tree, which then keeps the focus, notes can be typed into at once. */
    requestFocus: () => void (takesFocus.current = true),
    takesFocus: () => takesFocus.current,
    back: list.position > 0 ? () => void openListedPath(list.position - 1) : undefined,
    forward: list.position < list.paths.length - 1 ? () => void openListedPath(list.position + 1) : undefined,
  };
}

export type WikiDocuments = ReturnType<typeof useWikiDocuments>;
