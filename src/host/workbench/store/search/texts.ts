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
  const added = sql.run`INSERT INTO search.blocks (session, parts) VALUES (${session}, 1)`;
  return Number(added.lastInsertRowid) * BLOCK_SIZE;
}

/**
 * Puts the part's tokens in the place of what it had. A part that goes is emptied, not deleted: the engine's
 * own row numbers, which `run` would report then, are too large for it.
 */
function writePart({ sql }: SessionFolder, number: number, tokens: string): void {
  sql.run`INSERT OR REPLACE INTO search.texts (rowid, tokens) VALUES (${number}, ${tokens})`;
}

/** Indexes the text of an entry, which keeps its numbers if it was indexed before. */
export function indexEntry(
  folder: SessionFolder,
  session: number,
  sequence: number,
  text: string,
  isMessage: boolean,
): void {
  const { sql } = folder;
  const known = sql.all`SELECT number FROM search.parts WHERE session = ${session} AND sequence = ${sequence}
    ORDER BY number`.map(({ number }) => Number(number));
  if (known.length > 0)
    sql.run`UPDATE search.parts SET is_message = ${Number(isMessage)}
      WHERE session = ${session} AND sequence = ${sequence}`;
  for (const tokens of tokensOfText(text)) {
    let number = known.shift();
    if (number === undefined) {
      number = nextPart(folder, session);
      sql.run`INSERT INTO search.parts (number, session, sequence, is_message)
        VALUES (${number}, ${session}, ${sequence}, ${Number(isMessage)})`;
    }
    writePart(folder, number, tokens);
  }
  for (const number of known) writePart(folder, number, "");
}

export function forgetTexts(folder: SessionFolder, session: number): void {
  const { sql } = folder;
  for (const { number } of sql.all`SELECT number FROM search.parts WHERE session = ${session}`) {
    writePart(folder, Number(number), "");
  }
  sql.run`DELETE FROM search.parts WHERE session = ${session}`;
  sql.run`DELETE FROM search.blocks WHERE session = ${session}`;
}
