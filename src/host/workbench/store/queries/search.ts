import {
  searchWorkbenchSessionSnapshots,
  workbenchHistorySnippet,
} from "../../../../main/workbench/sessions/workbenchSearch.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import {
  compactWorkbenchSearchText,
  normalizeWorkbenchSearchText,
  WORKBENCH_SEARCH_QUERY_MAX_LENGTH,
  WORKBENCH_SEARCH_RESULT_LIMIT,
  type WorkbenchSearchResult,
} from "@corvane/client-sdk/workbench/search.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { SessionFolder } from "../folder.ts";
import { loadListedSummary } from "../index/summaries.ts";
import { readMatch } from "../search/entries.ts";
import type { Candidates, SearchPlaces } from "../search/places.ts";
import { searchPlaces } from "../search/searching.ts";

const MAXIMUM_PROMPT_TITLE = 80;

interface Hit extends Pick<Candidates, "sessionId" | "updatedAt"> {
  readonly entry: StructuredHistoryEntry;
}

const inOrder = (one: Hit, other: Hit) =>
  other.updatedAt - one.updatedAt ||
  other.entry.at - one.entry.at ||
  one.entry.sequence - other.entry.sequence ||
  (one.sessionId < other.sessionId ? -1 : 1);

/** The entries that the query stands in, those of the newest conversations first. */
function findEntries(folder: SessionFolder, places: SearchPlaces, query: string, limit: number): Hit[] {
  let hits: Hit[] = [];
  if (limit === 0) return hits;
  for (const { sessionId, updatedAt, newest, sequences } of places.entries()) {
    const last = hits[limit - 1];
    if (last && (updatedAt < last.updatedAt || (updatedAt === last.updatedAt && newest < last.entry.at)))
      break;
    const found = [...hits];
    for (const sequence of sequences) {
      // Parts of a long text may lie in several blocks.
      if (hits.some((hit) => hit.sessionId === sessionId && hit.entry.sequence === sequence)) continue;
      const entry = readMatch(folder, sessionId, sequence, query);
      if (entry) found.push({ sessionId, updatedAt, entry });
    }
    hits = found.sort(inOrder).slice(0, limit);
  }
  return hits;
}

const sessionDisplayTitle = ({ id, title = "", prompt }: StoredWorkbenchSession): string =>
  title.trim() || compactWorkbenchSearchText(prompt).slice(0, MAXIMUM_PROMPT_TITLE) || id;

/**
 * Titles and prompts that match, best first, and then what was said and done in the newest conversations. Nothing
 * while the index lacks some.
 */
export function search(
  folder: SessionFolder,
  workspaceId: string,
  query: string,
): readonly WorkbenchSearchResult[] | undefined {
  const normalized = normalizeWorkbenchSearchText(query).slice(0, WORKBENCH_SEARCH_QUERY_MAX_LENGTH);
  if (normalized === "") return [];
  return searchPlaces(folder, workspaceId, normalized, (places) => {
    const summaries = places
      .titles(WORKBENCH_SEARCH_RESULT_LIMIT)
      .flatMap((id) => loadListedSummary(folder, id) ?? [])
      .sort((one, other) => other.updatedAt - one.updatedAt || (one.id < other.id ? -1 : 1));
    const titles = searchWorkbenchSessionSnapshots(summaries, normalized);
    const rest = WORKBENCH_SEARCH_RESULT_LIMIT - titles.length;
    const entries = findEntries(folder, places, normalized, rest).flatMap(
      ({ sessionId, entry }): WorkbenchSearchResult | readonly [] => {
        const session = loadListedSummary(folder, sessionId);
        if (!session) return [];
        return {
          sessionId,
          sessionTitle: sessionDisplayTitle(session),
          match: "content",
          snippet: workbenchHistorySnippet(entry, normalized),
          occurredAt: entry.at,
          sequence: entry.sequence,
        };
      },
    );
    return [...titles, ...entries];
  });
}
