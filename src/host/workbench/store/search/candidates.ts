/*
 * Finds the places in the search index where a query may stand, grouped by conversation with the
 * newest first. The index holds texts in numbered parts and parts in blocks, and each block row
 * names its conversation; matching parts are grouped by block, blocks lead to conversations, and
 * only then are the sequences of the entries read. Both searches are generators, so a caller that
 * stops early spares the reads for older conversations. What they yield are candidates, which the
 * caller has to check against the text.
 */
import type { SessionFolder } from "../folder.ts";
import { BLOCK_SIZE } from "./database.ts";
import type { Candidates, Scattered } from "./places.ts";
import { indexQueriesOf, indexQueryOfTerms } from "./tokens.ts";

/** So many places of a frequent word are looked at before all of them are. */
const LATEST_PARTS = 5000;

const blockOf = (part: number) => Math.floor(part / BLOCK_SIZE);

/**
 * The matching parts by the number of their block.
 */
type Parts = ReadonlyMap<number, readonly number[]>;

/**
 * Parts of one block have to follow each other, upwards or downwards: if a block came up again
 * later, its new list would replace the first. With blocks of 10, for example, 21, 25, 31 become
 * 2: [21, 25] and 3: [31].
 */
function groupByBlock(json: unknown): Parts {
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

/** The entries of one conversation, whose sequences are given as JSON. */
export function readCandidates({ sql }: SessionFolder, sessionId: string, sequences: unknown): Candidates {
  // Messages and other entries are split in one read, each newest first and, at the same time, by
  // rising sequence. The cross join makes SQLite start from the few given sequences and look each
  // one up.
  const row = sql.get`SELECT
      json_group_array(sequence ORDER BY occurred_at DESC, sequence) FILTER (WHERE is_message) AS messages,
      json_group_array(sequence ORDER BY occurred_at DESC, sequence) FILTER (WHERE NOT is_message) AS others
    FROM (SELECT sequence, occurred_at, kind IN ('user-message', 'agent-message') AS is_message
      FROM json_each(${String(sequences)}) CROSS JOIN main.workbench_history
        ON session_id = ${sessionId} AND sequence = value)`;
  const [messages, others] = [row?.messages, row?.others].map((each) => JSON.parse(String(each)) as number[]);
  return { sessionId, messages: messages ?? [], others: others ?? [] };
}

/**
 * An entry with several matching parts is given once, hence the DISTINCT. Blocks without a match
 * add nothing.
 */
function candidatesIn(folder: SessionFolder, sessionId: string, blocks: unknown, parts: Parts): Candidates {
  const own = (JSON.parse(String(blocks)) as number[]).flatMap((block) => parts.get(block) ?? []);
  const row = folder.sql.get`SELECT json_group_array(DISTINCT sequence) AS sequences FROM search.parts
    WHERE number IN (SELECT value FROM json_each(${JSON.stringify(own)}))`;
  return readCandidates(folder, sessionId, row?.sequences);
}

/** In their order, up to the first conversation with a block before the horizon: of those, not all parts are given. */
function* inOrder(
  folder: SessionFolder,
  workspaceId: string,
  parts: Parts,
  horizon = 0,
): Generator<Candidates> {
  // Blocks before the horizon are selected whether or not they match, so that a conversation
  // reaching back that far is noticed.
  for (const { id, blocks, first } of folder.sql.iterate`WITH wanted AS MATERIALIZED (
      SELECT value AS number FROM json_each(${JSON.stringify([...parts.keys()])}))
    SELECT id, json_group_array(blocks.number) AS blocks, min(blocks.number) AS first
    FROM search.sessions CROSS JOIN search.blocks ON blocks.session = sessions.number
    WHERE workspace_id = ${workspaceId} AND (blocks.number < ${horizon} OR blocks.number IN wanted)
    GROUP BY updated_at, id ORDER BY updated_at DESC, id`) {
    // Matches in those older blocks may be missing from `parts`, so this conversation and all
    // after it are left to a complete run.
    if (Number(first) < horizon) return;
    yield candidatesIn(folder, String(id), blocks, parts);
  }
}

/** The entries of a workspace that a query may stand in, those of the newest conversation first. */
export function* findCandidates(
  folder: SessionFolder,
  workspaceId: string,
  query: string,
): Generator<Candidates> {
  const { sql } = folder;
  const [match = "", ...words] = indexQueriesOf(query);
  // Key 0 is the first index query and the words follow from 1. An entry qualifies if one part
  // matches the first, or if its parts together match every word: with two words, keys 1 and 2 may
  // come from different parts. One part per entry is enough to lead back to it, and the ascending
  // order is what `groupByBlock` needs.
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
  // The highest row ids are taken first, and `first` is the lowest of those taken.
  const latest = sql.get`SELECT json_group_array(rowid) AS parts, min(rowid) AS first, count(*) AS count
    FROM (SELECT rowid FROM search.texts WHERE texts MATCH ${match} ORDER BY rowid DESC LIMIT ${LATEST_PARTS})`;
  const parts = groupByBlock(latest?.parts);
  // Fewer than the limit means that these are all the matches, so no horizon is needed.
  if (latest?.count !== LATEST_PARTS) return yield* inOrder(folder, workspaceId, parts);

  let given = 0;
  // The block of the lowest row may be cut in the middle, so the horizon lies one block after it.
  // With blocks of 10, for example, a lowest row of 57 gives block 5 and horizon 6.
  for (const candidates of inOrder(folder, workspaceId, parts, blockOf(Number(latest.first)) + 1)) {
    given += 1;
    yield candidates;
  }
  const all = sql.get`SELECT json_group_array(rowid) AS parts FROM search.texts WHERE texts MATCH ${match}`;
  // The complete run has the same order and begins with the conversations already given, so
  // dropping that many goes on at the first one left out.
  yield* inOrder(folder, workspaceId, groupByBlock(all?.parts)).drop(given);
}

/** The conversations of a workspace in which all of the words may stand, the newest first. */
export function* findScattered(
  folder: SessionFolder,
  workspaceId: string,
  words: readonly string[],
): Generator<Scattered> {
  const { sql } = folder;
  // Counting comes first, because the order of the lookups below depends on it.
  const matches = words.map((word) => {
    const match = indexQueryOfTerms([word]);
    const row = sql.get`SELECT count(*) AS count FROM search.texts WHERE texts MATCH ${match}`;
    return { word, match, count: Number(row?.count) };
  });
  /** By word, the sequences of the messages in each conversation. */
  const places = new Map<string, ReadonlyMap<number, unknown>>();
  // Undefined until the first word is looked up, which is different from empty: that means no
  // conversation is left.
  let common: number[] | undefined;
  // After a rare word, a frequent one is looked up in few conversations only.
  for (const { word, match } of matches.toSorted((one, other) => one.count - other.count)) {
    const among = common ? JSON.stringify(common) : null;
    // From the second word on, only blocks of the remaining conversations are searched. The
    // division drops the remainder, so rows 64 to 95 fall in block 2.
    const messages = new Map(
      sql.all`SELECT session, json_group_array(DISTINCT sequence) AS sequences
        FROM search.texts CROSS JOIN search.parts ON number = texts.rowid
        WHERE texts MATCH ${match} AND is_message AND (${among} IS NULL OR texts.rowid / 32 IN (
          SELECT number FROM search.blocks WHERE session IN (SELECT value FROM json_each(${among}))))
        GROUP BY session`.map((row) => [Number(row.session), row.sequences] as const),
    );
    places.set(word, messages);
    const titles = sql.all`SELECT rowid FROM search.titles WHERE titles MATCH ${match}`;
    // A word in the title counts as well, so the words may be divided between title and messages.
    const sessions = new Set([...messages.keys(), ...titles.map(({ rowid }) => Number(rowid))]);
    // The first word sets the list and each further one narrows it: [4, 7, 9] and then {7, 9, 12}
    // leave [7, 9].
    common = common?.filter((session) => sessions.has(session)) ?? [...sessions];
    if (common.length === 0) return;
  }
  // The lookups above span all workspaces; this is where the conversations of others fall out.
  for (const { id, number } of sql.iterate`SELECT id, number FROM search.sessions
    WHERE workspace_id = ${workspaceId} AND number IN (SELECT value FROM json_each(${JSON.stringify(common ?? [])}))
    ORDER BY updated_at DESC, id`) {
    const sessionId = String(id);
    // A word that stands only in the title has no sequences here and gives an empty list.
    const sequencesOf = (word: string) => places.get(word)?.get(Number(number)) ?? "[]";
    yield {
      sessionId,
      // Read on demand, so a conversation that the caller passes over costs no lookup of its
      // entries.
      messagesWith: (word) => readCandidates(folder, sessionId, sequencesOf(word)).messages,
    };
  }
}
