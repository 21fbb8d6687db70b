import type {
  PersonalWikiEntry,
  PersonalWikiGraphEdge,
  PersonalWikiGraphNode,
  PersonalWikiIndexStatus,
} from "./wikiIndex.ts";

/** A folder that the user opened as a wiki, as pages know it. */
export interface PersonalWikiRepository {
  readonly createdAt: string;
  readonly id: string;
  readonly name: string;
  readonly path: string;
}

export interface PersonalWikiLocalSnapshot {
  /** Missing also when the active folder may not be a wiki; its binding can then only be removed. */
  readonly activeRepositoryId?: string;
  readonly repositories: readonly PersonalWikiRepository[];
  /** Empty as long as there is an index: query that instead. */
  readonly entries: readonly PersonalWikiEntry[];
  readonly graphNodes: readonly PersonalWikiGraphNode[];
  readonly graphEdges: readonly PersonalWikiGraphEdge[];
  readonly index?: PersonalWikiIndexStatus;
  readonly generatedAt: string;
  readonly openStatus?: "OPENED" | "CANCELLED";
}

export interface PersonalWikiDocument {
  readonly bodyMarkdown: string;
  /** The document's version: a save names the one that it was based on. */
  readonly modifiedAt: string;
  readonly path: string;
  readonly repositoryId: string;
  readonly size: number;
  readonly title: string;
}

/** A Markdown file outside any repository. Its `repositoryId` is "external:" and its source's id. */
export interface ExternalMarkdownDocument extends PersonalWikiDocument {
  readonly sourceId: string;
}

/** "OFFICE" and "SPREADSHEET" have a viewer's URL as content. */
export type PersonalWikiFilePreview = {
  readonly kind:
    | "HTML_SANDBOX"
    | "IMAGE"
    | "VIDEO"
    | "AUDIO"
    | "PDF"
    | "TEXT"
    | "OFFICE"
    | "SPREADSHEET"
    | "DOWNLOAD";
  readonly mediaType: string;
  readonly name: string;
  readonly path: string;
  readonly contentOnly?: true;
  readonly comments?: readonly string[];
} & (
  | { readonly content: string; readonly bytes?: never }
  | { readonly bytes: Uint8Array; readonly content?: never }
);

export interface PersonalWikiDirectoryQuery {
  readonly search?: string;
  readonly page?: number;
  readonly pageSize?: number;
}

/** Folders to save to, the repository itself ("") first on every page. */
export interface WorkbenchWikiDirectoryListing {
  readonly repositoryId: string;
  readonly repositoryName: string;
  readonly directories: readonly string[];
  readonly totalDirectoryCount: number;
  readonly page?: number;
  readonly pageSize?: number;
  readonly complete?: boolean;
  readonly indexState?: PersonalWikiIndexStatus["state"];
  readonly skipped?: number;
}
