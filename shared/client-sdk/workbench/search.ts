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

/** Where the match stands in a text, which may be compared in another form. */
function matchPosition(text: string, query: string): number {
  const wanted = normalizeWorkbenchSearchText(query);
  const pieces = [wanted, ...wordsOfQuery(wanted)];
  const find = (searched: string) =>
    pieces.map((piece) => searched.toLocaleLowerCase().indexOf(piece)).find((each) => each >= 0);
  const position = find(text);
  if (position !== undefined) return position;
  const compared = find(text.normalize("NFKC")) ?? 0;
  let [start, length] = [0, 0];
  for (const character of text) {
    if (length >= compared) break;
    start += character.length;
    length += character.normalize("NFKC").length;
  }
  return start;
}

/** The part of a text that shows the match, as it was written: "10⁶" is no "106". */
export function workbenchSearchSnippet(text: string, query: string): string {
  const whole = compactWorkbenchSearchText(text);
  if (whole.length <= WORKBENCH_SEARCH_SNIPPET_MAX_LENGTH) return whole;
  // Room for an ellipsis at either end.
  const length = WORKBENCH_SEARCH_SNIPPET_MAX_LENGTH - 2;
  const position = matchPosition(whole, query);
  const start = Math.max(0, position - length / 2);
  const end = Math.min(whole.length, start + length);
  return `${start > 0 ? "…" : ""}${whole.slice(start, end).toWellFormed()}${end < whole.length ? "…" : ""}`;
}
