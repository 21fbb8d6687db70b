import type { SessionFolder } from "../folder.ts";
import { findCandidates, findScattered, readCandidates } from "./candidates.ts";
import { findTitles } from "./titles.ts";

/** Entries of one conversation that a query may stand in, the latest first. */
export interface Candidates {
  readonly sessionId: string;
  /** What people and agents have said. */
  readonly messages: readonly number[];
  readonly others: readonly number[];
}

/** A conversation whose title, prompt and messages may have all of some words, though apart. */
export interface Scattered {
  readonly sessionId: string;
  readonly messagesWith: (word: string) => readonly number[];
}

/** Where in a workspace a query may stand. */
export interface SearchPlaces {
  /** The conversations whose titles and prompts match best, and perhaps others. */
  titles(limit: number): readonly string[];
  /** Those of the newest conversation first. */
  entries(): Iterable<Candidates>;
  /** The newest first. */
  scattered(words: readonly string[]): Iterable<Scattered>;
}

export type FindPlaces = (folder: SessionFolder, workspaceId: string, query: string) => SearchPlaces;

export const indexedPlaces: FindPlaces = (folder, workspaceId, query) => ({
  titles: (limit) => findTitles(folder, workspaceId, query, limit),
  entries: () => findCandidates(folder, workspaceId, query),
  scattered: (words) => findScattered(folder, workspaceId, words),
});

/** All that there is, for want of an index. */
export const allPlaces: FindPlaces = (folder, workspaceId) => {
  const { sql } = folder;
  const ids = sql.all`SELECT id FROM workbench_listed_sessions
    WHERE workspace_id = ${workspaceId} AND experience = 'workbench' ORDER BY updated_at DESC, id`.map(
    ({ id }) => String(id),
  );
  const readAll = (id: string) =>
    readCandidates(
      folder,
      id,
      sql.get`SELECT json_group_array(sequence) AS sequences FROM main.workbench_history WHERE session_id = ${id}`
        ?.sequences,
    );
  return {
    titles: () => ids,
    entries: () => ids.values().map(readAll),
    scattered: () =>
      ids.values().map((sessionId) => {
        const { messages } = readAll(sessionId);
        return { sessionId, messagesWith: () => messages };
      }),
  };
};
