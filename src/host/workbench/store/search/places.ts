import type { SessionFolder } from "../folder.ts";
import { findCandidates } from "./candidates.ts";
import { findTitles } from "./titles.ts";

/** Entries of one conversation that a query may stand in. */
export interface Candidates {
  readonly sessionId: string;
  readonly updatedAt: number;
  /** None of the entries is newer. */
  readonly newest: number;
  readonly sequences: readonly number[];
}

/** Where in a workspace a query may stand. */
export interface SearchPlaces {
  /** The conversations whose titles and prompts match best, and perhaps others. */
  titles(limit: number): readonly string[];
  /** Those of the newest conversations first. */
  entries(): Iterable<Candidates>;
}

export type FindPlaces = (folder: SessionFolder, workspaceId: string, query: string) => SearchPlaces;

export const indexedPlaces: FindPlaces = (folder, workspaceId, query) => ({
  titles: (limit) => findTitles(folder, workspaceId, query, limit),
  entries: () => findCandidates(folder, workspaceId, query),
});

/** All that there is, for want of an index. */
export const allPlaces: FindPlaces = ({ sql }, workspaceId) => ({
  titles: () =>
    sql.all`SELECT id FROM workbench_listed_sessions
      WHERE workspace_id = ${workspaceId} AND experience = 'workbench'`.map(({ id }) => String(id)),
  *entries() {
    for (const row of sql.iterate`SELECT id, updated_at, max(occurred_at) AS newest,
        json_group_array(sequence) AS sequences
      FROM workbench_listed_sessions JOIN main.workbench_history ON session_id = id
      WHERE workspace_id = ${workspaceId} AND experience = 'workbench'
      GROUP BY id ORDER BY updated_at DESC, newest DESC`) {
      yield {
        sessionId: String(row.id),
        updatedAt: Number(row.updated_at),
        newest: Number(row.newest),
        sequences: JSON.parse(String(row.sequences)) as number[],
      };
    }
  },
});
