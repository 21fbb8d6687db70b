import { useEffect, useState } from "react";
import * as z from "zod/mini";
import { EditorDocument } from "../../components/text/editor/editorDocument.ts";
import { markdownExtensions } from "../../components/text/editor/markdownExtensions.ts";
import type { WikiName } from "../../components/text/editor/wikiLinks.ts";
import { moveDrafts, readDraft, writeDraft } from "../../data/drafts.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { isExternalDocument, type WikiDocument } from "../types.ts";
import { NoteSession, type NotePort } from "./noteSession.ts";

const draftSchema = z.object({ body: z.string(), modifiedAt: z.string() });

/** Of notes that are no longer open, the last ones still have their history. */
const MAX_SESSIONS = 30;

export const noteKey = (repositoryId: string, path: string): string => `${repositoryId}\0${path}`;

interface NoteSessionOptions extends Pick<NotePort, "save" | "readChanged"> {
  readonly draftScope: string;
  readonly findNames: (query: string, sourcePath: string) => Promise<readonly WikiName[]>;
  readonly onFollow: (target: string, document: WikiDocument) => void;
}

export interface NoteSessions {
  readonly find: (repositoryId: string, path: string) => NoteSession | undefined;
  readonly open: (document: WikiDocument) => NoteSession;
  /** Saves what is at the path or below it, and forgets it. Resolves to whether nothing is left unsaved. */
  readonly release: (repositoryId: string, path: string) => Promise<boolean>;
  /** Forgets them without saving, as their files are gone. */
  readonly drop: (repositoryId: string, path: string) => void;
}

/** The notes that have been opened. Each keeps its history until its tab is closed. */
export function useNoteSessions(options: NoteSessionOptions): NoteSessions {
  const t = useTranslate();
  const save = useStableCallback(options.save);
  const readChanged = useStableCallback(options.readChanged);
  const findNames = useStableCallback(options.findNames);
  const onFollow = useStableCallback(options.onFollow);
  const translate = useStableCallback(t);
  const [sessions] = useState(() => new Map<string, NoteSession>());

  const { draftScope } = options;
  const [api] = useState((): NoteSessions => {
    const at = (repositoryId: string, path: string) =>
      [...sessions].filter(([key]) => {
        const own = noteKey(repositoryId, path);
        return key === own || key.startsWith(`${own}/`);
      });
    return {
      find: (repositoryId, path) => sessions.get(noteKey(repositoryId, path)),
      open(document) {
        const key = noteKey(document.repositoryId, document.path);
        const known = sessions.get(key);
        if (known) return known;
        const isExternal = isExternalDocument(document);
        // A file outside the wiki is no workspace's, and gets another id with each start of the application.
        const draftsKey = isExternal ? "wiki:external:" : `wiki:${draftScope}:${document.repositoryId}:`;
        if (!isExternal) moveDrafts(`wiki:${document.repositoryId}:`, draftsKey);
        const port: NotePort = {
          save,
          readChanged,
          keepDraft: (current, draft) => writeDraft(draftsKey + current.path, draft),
          savesByItself: !isExternal,
        };
        const links = {
          findNames: (query: string) => findNames(query, document.path),
          onFollow: (target: string) => onFollow(target, document),
        };
        const session = new NoteSession(
          document,
          port,
          (text, onChange) =>
            new EditorDocument(
              text,
              markdownExtensions(text, document.title, translate as typeof t, links),
              onChange,
            ),
          readDraft(draftsKey + document.path, draftSchema),
        );
        for (const [oldKey, old] of sessions) {
          if (sessions.size < MAX_SESSIONS) break;
          if (!old.isUnsaved) sessions.delete(oldKey);
        }
        sessions.set(key, session);
        return session;
      },
      async release(repositoryId, path) {
        const found = at(repositoryId, path);
        const saved = await Promise.all(found.map(([, session]) => session.save()));
        found.forEach(([key], index) => saved[index] && sessions.delete(key));
        return saved.every(Boolean);
      },
      drop(repositoryId, path) {
        for (const [key, session] of at(repositoryId, path)) {
          session.discard();
          sessions.delete(key);
        }
      },
    };
  });

  // Also when the tab is hidden or closed: what was just typed waits for no timer.
  useEffect(() => {
    const saveAll = () => {
      for (const session of sessions.values()) session.leave();
    };
    const onHide = () => document.visibilityState === "hidden" && saveAll();
    document.addEventListener("visibilitychange", onHide);
    addEventListener("pagehide", saveAll);
    return () => {
      document.removeEventListener("visibilitychange", onHide);
      removeEventListener("pagehide", saveAll);
      saveAll();
    };
  }, [sessions]);
  return api;
}
