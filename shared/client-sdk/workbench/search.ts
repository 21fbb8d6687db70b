import { wordsOfQuery } from "@corvane/localization/nameSearch.ts";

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

export const compactWorkbenchSearchText = (text: string): string => text.replace(/\s+/g, " ").trim();

/** The form in which texts and queries are compared. */
export const normalizeWorkbenchSearchText = (text: string): string =>
  compactWorkbenchSearchText(text).normalize("NFKC").toLocaleLowerCase();

/** The part of a text that shows the match. */
export function workbenchSearchSnippet(text: string, query: string): string {
  const whole = compactWorkbenchSearchText(text).normalize("NFKC");
  if (whole.length <= WORKBENCH_SEARCH_SNIPPET_MAX_LENGTH) return whole;
  // Room for an ellipsis at either end.
  const length = WORKBENCH_SEARCH_SNIPPET_MAX_LENGTH - 2;
  const [searched, wanted] = [whole.toLocaleLowerCase(), normalizeWorkbenchSearchText(query)];
  const positions = [wanted, ...wordsOfQuery(wanted)].map((piece) => searched.indexOf(piece));
  const position = positions.find((each) => each >= 0) ?? 0;
  const start = Math.max(0, position - length / 2);
  const end = Math.min(whole.length, start + length);
  return `${start > 0 ? "…" : ""}${whole.slice(start, end)}${end < whole.length ? "…" : ""}`;
}
