import type { SessionFolder } from "../folder.ts";
import { readMatch } from "./entries.ts";
import { searchPlaces } from "./searching.ts";

const isMessage = (kind: string) => kind === "user-message" || kind === "agent-message";

/** The conversations of a workspace that the query stands in: in the title, the prompt or a message. */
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
    for (const { sessionId, sequences } of places.entries()) {
      if (found.has(sessionId) || wanted?.has(sessionId) === false) continue;
      const isFound = sequences.some((sequence) => {
        const entry = readMatch(folder, sessionId, sequence, query);
        return entry && isMessage(entry.kind);
      });
      if (isFound) found.add(sessionId);
    }
    return [...found];
  });
