import { wikiPathTitle } from "../entries.ts";
import type { PersonalWikiEntry } from "../types.ts";

export interface WikiDocumentTab {
  readonly id: string;
  readonly title: string;
  readonly repositoryId?: string;
  readonly path?: string;
  readonly entry?: PersonalWikiEntry;
}

export interface WikiTabs {
  readonly tabs: readonly WikiDocumentTab[];
  readonly activeId: string;
  /** The next tab gets this number as its id. */
  readonly next: number;
}

export type WikiTabFile = Required<Pick<WikiDocumentTab, "title" | "repositoryId" | "path">> &
  Pick<WikiDocumentTab, "entry">;

export const initialWikiTabs: WikiTabs = { tabs: [{ id: "0", title: "" }], activeId: "0", next: 1 };

const shows = (tab: WikiDocumentTab, { repositoryId, path }: WikiTabFile) =>
  tab.repositoryId === repositoryId && tab.path === path;

/** A file that a tab shows already is shown there; any other takes the active tab's place, unless that is kept. */
export function showInTab(last: WikiTabs, file: WikiTabFile, keepsActive = false): WikiTabs {
  const known = last.tabs.find((tab) => shows(tab, file));
  const state = keepsActive && !known ? addWikiTab(last) : last;
  const id = known?.id ?? state.activeId;
  return {
    ...state,
    activeId: id,
    tabs: state.tabs.map((tab) =>
      tab.id === id ? { id, ...file, ...(!file.entry && known?.entry && { entry: known.entry }) } : tab,
    ),
  };
}

export const addWikiTab = ({ tabs, next }: WikiTabs): WikiTabs => ({
  tabs: [...tabs, { id: String(next), title: "" }],
  activeId: String(next),
  next: next + 1,
});

/** There is always one tab; the neighbour of a closed active one is the one to activate. */
export function removeWikiTab(state: WikiTabs, id: string): { state: WikiTabs; neighbour?: WikiDocumentTab } {
  const index = state.tabs.findIndex((tab) => tab.id === id);
  if (index < 0) return { state };
  const tabs = state.tabs.toSpliced(index, 1);
  const neighbour = tabs[index] ?? tabs[index - 1];
  if (!neighbour) return { state: addWikiTab({ ...state, tabs }) };
  if (state.activeId !== id) return { state: { ...state, tabs } };
  return { state: { ...state, tabs, activeId: neighbour.id }, neighbour };
}

/** After a rename, with a folder also for what is inside; without a new path the files are gone. */
export function moveInTabs(state: WikiTabs, repositoryId: string, from: string, to?: string): WikiTabs {
  return {
    ...state,
    tabs: state.tabs.map((tab) => {
      const { path } = tab;
      const isInside = path === from || path?.startsWith(`${from}/`);
      if (tab.repositoryId !== repositoryId || path === undefined || !isInside) return tab;
      if (to === undefined) return { id: tab.id, title: "" };
      const moved = to + path.slice(from.length);
      return { id: tab.id, title: wikiPathTitle(moved), repositoryId, path: moved };
    }),
  };
}
