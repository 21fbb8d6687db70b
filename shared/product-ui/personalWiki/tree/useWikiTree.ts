/*
 * Loads the open folders of a wiki and flattens them into the list of rows that the tree shows. An
 * effect reads the top folder and the expanded ones side by side, page by page, into a map by
 * path; rendering then walks that map from the top. Folders already read stay in the map, so their
 * rows remain visible while a new revision is being loaded.
 */
import { useCallback, useEffect, useState } from "react";
import type { OpenWiki } from "../context.ts";
import type { PersonalWikiEntry } from "../types.ts";

const PAGE_SIZE = 100;
/** Of one folder; more are shown when asked for. */
const FIRST_ENTRIES = 1000;

interface Folder {
  readonly entries: readonly PersonalWikiEntry[];
  readonly total: number;
}

export type WikiTreeItem = { readonly depth: number } & (
  | { readonly entry: PersonalWikiEntry }
  /** Stands for what a large folder holds beyond the shown entries. */
  | { readonly hiddenIn: string; readonly count: number }
);

export interface WikiTree {
  /** Undefined until the top folder has been read. */
  readonly items: readonly WikiTreeItem[] | undefined;
  readonly error: unknown;
  readonly showMore: (folder: string) => void;
}

/**
 * Reads from page 1 until enough entries are there. With 250 entries and 1000 wanted it takes
 * three pages; with 2500 it stops after ten, leaving 1500 to be counted as hidden.
 */
async function readFolder(query: OpenWiki["query"], path: string, wanted: number, signal: AbortSignal) {
  let folder: Folder = { entries: [], total: 0 };
  for (let page = 1; page === 1 || folder.entries.length < Math.min(wanted, folder.total); page += 1) {
    // oxlint-disable-next-line no-await-in-loop -- the pages of one list
    const answer = await query({ kind: "entries", path, page, pageSize: PAGE_SIZE });
    // Keeps an answer that arrives after the abort from being used, and stops the remaining pages.
    signal.throwIfAborted();
    // The folder has shrunk meanwhile.
    if (answer.page !== page || answer.entries.length === 0) break;
    folder = { entries: [...folder.entries, ...answer.entries], total: answer.total };
  }
  return folder;
}

/** The folders that are open in the tree, read again when the wiki has changed. */
export function useWikiTree(wiki: OpenWiki, expandedPaths: readonly string[]): WikiTree {
  const { repositoryId, revision, query } = wiki;
  const [state, setState] = useState<{
    readonly repositoryId: string;
    readonly folders: ReadonlyMap<string, Folder>;
  }>({ repositoryId, folders: new Map() });
  const [wanted, setWanted] = useState<ReadonlyMap<string, number>>(new Map());
  const [error, setError] = useState<unknown>();
  // Folders are stored with their repository, so that after a switch the old wiki's entries vanish
  // in the very same render, before the effect has run.
  const folders = state.repositoryId === repositoryId ? state.folders : undefined;

  // One string, so that a new array with the same paths doesn't start the reading again. The
  // leading "" is the top folder, which is thereby read even when nothing is expanded.
  const openPaths = ["", ...expandedPaths].join("\0");
  useEffect(() => {
    const controller = new AbortController();
    async function load(path: string): Promise<void> {
      try {
        const folder = await readFolder(query, path, wanted.get(path) ?? FIRST_ENTRIES, controller.signal);
        setError(undefined);
        setState((last) => ({
          repositoryId,
          folders: new Map([...(last.repositoryId === repositoryId ? last.folders : []), [path, folder]]),
        }));
      } catch (failure) {
        // Only the top folder's failure is shown; another folder keeps the entries it had, if any.
        if (!controller.signal.aborted && path === "") setError(failure);
      }
    }
    for (const path of new Set(openPaths.split("\0"))) void load(path);
    return () => controller.abort();
  }, [openPaths, revision, wanted, query, repositoryId]);

  const expanded = new Set(expandedPaths);
  const items: WikiTreeItem[] = [];
  // Depth first, so a folder's contents directly follow its own row. An expanded folder that
  // hasn't been read yet adds no rows below it.
  function add(path: string, depth: number): void {
    const folder = folders?.get(path);
    if (!folder) return;
    for (const entry of folder.entries) {
      items.push({ entry, depth });
      if (entry.kind === "DIRECTORY" && expanded.has(entry.path)) add(entry.path, depth + 1);
    }
    const count = folder.total - folder.entries.length;
    if (count > 0) items.push({ hiddenIn: path, count, depth });
  }
  add("", 0);

  return {
    items: folders?.has("") ? items : undefined,
    error,
    showMore: useCallback(
      (folder) => setWanted((last) => new Map([...last, [folder, 4 * (last.get(folder) ?? FIRST_ENTRIES)]])),
      [],
    ),
  };
}
