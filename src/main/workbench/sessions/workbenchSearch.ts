/*
 * Scores stored conversations against a query and returns a limited list of results with excerpts.
 * A generator tries the title, the prompt and the history entries of each session and yields a hit
 * for what matches, scored by a base weight for the place and a bonus for how well the query fits.
 * The hits of all sessions are sorted together, then the best one of each session moves to the
 * front, and only after that the limit cuts the list and excerpts are made. Texts and query go
 * through the same normalization before they are compared.
 */
import { isRecord, present } from "@corvane/client-sdk/validation/values.ts";
import { nameMatchesQuery } from "@corvane/localization/index.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import {
  WORKBENCH_SEARCH_QUERY_MAX_LENGTH,
  WORKBENCH_SEARCH_RESULT_LIMIT,
  compactWorkbenchSearchText,
  normalizeWorkbenchSearchText,
  workbenchSearchSnippet,
  type WorkbenchSearchResult,
} from "@corvane/client-sdk/workbench/search.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";

/**
 * The bonus in scoreOf is at most 120, so a title match has at least 1000 points and a prompt
 * match at most 820: nothing outranks a title. Prompt and entries do overlap, since a user message
 * equal to the query gets 740 and a prompt that matches loosely only 700.
 */
export const TITLE_WEIGHT = 1000;
export const PROMPT_WEIGHT = 700;
const MAXIMUM_PROMPT_TITLE = 80;

function jsonText(value: unknown): string {
  if (typeof value === "string") return value;
  try {
    // JSON.stringify returns undefined for undefined, as for a tool call without output yet.
    return JSON.stringify(value) ?? "";
  } catch {
    // Cyclic values and BigInts make stringify throw. The output then counts as empty, and the
    // title and content of the tool stay searchable.
    return "";
  }
}

function searchTexts(entry: StructuredHistoryEntry): readonly string[] {
  switch (entry.kind) {
    case "status":
    case "error":
      return [entry.message];
    case "user-message":
    case "agent-message":
      return [entry.text, ...(entry.attachments ?? []).map(({ name }) => name)];
    case "thought":
      return [entry.text];
    case "plan":
      return entry.entries.map(({ content }) => content);
    case "tool": {
      const { title, output, content = [] } = entry.toolCall;
      return [title, jsonText(output), ...content];
    }
    // An empty list joins to an empty string, so these kinds offer nothing to match.
    case "user-stopped":
    case "activity":
    case "compaction":
    case "runtime":
    case "legacy-log":
      return [];
  }
}

/** What a search looks through in an entry. */
export const workbenchHistorySearchText = (entry: StructuredHistoryEntry): string =>
  compactWorkbenchSearchText(searchTexts(entry).join(" "));

/**
 * Collects the leaves depth first and drops the keys: { a: 1, b: ["x", { c: 2 }] } gives [1, "x",
 * 2].
 */
function valuesOf(value: unknown): unknown[] {
  if (Array.isArray(value)) return value.flatMap(valuesOf);
  return isRecord(value) ? Object.values(value).flatMap(valuesOf) : [value];
}

/** The excerpt of a matching entry. A tool's output shows as JSON only when the match is nowhere else. */
export function workbenchHistorySnippet(entry: StructuredHistoryEntry, query: string): string {
  // In order of preference: the title with the content, then the title with the bare values of the
  // output. A null output gets here too, as its typeof is "object", and joins as an empty string.
  const readable: string[] = [];
  if (entry.kind === "tool" && typeof entry.toolCall.output === "object") {
    const { title, output, content = [] } = entry.toolCall;
    readable.push([title, ...content].join(" "), [title, ...valuesOf(output)].join(" "));
  }
  const normalizedQuery = normalizeWorkbenchSearchText(query);
  // With a base of 0 a match can score 0, so the test has to be for undefined and not for a falsy
  // score.
  const text = readable.find((each) => searchMatchScore(each, normalizedQuery, 0) !== undefined);
  return workbenchSearchSnippet(text ?? workbenchHistorySearchText(entry), query);
}

const weights: Partial<Record<StructuredHistoryEntry["kind"], number>> = {
  "user-message": 620,
  "agent-message": 600,
  plan: 520,
  tool: 480,
  error: 460,
  thought: 420,
};

/**
 * Of the kinds that have text, only "status" is without a weight of its own and gets 360.
 */
export const workbenchHistorySearchWeight = ({ kind }: StructuredHistoryEntry): number =>
  weights[kind] ?? 360;

/**
 * Both texts must be normalized already. With a base of 620, a text equal to the query gets 740,
 * one that starts with it 700, one that has it at position 10 gets 650, and from position 40 on it
 * is 620, as for a loose name match.
 */
function scoreOf(normalized: string, normalizedQuery: string, base: number): number | undefined {
  // Without this, an empty query would count an empty text as an exact match.
  if (normalized === "") return undefined;
  const position = normalized.indexOf(normalizedQuery);
  if (position === -1) return nameMatchesQuery(normalized, normalizedQuery) ? base : undefined;
  if (normalized === normalizedQuery) return base + 120;
  return position === 0 ? base + 80 : base + 40 - Math.min(position, 40);
}

