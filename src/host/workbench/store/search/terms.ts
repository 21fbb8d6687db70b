import type { SessionFolder } from "../folder.ts";
import { isUnusable, withSearchIndex } from "./database.ts";
import { indexQueryOfTerms } from "./tokens.ts";

/** More are found as fast by reading them all. */
const MAX_FOUND = 5000;

/**
 * The conversations that one of the terms may stand in, and those that the index doesn't know as they are now.
 * Gives nothing when that spares no reading.
 */
export function conversationsWithTerms(
  folder: SessionFolder,
  terms: readonly string[],
): readonly string[] | undefined {
  const { sql } = folder;
  try {
    const found = withSearchIndex(
      folder,
      () => sql.all`WITH matching AS MATERIALIZED (
          SELECT DISTINCT session FROM search.blocks WHERE number IN (
            SELECT rowid / 32 FROM search.texts WHERE texts MATCH ${indexQueryOfTerms(terms)})
        )
        SELECT state.session_id AS id FROM main.workbench_history_state AS state
        LEFT JOIN search.sessions AS known ON known.id = state.session_id AND known.workspace_id IS NOT NULL
          AND known.revision = state.revision AND known.generation IS state.generation
        WHERE known.number IS NULL OR known.number IN matching LIMIT ${MAX_FOUND + 1}`,
    );
    return found.length > MAX_FOUND ? undefined : found.map(({ id }) => String(id));
  } catch (failure) {
    if (!isUnusable(failure)) throw failure;
    return undefined;
  }
}
