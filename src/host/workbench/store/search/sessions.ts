import type { SessionFolder } from "../folder.ts";
import { findCandidates } from "./candidates.ts";
import { readMatch } from "./matches.ts";
import { indexQueryOf } from "./tokens.ts";

const isMessage = (kind: string) => kind === "user-message" || kind === "agent-message";

/** The conversations of a workspace that the query stands in: in the title, the prompt or a message. */
export function findSessions(
  folder: SessionFolder,
  workspaceId: string,
  query: string,
  among?: readonly string[],
): string[] {
  const wanted = among && new Set(among);
  const rows = folder.sql.all`SELECT workbench_sessions.id FROM search.titles
    CROSS JOIN search.sessions ON number = titles.rowid
    CROSS JOIN main.workbench_sessions ON workbench_sessions.id = sessions.id
    WHERE titles MATCH ${indexQueryOf(query)} AND sessions.workspace_id = ${workspaceId}
      AND (workbench_name_matches(summary_json ->> '$.title', ${query})
        OR workbench_name_matches(summary_json ->> '$.prompt', ${query}))`;
  const found = new Set(rows.map(({ id }) => String(id)));
  for (const { sessionId, sequences } of findCandidates(folder, workspaceId, query)) {
    if (found.has(sessionId) || wanted?.has(sessionId) === false) continue;
    const isFound = sequences.some((sequence) => {
      const entry = readMatch(folder, sessionId, sequence, query);
      return entry && isMessage(entry.kind);
    });
    if (isFound) found.add(sessionId);
  }
  return [...found];
}
