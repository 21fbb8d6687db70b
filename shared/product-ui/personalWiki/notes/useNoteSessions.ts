import { useEffect, useState } from "react";
import * as z from "zod/mini";
import { EditorDocument } from "../../components/text/editor/editorDocument.ts";
import { markdownExtensions } from "../../components/text/editor/markdownExtensions.ts";
import { pastedTables } from "../../components/text/editor/pastedTables.ts";
import type { WikiName } from "../../components/text/editor/wikiLinks.ts";
import { moveDrafts, readDraft, writeDraft } from "../../data/drafts.ts";
import { useStableCallbacks } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { wikiPathTitle } from "../entries.ts";
import { isExternalDocument, type WikiDocument } from "../types.ts";
import { NoteSession, type NotePort } from "./noteSession.ts";

const draftSchema = z.object({ body: z.string(), modifiedAt: z.string() });

/** Of notes that are no longer open, the last ones still have their history. */
const MAX_SESSIONS = 30;

export const noteKey = (repositoryId: string, path: string): string => `${repositoryId}\0${path}`;

export const noteDraftsKey = (draftScope: string, repositoryId: string): string =>
  `wiki:${draftScope}:${repositoryId}:`;

interface NotePage extends Pick<NotePort, "save" | "readChanged"> {
  /** Resolves to the note's path from then on. */
  readonly nameByTitle: (document: WikiDocument) => Promise<string>;
  /** Also of a note that is no longer in view. */
  readonly onNamed: (repositoryId: string, from: string, to: string) => void;
  readonly findNames: (query: string, document: WikiDocument) => Promise<readonly WikiName[]>;
  readonly onFollow: (target: string, document: WikiDocument) => void;
}

interface OpenNote {
  readonly session: NoteSession;
  /** The last one that has shown it. */
  page: NotePage;
}

/**
 * All pages of the window share a note's session; with one each, their user would be in conflict with himself.
 * The pages alone keep them.
 */
const openNotes = new Map<string, WeakRef<OpenNote>>();

const keyOf = ({ document }: NoteSession) => noteKey(document.repositoryId, document.path);

/** All pages find the note under its new path, and each changes its tabs when it is drawn next. */
function moveNote(session: NoteSession, path: string): void {
  const key = keyOf(session);
  const shared = openNotes.get(key);
  openNotes.delete(key);
  session.move(path);
  if (shared) openNotes.set(keyOf(session), shared);
}

const isAt = (key: string, place: string) => key === place || key.startsWith(`${place}/`);

export interface NoteSessions {
  readonly find: (repositoryId: string, path: string) => NoteSession | undefined;
  readonly open: (document: WikiDocument) => NoteSession;
  /** The text that was never saved of a note whose file is gone. */
  readonly openDraft: (repositoryId: string, path: string) => NoteSession | undefined;
  /** Saves what is at the path or below it. Resolves to whether nothing is left unsaved. */
  readonly save: (repositoryId: string, path: string) => Promise<boolean>;
  /** Saves it too, and forgets what is saved. */
  readonly release: (repositoryId: string, path: string) => Promise<boolean>;
  /** Gives up what is not in the files. */
  readonly discard: (repositoryId: string, path: string) => void;
  /** Its file, or the folder that it is in, has another name. */
  readonly move: (repositoryId: string, from: string, to: string) => void;
  /** Notes that have got another name are found only there from now on. */
  readonly followMoves: () => void;
  /** Makes a note while no other one is getting its title as a name: the new one could get the name that is given up. */
  readonly inTurn: <Result>(task: () => Promise<Result>) => Promise<Result>;
  /** Something else may be there from now on. */
  readonly forget: (repositoryId: string, path: string) => void;
}

