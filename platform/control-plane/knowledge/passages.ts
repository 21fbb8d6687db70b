/*
 * Stores the text of document versions as ordered passages, indexes the terms in them and cuts
 * excerpts around matched terms. The revision number of a row also tells its state: positive for
 * finished text, negative while a version is being stored and zero for the title and tags. A new
 * text is inserted under the negative number, and finishPassages then swaps it in for the old one.
 * The excerpt functions work on the text they are given and touch no stored rows.
 */
import type { KnowledgePassageRecord, MarkedText } from "@corvane/client-sdk/knowledge/records.ts";
import { indexTerms, markTerms } from "../documents/text/terms.ts";
import { noteWords } from "../documents/text/words.ts";
import type { ControlPlane } from "../module.ts";
import { sliceRows } from "../storage/paging.ts";
import { fragment, type Row } from "../storage/fragments.ts";
import type { StoredDocument } from "./store.ts";

/** A passage of no version: it holds the title and the tags, by which a document is found whatever it says. */
export const TITLE_REVISION = 0;

/** Where a version's passages stand until the last of them is stored. Nobody searches or reads there. */
export const unfinished = (revision: number): number => -revision;

export type NewPassage = Omit<KnowledgePassageRecord, "ordinal">;

/**
 * A time that is null is left out, while 0, the very start of a recording, is kept.
 */
export const passageOf = (row: Row): KnowledgePassageRecord => ({
  ordinal: row["ordinal"] as number,
  headingPath: JSON.parse(row["heading_path"] as string) as string[],
  content: row["content"] as string,
  ...(row["start_ms"] !== null && { startMs: row["start_ms"] as number }),
  ...(row["end_ms"] !== null && { endMs: row["end_ms"] as number }),
});

/**
 * Headings are indexed along with the content, so a passage is also found by the words of the
 * headings above it.
 */
export const passageText = ({ headingPath, content }: Pick<NewPassage, "headingPath" | "content">): string =>
  [...headingPath, content].join("\n");

function insertPassage(
  plane: ControlPlane,
  { workspaceId, id }: StoredDocument,
  revision: number,
  ordinal: number,
  passage: NewPassage,
): void {
  const { headingPath, content, startMs = null, endMs = null } = passage;
  const { lastInsertRowid } = plane.sql.run`INSERT INTO knowledge_passages
      (revision, ordinal, heading_path, content, start_ms, end_ms, workspace_id, document_id)
    VALUES (${revision}, ${ordinal}, ${JSON.stringify(headingPath)}, ${content}, ${startMs}, ${endMs}, ${workspaceId}, ${id})`;
  const terms = indexTerms(passageText(passage));
  // The index row takes the rowid of the passage just inserted, which is what links the two.
  plane.sql
    .run`INSERT INTO knowledge_passage_index (rowid, terms) VALUES (${BigInt(lastInsertRowid)}, ${terms.join(" ")})`;
  noteWords(plane, terms);
}

/**
 * Ordinals go on from first, so that batches form one sequence: a batch starting at 50 gets 50, 51
 * and so on.
 */
export const insertPassages = (
  plane: ControlPlane,
  document: StoredDocument,
  revision: number,
  first: number,
  passages: readonly NewPassage[],
): void =>
  passages.forEach((passage, index) => insertPassage(plane, document, revision, first + index, passage));

export function dropPassages({ sql }: ControlPlane, document: StoredDocument, revision: number): void {
  sql.run`DELETE FROM knowledge_passages
    WHERE workspace_id = ${document.workspaceId} AND document_id = ${document.id} AND revision = ${revision}`;
}

/** Puts the new passages in the place of the old ones. */
export function finishPassages(plane: ControlPlane, document: StoredDocument, revision: number): void {
  // The old rows must go first, or they would stand beside the new ones under the same revision.
  // The processor runs both statements in one transaction, so the version isn't seen empty in
  // between.
  dropPassages(plane, document, revision);
  plane.sql
    .run`UPDATE knowledge_passages SET revision = ${revision} WHERE workspace_id = ${document.workspaceId}
    AND document_id = ${document.id} AND revision = ${unfinished(revision)}`;
}

export function indexTitle(plane: ControlPlane, document: StoredDocument): void {
  const { title, tags } = document;
  dropPassages(plane, document, TITLE_REVISION);
  insertPassage(plane, document, TITLE_REVISION, 0, { headingPath: [title], content: tags.join(" ") });
}

