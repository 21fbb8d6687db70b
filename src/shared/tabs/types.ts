export const MAX_TAB_TITLE_LENGTH = 200;

export interface WorkspaceTab {
  readonly id: string;
  readonly route: string;
  readonly title: string;
  readonly pinned: boolean;
  readonly visitedAt: number;
}

export interface ClosedWorkspaceTab extends WorkspaceTab {
  readonly tabId: string;
  readonly closedAt: number;
}

export interface WorkspaceTabsSnapshot {
  readonly workspaceId: string;
  /** Null only when no tab is open. */
  readonly activeTabId: string | null;
  /** In display order, pinned tabs first. */
  readonly tabs: readonly WorkspaceTab[];
  /** Newest first. */
  readonly history: readonly ClosedWorkspaceTab[];
  readonly savedAt: number;
}

export type TabCommand =
  | { readonly kind: "add"; readonly tab: Pick<WorkspaceTab, "id" | "route" | "title"> }
  | { readonly kind: "activate" | "close-others" | "close-right" | "restore"; readonly tabId: string }
  | { readonly kind: "navigate"; readonly tabId: string; readonly route: string; readonly title: string }
  | { readonly kind: "rename"; readonly tabId: string; readonly title: string }
  | { readonly kind: "pin"; readonly tabId: string; readonly pinned: boolean }
  | { readonly kind: "reorder"; readonly tabId: string; readonly index: number }
  /** `activeTabId` is the tab that the page shows, which may be ahead of the stored one. */
  | { readonly kind: "close"; readonly tabId: string; readonly activeTabId?: string };