/** The notes that have been opened. Each keeps its history until its tab is closed. */
export function useNoteSessions({
  draftScope,
  ...callbacks
}: NotePage & { readonly draftScope: string }): NoteSessions {
  const t = useTranslate();
  const page = useStableCallbacks({ ...callbacks, translate: t });
  const [notes] = useState(() => new Map<string, OpenNote>());

  const [api] = useState((): NoteSessions => {
    let last: Promise<unknown> = Promise.resolve();
    function inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
      const result = last.then(task);
      last = result.catch(() => undefined);
      return result;
    }

    async function nameByTitle(note: OpenNote, document: WikiDocument): Promise<void> {
      const { repositoryId, path } = document;
      const named = await note.page.nameByTitle(document);
      moveNote(note.session, named);
      if (named !== path) note.page.onNamed(repositoryId, path, named);
    }

    /** Those of other pages too. */
    const at = (repositoryId: string, path: string) => {
      const shared = [...openNotes.values()].flatMap((note) => note.deref() ?? []);
      return [...new Set([...notes.values(), ...shared])]
        .map(({ session }) => session)
        .filter((session) => isAt(keyOf(session), noteKey(repositoryId, path)));
    };

    function create(document: WikiDocument, isMissing: boolean): OpenNote {
      const isExternal = isExternalDocument(document);
      // A file outside the wiki is no workspace's, and gets another id with each start of the application.
      const draftsKey = isExternal ? "wiki:external:" : noteDraftsKey(draftScope, document.repositoryId);
      if (!isExternal) moveDrafts(`wiki:${document.repositoryId}:`, draftsKey);
      const port: NotePort = {
        save: (...values) => note.page.save(...values),
        readChanged: (...values) => note.page.readChanged(...values),
        keepDraft: (current, draft) => writeDraft(draftsKey + current.path, draft),
        savesByItself: !isExternal,
        nameByTitle: (current) => inTurn(() => nameByTitle(note, current)),
      };
      const links = {
        findNames: (query: string) => note.page.findNames(query, note.session.document),
        onFollow: (target: string) => note.page.onFollow(target, note.session.document),
      };
      const session = new NoteSession(
        document,
        port,
        (text, onChange) =>
          new EditorDocument(
            text,
            [markdownExtensions(text, document.title, page.translate as typeof t, links), pastedTables],
            onChange,
          ),
        readDraft(draftsKey + document.path, draftSchema),
        isMissing,
      );
      const note: OpenNote = { session, page };
      return note;
    }

    function open(document: WikiDocument, isMissing = false): NoteSession {
      const key = noteKey(document.repositoryId, document.path);
      const known = notes.get(key);
      if (known) return known.session;
      const note = openNotes.get(key)?.deref() ?? create(document, isMissing);
      note.page = page;
      for (const [oldKey, old] of notes) {
        if (notes.size < MAX_SESSIONS) break;
        if (!old.session.isUnsaved) notes.delete(oldKey);
      }
      notes.set(key, note);
      for (const [oldKey, old] of openNotes) if (!old.deref()) openNotes.delete(oldKey);
      openNotes.set(key, new WeakRef(note));
      return note.session;
    }

    return {
      find: (repositoryId, path) => notes.get(noteKey(repositoryId, path))?.session,
      open: (document) => open(document),
      openDraft(repositoryId, path) {
        const draft = readDraft(noteDraftsKey(draftScope, repositoryId) + path, draftSchema);
        if (!draft) return undefined;
        const { modifiedAt } = draft;
        return open(
          { bodyMarkdown: "", modifiedAt, path, repositoryId, size: 0, title: wikiPathTitle(path) },
          true,
        );
      },
      async save(repositoryId, path) {
        const saved = await Promise.all(at(repositoryId, path).map((session) => session.save()));
        return saved.every(Boolean);
      },
      async release(repositoryId, path) {
        const found = at(repositoryId, path);
        const saved = await Promise.all(found.map((session) => session.save()));
        found.forEach((session, index) => saved[index] && notes.delete(keyOf(session)));
        return saved.every(Boolean);
      },
      discard(repositoryId, path) {
        for (const session of at(repositoryId, path)) {
          session.discard();
          notes.delete(keyOf(session));
        }
      },
      move(repositoryId, from, to) {
        for (const session of at(repositoryId, from))
          moveNote(session, to + session.document.path.slice(from.length));
      },
      followMoves() {
        for (const [key, note] of notes) {
          if (keyOf(note.session) === key) continue;
          notes.delete(key);
          notes.set(keyOf(note.session), note);
        }
      },
      inTurn,
      forget(repositoryId, path) {
        const place = noteKey(repositoryId, path);
        for (const known of [notes, openNotes])
          for (const key of known.keys()) if (isAt(key, place)) known.delete(key);
      },
    };
  });

  const isVisible = useDocumentTabVisible();
  useEffect(() => {
    if (isVisible) for (const note of notes.values()) note.page = page;
  }, [isVisible, notes, page]);

  // Also when the tab is hidden or closed: what was just typed waits for no timer.
  useEffect(() => {
    const saveAll = () => {
      for (const { session } of notes.values()) session.leave();
    };
    const onHide = () => document.visibilityState === "hidden" && saveAll();
    document.addEventListener("visibilitychange", onHide);
    addEventListener("pagehide", saveAll);
    return () => {
      document.removeEventListener("visibilitychange", onHide);
      removeEventListener("pagehide", saveAll);
      saveAll();
    };
  }, [notes]);
  return api;
}
