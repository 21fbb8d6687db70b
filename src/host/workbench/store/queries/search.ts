/*
 * Turns a query into a limited list of results in stages: matching titles and prompts, then the
 * best entry of each further conversation, then conversations that have the words apart, and last
 * the remaining entries of those already visited. The stages are generators, so entries are read
 * only as long as there is room for more results. They share a set of conversations found so far
 * and a list of half-read generators, which the last stage resumes where the earlier one left off.
 */
import {
  onePerSessionFirst,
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
import { findWordsApart, type WordsApart } from "../search/scattered.ts";
import { searchPlaces } from "../search/searching.ts";

const MAXIMUM_PROMPT_TITLE = 80;

/**
 * A title of nothing but spaces counts as none; then the start of the prompt serves, and the id if
 * that is empty too.
 */
const sessionDisplayTitle = ({ id, title = "", prompt }: StoredWorkbenchSession): string =>
  title.trim() || compactWorkbenchSearchText(prompt).slice(0, MAXIMUM_PROMPT_TITLE) || id;

const toResult = (
  session: StoredWorkbenchSession,
  entry: StructuredHistoryEntry,
  query: string,
): WorkbenchSearchResult => ({
  sessionId: session.id,
  sessionTitle: sessionDisplayTitle(session),
  match: "content",
  snippet: workbenchHistorySnippet(entry, query),
  occurredAt: entry.at,
  sequence: entry.sequence,
});

/** What was said in a conversation, and then what else was done there. */
function* findEntries(
  folder: SessionFolder,
  { sessionId, messages, others }: Candidates,
  query: string,
): Generator<WorkbenchSearchResult> {
  const session = loadListedSummary(folder, sessionId);
  if (!session) return;
  for (const sequence of [...messages, ...others]) {
    // A place from the index is only a candidate: without a match in the entry itself it gives no
    // result.
    const entry = readMatch(folder, sessionId, sequence, query);
    if (entry) yield toResult(session, entry, query);
  }
}

/**
 * The snippet is cut around the one word that the entry holds, since the whole query need not
 * stand there. Without such an entry the title is shown, and the result has no sequence to jump
 * to.
 */
function showWordsApart({ session, shown }: WordsApart): WorkbenchSearchResult {
  if (shown) return toResult(session, shown.entry, shown.word);
  const sessionTitle = sessionDisplayTitle(session);
  const { id: sessionId, updatedAt: occurredAt } = session;
  return { sessionId, sessionTitle, match: "title", snippet: sessionTitle, occurredAt };
}

/** Conversations that aren't found yet, each with the best that it has; `more` gets the rest of what stands there. */
function* findOthers(
  folder: SessionFolder,
  places: SearchPlaces,
  query: string,
  found: Set<string>,
  more: Generator<WorkbenchSearchResult>[],
): Generator<WorkbenchSearchResult> {
  for (const candidates of places.entries()) {
    const entries = findEntries(folder, candidates, query);
    // Kept even if the conversation was already found by its title, so that its entries can still
    // fill free room later.
    more.push(entries);
    if (found.has(candidates.sessionId)) continue;
    // Takes one result and leaves the generator open; a `for` loop with a break would close it and
    // lose the rest.
    const { value: best } = entries.next();
    if (!best) continue;
    found.add(best.sessionId);
    yield best;
  }
  // Runs after the loop, when `found` holds every conversation that gave a result above.
  yield* findWordsApart(folder, places, query, (id) => !found.has(id)).map(showWordsApart);
}

/** No conversation is found twice while there is another. */
function findResults(folder: SessionFolder, places: SearchPlaces, query: string): WorkbenchSearchResult[] {
  const summaries = places
    .titles(WORKBENCH_SEARCH_RESULT_LIMIT)
    .flatMap((id) => loadListedSummary(folder, id) ?? [])
    .sort((one, other) => other.updatedAt - one.updatedAt || (one.id < other.id ? -1 : 1));
  const titles = searchWorkbenchSessionSnapshots(summaries, query);
  const found = new Set(titles.map(({ sessionId }) => sessionId));
  const more: Generator<WorkbenchSearchResult>[] = [];
  const others = findOthers(folder, places, query, found, more).take(
    WORKBENCH_SEARCH_RESULT_LIMIT - found.size,
  );
  // Spreading is what runs `findOthers` and fills `more`, so it has to come before `more` is read.
  const results = [...titles, ...others];
  // With a limit of 50, say, and 42 results so far, 8 further entries are read.
  const room = Math.max(0, WORKBENCH_SEARCH_RESULT_LIMIT - results.length);
  const rest = more
    .values()
    .flatMap((entries) => entries)
    .take(room);
  return onePerSessionFirst([...results, ...rest]).slice(0, WORKBENCH_SEARCH_RESULT_LIMIT);
}

/**
 * Titles and prompts that match, best first, then what was said and done in the newest conversations, and those with
 * all words of the query, but apart. Nothing while the index lacks some.
 */
export function search(
  folder: SessionFolder,
  workspaceId: string,
  query: string,
): readonly WorkbenchSearchResult[] | undefined {
  const normalized = normalizeWorkbenchSearchText(query).slice(0, WORKBENCH_SEARCH_QUERY_MAX_LENGTH);
  // Without this, a query of nothing that can be searched would go to the index.
  if (normalized === "") return [];
  return searchPlaces(folder, workspaceId, normalized, (places) => findResults(folder, places, normalized));
}
