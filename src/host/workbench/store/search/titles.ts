/*
 * Ranks a workspace's conversations by title and prompt in one SQL statement. The full-text match
 * only narrows down the candidates; the score then drops those whose text doesn't match after all.
 */
import { PROMPT_WEIGHT, TITLE_WEIGHT } from "../../../../main/workbench/sessions/workbenchSearch.ts";
import type { SessionFolder } from "../folder.ts";
import { indexQueryOf, toIndexedText } from "./tokens.ts";

/** What `searchMatchScore` gives, without a call for every one of thousands of texts. */
const scoreOf = (text: string, weight: number) => `CASE instr(${text}, :query)
  WHEN 0 THEN CASE WHEN workbench_matches_query(${text}, :query) THEN ${weight} END
  WHEN 1 THEN CASE WHEN ${text} = :query THEN ${weight + 120} ELSE ${weight + 80} END
  ELSE ${weight + 40} - min(instr(${text}, :query) - 1, 40) END`;

/**
 * A query at the eleventh character scores the weight plus 40 - 10 = 30; from the 41st on, only
 * the weight is left. A prompt equal to the title is scored once. With max(), SQLite takes
 * `occurred_at` from the row that had the best score.
 */
const BEST = `
  WITH found AS MATERIALIZED (
    SELECT sessions.id, updated_at, created_at, title, prompt FROM search.titles
    CROSS JOIN search.summaries ON session = titles.rowid
    CROSS JOIN search.sessions ON number = session
    WHERE titles MATCH :match AND workspace_id = :workspaceId
  )
  SELECT id, max(score) AS score FROM (
    SELECT id, updated_at, updated_at AS occurred_at, ${scoreOf("title", TITLE_WEIGHT)} AS score FROM found
    UNION ALL
    SELECT id, updated_at, created_at, ${scoreOf("prompt", PROMPT_WEIGHT)} FROM found WHERE prompt <> title
  )
  WHERE score IS NOT NULL GROUP BY id ORDER BY score DESC, updated_at DESC, occurred_at DESC, id LIMIT :limit
`;

/** The conversations whose titles and prompts match best. */
export function findTitles(
  { database }: SessionFolder,
  workspaceId: string,
  query: string,
  limit: number,
): string[] {
  return database
    .prepare(BEST)
    .all({ workspaceId, match: indexQueryOf(query), query: toIndexedText(query), limit })
    .map(({ id }) => String(id));
}
