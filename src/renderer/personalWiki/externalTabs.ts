/*
 * Holds the rules for the tabs of the window for outside files, as functions that return a new
 * state and leave the given one alone. A sourceId appears at most once, and the active one is
 * undefined when no tab is left.
 */
import {
  isDesktopExternalMarkdownTab,
  type DesktopExternalMarkdownTab,
} from "../../shared/shell/externalMarkdown.ts";

export interface ExternalMarkdownTabs {
  readonly tabs: readonly DesktopExternalMarkdownTab[];
  readonly activeSourceId: string | undefined;
}

/** The window's address names the first document. */
export function externalMarkdownWindowInitialTab(search: string): DesktopExternalMarkdownTab | undefined {
  const query = new URLSearchParams(search);
  // Missing parameters become empty strings, and the check below decides whether the pair is a
  // tab.
  const tab = { sourceId: query.get("sourceId") ?? "", title: query.get("title") ?? "" };
  return isDesktopExternalMarkdownTab(tab) ? tab : undefined;
}

/** A document that is open already is shown in its place, maybe under a new name. */
export function openExternalTab(
  { tabs }: ExternalMarkdownTabs,
  tab: DesktopExternalMarkdownTab,
): ExternalMarkdownTabs {
  const index = tabs.findIndex(({ sourceId }) => sourceId === tab.sourceId);
  return {
    tabs: index < 0 ? [...tabs, tab] : tabs.with(index, tab),
    activeSourceId: tab.sourceId,
  };
}

/**
 * Closing b in a, b, c while it is active makes c active, which now has b's index. Closing c, the
 * last, falls back to the new last, b.
 */
export function closeExternalTab(state: ExternalMarkdownTabs, sourceId: string): ExternalMarkdownTabs {
  const index = state.tabs.findIndex((tab) => tab.sourceId === sourceId);
  // An unknown id gives back the same object, so React sees no change.
  if (index < 0) return state;
  const tabs = state.tabs.toSpliced(index, 1);
  const isStillOpen = tabs.some((tab) => tab.sourceId === state.activeSourceId);
  const next = state.activeSourceId === sourceId ? (tabs[index] ?? tabs.at(-1)) : tabs[0];
  return { tabs, activeSourceId: isStillOpen ? state.activeSourceId : next?.sourceId };
}
