import type { SessionFolder } from "../folder.ts";
import { BLOCK_SIZE } from "./database.ts";
import type { Candidates } from "./places.ts";
import { indexQueriesOf } from "./tokens.ts";

/** So many places of a frequent word are looked at before all of them are. */
const LATEST_PARTS = 200;

const blockOf = (part: number) => Math.floor(part / BLOCK_SIZE);

function groupByBlock(json: unknown): Map<number, number[]> {
  const blocks = new Map<number, number[]>();
  let last = -1;
  let own: number[] = [];
  for (const part of JSON.parse(String(json)) as number[]) {
    const block = blockOf(part);
    if (block !== last) blocks.set(block, (own = []));
    own.push(part);
    last = block;
  }
  return blocks;
}

/** In their order, up to the first block before the horizon: of those, not all parts are given. */
function* inOrder(
  { sql }: SessionFolder,
  workspaceId: string,
  parts: ReadonlyMap<number, readonly number[]>,
  horizon = 0,
): Generator<Candidates> {
  for (const row of sql.iterate`SELECT sessions.id, updated_at, blocks.number, newest
    FROM search.sessions CROSS JOIN search.blocks ON blocks.session = sessions.number
    WHERE workspace_id = ${workspaceId} AND (blocks.number < ${horizon}
      OR blocks.number IN (SELECT value FROM json_each(${JSON.stringify([...parts.keys()])})))
    ORDER BY updated_at DESC, newest DESC`) {
    const number = Number(row.number);
    if (number < horizon) return;
    const entries = sql.all`SELECT DISTINCT sequence FROM search.parts
      WHERE number IN (SELECT value FROM json_each(${JSON.stringify(parts.get(number))}))`;
    yield {
      sessionId: String(row.id),
      updatedAt: Number(row.updated_at),
      newest: Number(row.newest),
      sequences: entries.map(({ sequence }) => Number(sequence)),
    };
  }
}

/** The entries of a workspace that a query may stand in, those of the newest conversations first. */
export function* findCandidates(
  folder: SessionFolder,
  workspaceId: string,
  query: string,
): Generator<Candidates> {
  const { sql } = folder;
  const [match = "", ...words] = indexQueriesOf(query);
  if (words.length > 0) {
    // A long text's words may stand in different parts of it.
    const both = sql.get`SELECT json_group_array(number) AS parts FROM (
      SELECT min(parts.number) AS number FROM json_each(${JSON.stringify([match, ...words])}) AS wanted
      CROSS JOIN search.texts ON texts MATCH wanted.value
      CROSS JOIN search.parts ON parts.number = texts.rowid
      GROUP BY session, sequence
      HAVING min(wanted.key) = 0 OR count(DISTINCT wanted.key) = ${words.length} ORDER BY 1)`;
    return yield* inOrder(folder, workspaceId, groupByBlock(both?.parts));
  }
  const latest = sql.get`SELECT json_group_array(rowid) AS parts, min(rowid) AS first, count(*) AS count
    FROM (SELECT rowid FROM search.texts WHERE texts MATCH ${match} ORDER BY rowid DESC LIMIT ${LATEST_PARTS})`;
  const parts = groupByBlock(latest?.parts);
  if (latest?.count !== LATEST_PARTS) return yield* inOrder(folder, workspaceId, parts);

  let given = 0;
  for (const candidates of inOrder(folder, workspaceId, parts, blockOf(Number(latest.first)) + 1)) {
    given += 1;
    yield candidates;
  }
  const all = sql.get`SELECT json_group_array(rowid) AS parts FROM search.texts WHERE texts MATCH ${match}`;
  yield* inOrder(folder, workspaceId, groupByBlock(all?.parts)).drop(given);
}
