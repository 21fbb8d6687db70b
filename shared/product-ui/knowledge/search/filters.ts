/*
 * Converts between the route of the search page and a SearchFilters object, so that the address
 * alone can hold a search. Reading replaces unknown values with undefined, and writing leaves out
 * whatever is undefined or empty.
 */
import { knowledgeTabRoute } from "@corvane/client-sdk/knowledge/places.ts";
import {
  DOCUMENT_KINDS,
  SEARCH_SORTS,
  type KnowledgeSearchQuery,
} from "@corvane/client-sdk/knowledge/records.ts";
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";

export const UPDATED_WITHIN_DAYS = [7, 30, 365] as const;

/** What is searched for, as the page's route holds it. */
export type SearchFilters = Pick<
  KnowledgeSearchQuery,
  "query" | "libraryId" | "kind" | "updatedWithinDays" | "sort"
>;

export function searchFiltersOf(route: string): SearchFilters {
  const { searchParams } = parseRoute(route);
  const [kind, sort] = [searchParams.get("kind"), searchParams.get("sort")];
  // A missing parameter becomes 0 and stray text becomes NaN. Neither is in UPDATED_WITHIN_DAYS,
  // so the find below gives undefined; "30" is kept and "31" is dropped.
  const days = Number(searchParams.get("updatedWithinDays"));
  return {
    query: searchParams.get("query") ?? "",
    libraryId: searchParams.get("libraryId") || undefined,
    kind: isOneOf(kind, DOCUMENT_KINDS) ? kind : undefined,
    updatedWithinDays: UPDATED_WITHIN_DAYS.find((each) => each === days),
    sort: isOneOf(sort, SEARCH_SORTS) && sort !== "relevance" ? sort : undefined,
  };
}

export function searchRoute(filters: SearchFilters): string {
  // With query "tax" and the rest undefined, the result ends in "?query=tax"; with nothing left
  // there is no question mark at all.
  const given = Object.entries(filters).filter(([, value]) => value !== undefined && value !== "");
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString();
  return knowledgeTabRoute("search") + (query === "" ? "" : `?${query}`);
}

export const countFilters = ({ libraryId, kind, updatedWithinDays }: SearchFilters): number =>
  [libraryId, kind, updatedWithinDays].filter((value) => value !== undefined).length;
