/** What pages, agents and the host ask of a repository's index, and what it answers. */

export type PersonalWikiEntryKind = "DIRECTORY" | "MARKDOWN" | "FILE";

/** Paths are relative to the repository, with "/" separators; "" is the repository itself. */
export interface PersonalWikiEntry {
  readonly kind: PersonalWikiEntryKind;
  readonly mediaType: string;
  readonly modifiedAt: string;
  readonly name: string;
  readonly parentPath: string;
  readonly path: string;
  readonly size: number;
  /** What a link to it is written with, where the query told of the note that links. */
  readonly link?: string;
}

export const PERSONAL_WIKI_PAGE_SIZES = [10, 20, 50, 100] as const;

/** What pages may ask; the host adds the user's locale. */
export interface PersonalWikiQuery {
  /**
   * - "entries": a directory's children, or with `search` whatever matches in the whole repository;
   *   with `target`, the files that a link can mean that is being typed in the document at `path`
   * - "entry": one entry as it is on disk now, with its number of backlinks
   * - "resolve": the entry that `target` means when it is written in the document at `path`
   * - "graph": documents and the links between them; in a large repository those around `path`
   * - "refresh": reads the directory at `path` again, or everything without a path
   */
  readonly kind: "entries" | "entry" | "resolve" | "graph" | "status" | "pause" | "resume" | "refresh";
  readonly path?: string;
  readonly target?: string;
  readonly search?: string;
  readonly directoriesOnly?: boolean;
  readonly page?: number;
  readonly pageSize?: number;
  readonly locale?: string;
}

export interface PersonalWikiIndexQuery extends PersonalWikiQuery {
  /** Lists the children of `path` after checking it on disk; for agents. */
  readonly scopedToDirectory?: boolean;
  /** Answers only when everything has been read; for agents. */
  readonly waitForReady?: boolean;
}

export interface PersonalWikiIndexStatus {
  readonly state: "READY" | "SCANNING" | "PAUSED" | "ERROR";
  readonly discovered: number;
  readonly processed: number;
  readonly skipped: number;
  /** Of the skipped, those that can't be shown or opened at all, as their names aren't UTF-8. */
  readonly garbledNames?: number;
  /** Rises with every change that a reader can see; starts anew with the index. */
  readonly revision: number;
  readonly activity?: "BUILDING" | "SYNCING";
  readonly errorCode?: string;
}

export interface PersonalWikiGraphNode {
  readonly id: string;
  readonly kind: PersonalWikiEntryKind;
  readonly label: string;
  readonly linkCount: number;
  readonly path: string;
}

export interface PersonalWikiGraphEdge {
  readonly id: string;
  readonly sourceNodeId: string;
  readonly targetNodeId: string;
}

export interface PersonalWikiIndexResult {
  readonly entries: readonly PersonalWikiEntry[];
  readonly page: number;
  readonly pageSize: number;
  readonly total: number;
  /** Whether nothing can be missing. */
  readonly complete: boolean;
  readonly index: PersonalWikiIndexStatus;
  /** How many of the directory's entries could not be read. */
  readonly listingSkipped?: number;
  readonly graphNodes: readonly PersonalWikiGraphNode[];
  readonly graphEdges: readonly PersonalWikiGraphEdge[];
  readonly graphTruncated: boolean;
  /** Of an "entry" query: how many other documents link to it. */
  readonly backlinkCount: number;
}