/** Only the newest and the published version are searched or read as text. */
export function dropOldPassages({ sql }: ControlPlane, document: StoredDocument): void {
  // With revision 5 and published revision 3, the rows of 0, 3 and 5 stay, and because of abs the
  // unfinished -3 and -5 do too. The query filters out a null publishedRevision, since NOT IN with
  // a NULL in its list is never true and nothing would be deleted.
  const kept = JSON.stringify([TITLE_REVISION, document.revision, document.publishedRevision]);
  sql.run`DELETE FROM knowledge_passages WHERE workspace_id = ${document.workspaceId}
    AND document_id = ${document.id} AND abs(revision) NOT IN (SELECT value FROM json_each(${kept}) WHERE value IS NOT NULL)`;
}

export function pageOfPassages(
  plane: ControlPlane,
  { workspaceId, id }: StoredDocument,
  revision: number,
  page: number,
  pageSize: number,
) {
  const select = fragment`SELECT * FROM knowledge_passages
    WHERE workspace_id = ${workspaceId} AND document_id = ${id} AND revision = ${revision} ORDER BY ordinal`;
  // Pages count from 1: page 3 with 20 to a page starts at offset 40.
  const { items, total } = sliceRows(plane, select, (page - 1) * pageSize, pageSize);
  return { items: items.map(passageOf), total, page, pageSize };
}

const EXCERPT_LENGTH = 180;
const LEAD_LENGTH = 40;

/** The lines of a Markdown table, which an excerpt does without. */
const TABLE_MARKS = /(?:\|\s*-{3,}\s*)+\||(?<!\\)\|/g;

/** On one line, where Chinese has no blank between its own. */
const onOneLine = (text: string) =>
  text
    .replace(TABLE_MARKS, " ")
    .replaceAll(String.raw`\|`, "|")
    .replace(/(?<=\p{Script=Han})\n(?=\p{Script=Han})/gu, "")
    .replace(/\s+/g, " ");

/** The match from which an excerpt shows most of the terms, close together, or -1. */
function bestMatch(marked: MarkedText, terms: readonly string[]): number {
  const wanted = new Set(terms);
  let [best, most] = [-1, 0];
  for (const [start, { matched: isMatch }] of marked.entries()) {
    if (!isMatch) continue;
    const shown = new Set<string>();
    // The lead before the match has its share set aside, which leaves 180 - 40 = 140 characters
    // for the match and what follows.
    let [room, score] = [EXCERPT_LENGTH - LEAD_LENGTH, 0];
    for (const { text, matched } of marked.slice(start)) {
      room -= onOneLine(text).length;
      if (room < 0) break;
      const found = matched ? indexTerms(text).filter((term) => wanted.has(term) && !shown.has(term)) : [];
      for (const term of found) shown.add(term);
      // The number of different terms outweighs the room left, which is at most 140. Two terms
      // with 30 left score 390, one term with 130 left scores 310. With equal numbers, more room
      // left means that the terms stand closer together.
      if (found.length > 0) score = shown.size * EXCERPT_LENGTH + room;
    }
    // The first match is taken even with a score of 0, as when it alone exceeds the room. On equal
    // scores the earlier match stays.
    if (best < 0 || score > most) [best, most] = [start, score];
  }
  return best;
}

/** The part of a text in which most of the terms stand. */
export function excerptOf(content: string, terms: readonly string[]): MarkedText {
  const marked = markTerms(content, terms);
  const first = bestMatch(marked, terms);
  const lead = first > 0 ? (marked[first - 1]?.text ?? "") : "";
  // The lead begins after the last line break or full-width sentence end in it. Without one, the
  // first word is dropped, as the slice may have split it: "ual report of the " becomes "report of
  // the ".
  const start = lead.slice(-LEAD_LENGTH).replace(/^.*[\n。！？]|^\S*\s(?=\S)/s, "");
  const pieces = first > 0 ? [{ text: start, matched: false }, ...marked.slice(first)] : marked;
  const excerpt: { text: string; matched: boolean }[] = [];
  let room = EXCERPT_LENGTH;
  for (const { text, matched } of pieces) {
    // Cutting by length can split a surrogate pair. toWellFormed replaces the lone half and keeps
    // the length, so the room is still counted correctly.
    const part = onOneLine(text).slice(0, room).toWellFormed();
    if (part !== "") excerpt.push({ text: part, matched });
    room -= part.length;
    if (room <= 0) break;
  }
  return excerpt;
}
