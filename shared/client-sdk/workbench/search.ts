export const WORKBENCH_SEARCH_QUERY_MAX_LENGTH = 100;
export const WORKBENCH_SEARCH_RESULT_LIMIT = 80;
export const WORKBENCH_SEARCH_SNIPPET_MAX_LENGTH = 160;

export interface WorkbenchSearchResult {
  readonly sessionId: string;
  readonly sessionTitle: string;
  readonly match: "title" | "content";
  readonly snippet: string;
  readonly occurredAt: number;
  /** Of the entry that matched; a title or prompt has none. */
  readonly sequence?: number;
}