/** The earlier the query stands in a text, the better; nothing means that it doesn't match. */
export const searchMatchScore = (text: string, normalizedQuery: string, base: number): number | undefined =>
  scoreOf(normalizeWorkbenchSearchText(text), normalizedQuery, base);

/**
 * A hit carries its source and not an excerpt, so that excerpts are made only for the hits that
 * stay within the limit.
 */
interface Hit extends Pick<WorkbenchSearchResult, "match" | "occurredAt" | "sequence"> {
  readonly session: StoredWorkbenchSession;
  readonly title: string;
  /** An entry, or the title or prompt. */
  readonly source: StructuredHistoryEntry | string;
  readonly score: number;
}

/**
 * The steps are joined with || so that a title which is blank once compacted falls through to the
 * prompt, as a missing one does.
 */
export const workbenchSearchSessionTitle = ({ id, title = "", prompt }: StoredWorkbenchSession): string =>
  compactWorkbenchSearchText(title) ||
  compactWorkbenchSearchText(prompt).slice(0, MAXIMUM_PROMPT_TITLE) ||
  id;

/** What matches in one conversation: its title, its prompt, its entries. */
function* workbenchSearchCandidates(session: StoredWorkbenchSession, query: string): Generator<Hit> {
  const { prompt, history, createdAt, updatedAt } = session;
  const title = workbenchSearchSessionTitle(session);
  const normalizedTitle = normalizeWorkbenchSearchText(title);
  const titleScore = scoreOf(normalizedTitle, query, TITLE_WEIGHT);
  if (titleScore !== undefined) {
    yield { session, title, match: "title", source: title, occurredAt: updatedAt, score: titleScore };
  }

  const normalizedPrompt = normalizeWorkbenchSearchText(prompt);
  const promptScore = scoreOf(normalizedPrompt, query, PROMPT_WEIGHT);
  const isPrompt = (text: string) => normalizeWorkbenchSearchText(text) === normalizedPrompt;
  // Mostly the prompt is a message of the conversation as well, and shall be found once.
  const isCovered = () =>
    normalizedPrompt === normalizedTitle ||
    history.some((entry) => entry.kind === "user-message" && isPrompt(entry.text));
  // The score is tested first because isCovered() may normalize every user message. A prompt equal
  // to the title is left out without loss: the title has then matched as well.
  if (promptScore !== undefined && !isCovered()) {
    yield { session, title, match: "content", source: prompt, occurredAt: createdAt, score: promptScore };
  }

  for (const entry of history) {
    const text = workbenchHistorySearchText(entry);
    const score = searchMatchScore(text, query, workbenchHistorySearchWeight(entry));
    if (score === undefined) continue;
    yield {
      session,
      title,
      match: "content",
      source: entry,
      occurredAt: entry.at,
      sequence: entry.sequence,
      score,
    };
  }
}

/** Puts what is found once more in a conversation behind all others, so that no limit hides them. */
export function onePerSessionFirst<Result extends Pick<WorkbenchSearchResult, "sessionId">>(
  results: readonly Result[],
): Result[] {
  // A Map keeps the order of insertion, so the input must be sorted already. Hits A1, A2, B1, A3
  // become A1, B1, A2, A3. The filter compares by identity, so equal but separate results are all
  // kept.
  const first = new Map<string, Result>();
  for (const result of results) if (!first.has(result.sessionId)) first.set(result.sessionId, result);
  return [...first.values(), ...results.filter((result) => first.get(result.sessionId) !== result)];
}

/** Searches conversations in memory, best match first; those without their history by title and prompt. */
export function searchWorkbenchSessionSnapshots(
  sessions: readonly StoredWorkbenchSession[],
  query: string,
): readonly WorkbenchSearchResult[] {
  const normalizedQuery = normalizeWorkbenchSearchText(query).slice(0, WORKBENCH_SEARCH_QUERY_MAX_LENGTH);
  // An empty query stands at position 0 of every text and would find everything.
  if (normalizedQuery === "") return [];
  // A session without an experience counts as "workbench". Equal scores are settled by the session
  // updated last, then by the later hit, then by the lower sequence, where titles and prompts
  // count as 0.
  const hits = sessions
    .filter(({ experience = "workbench" }) => experience === "workbench")
    .flatMap((session) => [...workbenchSearchCandidates(session, normalizedQuery)])
    .sort(
      (one, other) =>
        other.score - one.score ||
        other.session.updatedAt - one.session.updatedAt ||
        other.occurredAt - one.occurredAt ||
        (one.sequence ?? 0) - (other.sequence ?? 0),
    )
    .map((hit) => ({ ...hit, sessionId: hit.session.id }));
  // Cutting before this regrouping would let one long conversation use up the whole limit.
  return onePerSessionFirst(hits)
    .slice(0, WORKBENCH_SEARCH_RESULT_LIMIT)
    .map(({ sessionId, title, match, source, occurredAt, sequence }) =>
      present({
        sessionId,
        sessionTitle: title,
        match,
        snippet:
          typeof source === "string"
            ? workbenchSearchSnippet(source, normalizedQuery)
            : workbenchHistorySnippet(source, normalizedQuery),
        occurredAt,
        sequence,
      }),
    );
}
