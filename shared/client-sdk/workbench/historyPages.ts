import type { StructuredHistoryEntry } from "./history.ts";

/** At most one of the three sequences may be given; without one the page holds the newest entries. */
export interface WorkbenchHistoryPageRequest {
  /** From 1 to 100; 30 without one. */
  readonly limit?: number;
  readonly beforeSequence?: number;
  readonly afterSequence?: number;
  readonly aroundSequence?: number;
  /** Requests `navigation` and `squadContext` too. */
  readonly includeNavigation?: boolean;
  /** Widens the page to whole turns, beyond the limit. */
  readonly completeTurns?: boolean;
}

export interface WorkbenchHistoryTurnAnchor {
  readonly sequence: number;
  readonly at: number;
  readonly summary: string;
}

/** Where to jump to in a long conversation. */
export interface WorkbenchHistoryNavigation {
  readonly firstSequence: number;
  readonly lastSequence: number;
  readonly turns: readonly WorkbenchHistoryTurnAnchor[];
}

export interface WorkbenchHistoryPage {
  /** Oldest first. */
  readonly entries: readonly StructuredHistoryEntry[];
  /** What the view of a squad at work shows; missing when there is nothing. */
  readonly squadContext?: readonly StructuredHistoryEntry[];
  readonly hasMoreBefore: boolean;
  readonly hasMoreAfter: boolean;
  /** Of the whole conversation. */
  readonly total: number;
  readonly oldestSequence?: number;
  readonly newestSequence?: number;
  readonly navigation?: WorkbenchHistoryNavigation;
}
