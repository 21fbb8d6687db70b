import { nameMatchesQuery } from "@corvane/localization/index.ts";
import type { StructuredHistoryEntry } from "../../../shared/workbench/history.ts";
import {
  WORKBENCH_SEARCH_QUERY_MAX_LENGTH,
  WORKBENCH_SEARCH_RESULT_LIMIT,
  WORKBENCH_SEARCH_SNIPPET_MAX_LENGTH,
  type WorkbenchSearchResult,
} from "../../../shared/workbench/search.ts";
import type { StoredWorkbenchSession } from "../../../shared/workbench/sessions.ts";
import { present } from "./storedValues.ts";

const TITLE_WEIGHT = 1000;
const PROMPT_WEIGHT = 700;
const MAXIMUM_PROMPT_TITLE = 80;

export const compactWorkbenchSearchText = (text: string): string => text.replace(/\s+/g, " ").trim();

/** The form in which texts and queries are compared. */
export const normalizeWorkbenchSearchText = (text: string): string =>
  compactWorkbenchSearchText(text).normalize("NFKC").toLocaleLowerCase();

function jsonText(value: unknown): string {
  if (typeof value === "string") return value;
  try {
    return JSON.stringify(value) ?? "";
  } catch {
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

const weights: Partial<Record<StructuredHistoryEntry["kind"], number>> = {
  "user-message": 620,
  "agent-message": 600,
  plan: 520,
  tool: 480,
  error: 460,
  thought: 420,
};

export const workbenchHistorySearchWeight = ({ kind }: StructuredHistoryEntry): number =>
  weights[kind] ?? 360;

/** The earlier the query stands in a text, the better; nothing means that it doesn't match. */
export function searchMatchScore(text: string, normalizedQuery: string, base: number): number | undefined {
  const normalized = normalizeWorkbenchSearchText(text);
  if (normalized === "") return undefined;
  const position = normalized.indexOf(normalizedQuery);
  if (position === -1) return nameMatchesQuery(normalized, normalizedQuery) ? base : undefined;
  if (normalized === normalizedQuery) return base + 120;
  return position === 0 ? base + 80 : base + 40 - Math.min(position, 40);
}

/** The part of a text that shows the match. */
export function workbenchSearchSnippet(text: string, query: string): string {
  const whole = compactWorkbenchSearchText(text).normalize("NFKC");
  if (whole.length <= WORKBENCH_SEARCH_SNIPPET_MAX_LENGTH) return whole;
  // Room for an ellipsis at either end.
  const length = WORKBENCH_SEARCH_SNIPPET_MAX_LENGTH - 2;
  const position = whole.toLocaleLowerCase().indexOf(normalizeWorkbenchSearchText(query));
  const start = Math.max(0, position - length / 2);
  const end = Math.min(whole.length, start + length);
  return `${start > 0 ? "…" : ""}${whole.slice(start, end)}${end < whole.length ? "…" : ""}`;
}

interface Candidate {
  readonly match: WorkbenchSearchResult["match"];
  readonly text: string;
  readonly occurredAt: number;
  readonly sequence?: number;
  readonly weight: number;
}

const workbenchSearchSessionTitle = ({ id, title = "", prompt }: StoredWorkbenchSession): string =>
  compactWorkbenchSearchText(title) ||
  compactWorkbenchSearchText(prompt).slice(0, MAXIMUM_PROMPT_TITLE) ||
  id;

function* workbenchSearchCandidates(session: StoredWorkbenchSession, title: string): Generator<Candidate> {
  const { prompt, history, createdAt, updatedAt } = session;
  yield { match: "title", text: title, occurredAt: updatedAt, weight: TITLE_WEIGHT };

  // Mostly the prompt is a message of the conversation too, and shall be found once.
  const normalizedPrompt = normalizeWorkbenchSearchText(prompt);
  const isCovered =
    normalizedPrompt === normalizeWorkbenchSearchText(title) ||
    history.some(
      (entry) =>
        entry.kind === "user-message" && normalizeWorkbenchSearchText(entry.text) === normalizedPrompt,
    );
  if (!isCovered) {
    const text = compactWorkbenchSearchText(prompt);
    yield { match: "content", text, occurredAt: createdAt, weight: PROMPT_WEIGHT };
  }

  for (const entry of history) {
    const text = workbenchHistorySearchText(entry);
    const { at: occurredAt, sequence } = entry;
    yield { match: "content", text, occurredAt, sequence, weight: workbenchHistorySearchWeight(entry) };
  }
}

/** Searches conversations in memory, best match first; those without their history by title and prompt. */
export function searchWorkbenchSessionSnapshots(
  sessions: readonly StoredWorkbenchSession[],
  query: string,
): readonly WorkbenchSearchResult[] {
  const normalizedQuery = normalizeWorkbenchSearchText(query).slice(0, WORKBENCH_SEARCH_QUERY_MAX_LENGTH);
  if (normalizedQuery === "") return [];
  return sessions
    .filter(({ experience = "workbench" }) => experience === "workbench")
    .flatMap((session) => {
      const sessionTitle = workbenchSearchSessionTitle(session);
      return [...workbenchSearchCandidates(session, sessionTitle)].flatMap((candidate) => {
        const score = searchMatchScore(candidate.text, normalizedQuery, candidate.weight);
        return score === undefined ? [] : { session, sessionTitle, candidate, score };
      });
    })
    .sort(
      (one, other) =>
        other.score - one.score ||
        other.session.updatedAt - one.session.updatedAt ||
        other.candidate.occurredAt - one.candidate.occurredAt ||
        (one.candidate.sequence ?? 0) - (other.candidate.sequence ?? 0),
    )
    .slice(0, WORKBENCH_SEARCH_RESULT_LIMIT)
    .map(({ session, sessionTitle, candidate: { match, text, occurredAt, sequence } }) =>
      present({
        sessionId: session.id,
        sessionTitle,
        match,
        snippet: workbenchSearchSnippet(text, normalizedQuery),
        occurredAt,
        sequence,
      }),
    );
}
