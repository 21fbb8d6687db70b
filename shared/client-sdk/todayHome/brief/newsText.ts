/*
 * Cuts a summary into a lead sentence and into chunks, both at sentence ends where possible. The
 * chunks depend on the lead: where todayNewsLeadSentence finds no usable one, there are none at
 * all.
 */
import type { TodayNewsItem } from "./materials.ts";

/** A summary of news in pieces that can be read or quoted alone. */

const SENTENCE = /[^]+?(?:[。！？]+[”’」』）)\]}]*|[.!?]+["'”’）)\]}]*(?=\s|$)|$)/g;
const MIN_LEAD = 20;
const MAX_PIECE = 180;
const MAX_CHUNKS = 16;

/** The end of the first piece: between two words, where there are some. */
function cutOf(text: string): number {
  // A last space at index 150 cuts there; one before 80 would leave too short a piece, so the cut
  // falls at 180.
  const space = text.lastIndexOf(" ", MAX_PIECE - 1);
  return space >= 80 ? space : MAX_PIECE;
}

const sentencesOf = (text: string) => (text.match(SENTENCE) ?? [text]).map((sentence) => sentence.trim());

export function todayNewsLeadSentence({
  title,
  summary,
}: Pick<TodayNewsItem, "title" | "summary">): string | undefined {
  const text = summary.trim();
  if (text.length < MIN_LEAD || text === title.trim()) return undefined;
  const lead = sentencesOf(text).find(({ length }) => length >= MIN_LEAD && length <= MAX_PIECE);
  if (lead !== undefined) return lead;
  return text.length <= MAX_PIECE ? text : text.slice(0, cutOf(text));
}

export function todayNewsSummaryChunks(item: Pick<TodayNewsItem, "title" | "summary">): string[] {
  if (todayNewsLeadSentence(item) === undefined) return [];
  const chunks = new Set<string>();
  const add = (piece: string) => piece.trim().length >= 4 && chunks.add(piece.trim());
  for (let rest of sentencesOf(item.summary)) {
    while (rest.length > MAX_PIECE) {
      // The cut is at least 80, so the rest shrinks with each round and the loop ends.
      const cut = cutOf(rest);
      add(rest.slice(0, cut));
      rest = rest.slice(cut).trim();
    }
    add(rest);
  }
  return [...chunks].slice(0, MAX_CHUNKS);
}
