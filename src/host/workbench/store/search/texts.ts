import type { SessionFolder } from "../folder.ts";
import { BLOCK_SIZE } from "./database.ts";
import { tokensOfText } from "./tokens.ts";

// The full-text engine writes out what it has gathered before every statement that could fail halfway:
// where thousands of entries follow each other, each statement here changes a single row.

/** A number for one more part of the conversation's texts. */
function nextPart({ sql }: SessionFolder, session: number): number {
  const open = sql.get`SELECT number, parts FROM search.blocks WHERE session = ${session} AND parts < 32` as
    | { number: number; parts: number }
    | undefined;
  if (open) {
    sql.run`UPDATE search.blocks SET parts = parts + 1 WHERE number = ${open.number}`;
    return open.number * BLOCK_SIZE + open.parts;
  }
  const added = sql.run`INSERT INTO search.blocks (session, parts, newest) VALUES (${session}, 1, 0)`;
  return Number(added.lastInsertRowid) * BLOCK_SIZE;
}

export interface IndexedEntry {
  readonly sequence: number;
  readonly occurred_at: number;
  readonly search_text: string;
}

/** Indexes the text of an entry, which keeps its numbers if it was indexed before. */
export function indexEntry(
  folder: SessionFolder,
  session: number,
  { sequence, occurred_at, search_text }: IndexedEntry,
): void {
  const { sql } = folder;
  const known = sql.all`SELECT number FROM search.parts WHERE session = ${session} AND sequence = ${sequence}
    ORDER BY number`.map(({ number }) => Number(number));
  for (const tokens of tokensOfText(search_text)) {
    let number = known.shift();
    if (number === undefined) {
      number = nextPart(folder, session);
      sql.run`INSERT INTO search.parts (number, session, sequence) VALUES (${number}, ${session}, ${sequence})`;
    }
    sql.run`INSERT OR REPLACE INTO search.texts (rowid, tokens) VALUES (${number}, ${tokens})`;
    sql.run`UPDATE search.blocks SET newest = ${occurred_at}
      WHERE number = ${Math.floor(number / BLOCK_SIZE)} AND newest < ${occurred_at}`;
  }
  for (const number of known) {
    sql.run`DELETE FROM search.parts WHERE number = ${number}`;
    sql.run`DELETE FROM search.texts WHERE rowid = ${number}`;
  }
}

export function forgetTexts({ sql }: SessionFolder, session: number): void {
  for (const { number } of sql.all`SELECT number FROM search.blocks WHERE session = ${session}`) {
    const first = Number(number) * BLOCK_SIZE;
    const last = first + BLOCK_SIZE - 1;
    sql.run`DELETE FROM search.texts WHERE rowid BETWEEN ${first} AND ${last}`;
    sql.run`DELETE FROM search.parts WHERE number BETWEEN ${first} AND ${last}`;
  }
  sql.run`DELETE FROM search.blocks WHERE session = ${session}`;
}
