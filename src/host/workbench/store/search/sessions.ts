/*
 * Gathers ids in one set from three passes over the places that `searchPlaces` hands in: titles
 * and prompts in a single SQL query, then single messages, then words that stand apart. The
 * message pass skips what a title or prompt already gave, since reading messages is the slower
 * way. The result is undefined while part of the index is still to be built.
 */
import type { SessionFolder } from "../folder.ts";
import { readMatch } from "./entries.ts";
import { findWordsApart } from "./scattered.ts";
import { searchPlaces } from "./searching.ts";

/** The conversations of a workspace that the query stands in: in the title, the prompt and the messages. */
export const findSessions = (
  folder: SessionFolder,
  workspaceId: string,
  query: string,
  among?: readonly string[],
): string[] | undefined =>
  searchPlaces(folder, workspaceId, query, (places) => {
    const rows = folder.sql.all`SELECT id FROM workbench_listed_sessions
      WHERE id IN (SELECT value FROM json_each(${JSON.stringify(places.titles(Number.MAX_SAFE_INTEGER))}))
        AND (workbench_name_matches(summary_json ->> '$.title', ${query})
          OR workbench_name_matches(summary_json ->> '$.prompt', ${query}))`;
    const found = new Set(rows.map(({ id }) => String(id)));
    const wanted = among && new Set(among);
    // Without `among`, `wanted` is undefined, and undefined is not false, so no conversation is
    // shut out.
    const isOpen = (sessionId: string) => !found.has(sessionId) && wanted?.has(sessionId) !== false;
    for (const { sessionId, messages } of places.entries()) {
      if (isOpen(sessionId) && messages.some((each) => readMatch(folder, sessionId, each, query)))
        found.add(sessionId);
    }
    for (const { sessionId } of findWordsApart(folder, places, query, isOpen)) found.add(sessionId);
    return [...found];
  });
