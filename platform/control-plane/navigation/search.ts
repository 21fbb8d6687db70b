/*
 * Searches the registered sources and merges their matches into one ranked, paged list. Each
 * request queries the sources anew, ranks every match by how its title or identifier meets the
 * query, sorts the whole set and then cuts out a page, so the cursor is merely an offset into that
 * order. Snippets are made just for the matches on the page.
 */
import { MAX_SEARCH_QUERY_LENGTH } from "@corvane/client-sdk/navigation/resources.ts";
import { textExcerpt } from "@corvane/client-sdk/text/excerpt.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { parseCount } from "../storage/paging.ts";
import { searchSources, type SearchableResource } from "./sources.ts";

const PAGE_SIZE = 30;
/**
 * Passed to each source separately, so this doesn't cap the merged list.
 */
const MAX_CANDIDATES = 200;
const SNIPPET_LENGTH = 120;
const SNIPPET_LEAD = 20;

/** Lower is better. */
function relevance({ title, identifier = "" }: SearchableResource, needle: string): number {
  // With the needle "team-1", the identifier "TEAM-12" ranks 1; a match in the body alone ranks 3.
  // A missing identifier becomes "", which can't match because the needle is never empty.
  const names = [title.toLowerCase(), identifier.toLowerCase()];
  if (names.includes(needle)) return 0;
  if (names.some((name) => name.startsWith(needle))) return 1;
  return names.some((name) => name.includes(needle)) ? 2 : 3;
}

/** Searches find words, too, that stand apart. Those that the title doesn't show say more. */
function matchPosition({ title, body = "" }: SearchableResource, needle: string): number {
  const isInTitle = (word: string) => Number(title.toLowerCase().includes(word));
  const words = needle.split(/\s+/).toSorted((one, other) => isInTitle(one) - isInTitle(other));
  // The whole query goes first, then the single words. If none occurs in the body, the snippet
  // starts at 0.
  const positions = [needle, ...words].map((each) => body.toLowerCase().indexOf(each));
  return positions.find((position) => position >= 0) ?? 0;
}

function snippet(resource: SearchableResource, needle: string): string {
  const { identifier, body = "", bodyKind = "literal" } = resource;
  const position = matchPosition(resource, needle);
  // For a match at 50, the lead is characters 30 to 49. If its first space is at index 4, the
  // snippet starts at 30 + 4 + 1 = 35; without a space, search gives -1 and the start stays 30.
  const lead = body.slice(Math.max(0, position - SNIPPET_LEAD), position);
  // Not in the middle of a word, where there are spaces between them.
  const start = position <= SNIPPET_LEAD ? 0 : position - lead.length + (lead.search(/\s/) + 1);
  const end = start + SNIPPET_LENGTH;
  // Slicing can split a surrogate pair, and toWellFormed replaces the half that is left.
  const excerpt = textExcerpt(body.slice(start, end), bodyKind).toWellFormed();
  const text = `${start > 0 ? "…" : ""}${excerpt}${end < body.length ? "…" : ""}`;
  return [identifier, text].filter(Boolean).join(" · ");
}

export function searchResources(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  query: string,
  types: string,
  cursor: string,
) {
  const text = query.trim();
  if (!text || text.length > MAX_SEARCH_QUERY_LENGTH) {
    throw new ApiError(400, "REQUEST_INVALID", { field: "query" });
  }
  const start = parseCount(cursor, "cursor");
  const end = start + PAGE_SIZE;
  const needle = text.toLowerCase();
  const found = plane
    .services(searchSources)
    .filter(({ type }) => !types || types.split(",").includes(type))
    .flatMap(({ type, search }) =>
      search(caller, text, MAX_CANDIDATES).map((resource) => ({
        ...resource,
        type,
        rank: relevance(resource, needle),
      })),
    )
    .sort((a, b) => a.rank - b.rank || Date.parse(b.updatedAt) - Date.parse(a.updatedAt));
  return {
    items: found.slice(start, end).map((resource) => {
      const { id, type, title, updatedAt } = resource;
      return { id, type, title, snippet: snippet(resource, needle), updatedAt };
    }),
    ...(end < found.length && { nextCursor: String(end) }),
  };
}
