import { queryTerms } from "./terms.ts";

/** Among many more, those that matter would count for little. */
const FEW_TERMS = 24;
/** Fewer say nothing, as in "How are you?". */
const LEAST_ASKED = 3;
const MAX_PIECES = 3;
/** The more terms, the longer all other searches wait. */
const MAX_TERMS = 600;
/** In characters. */
const MAX_LENGTH = 20_000;

/** An address may hold a question mark, and a date dots. Mails often have lines that end within a sentence. */
const SENTENCE_END = /(?<=[。！？])|(?<=[.!?])(?!\w)|(?<=\n)(?![> ]*\p{Ll})/u;
/** In Japanese letters, no mark shows one. */
const QUESTION = /(?:[?？]|か。)$/;

/** What a long text is for may stand before or behind what was pasted. */
const endsOf = <Whole extends string | string[]>(whole: Whole, maximum: number) =>
  [whole.slice(0, maximum / 2), whole.slice(Math.max(maximum / 2, whole.length - maximum / 2))] as const;

/**
 * The terms of a question in parts, each to be looked up by itself. A letter has several: what it asks, how it begins,
 * and all of it in pieces, since it may want something anywhere.
 */
export function askedParts(text: string): string[][] {
  const read = endsOf(text, MAX_LENGTH).join("").toWellFormed();
  const terms = endsOf(queryTerms(read), MAX_TERMS).flat();
  if (terms.length <= FEW_TERMS) return terms.length > 0 ? [terms] : [];
  const questions = read.split(SENTENCE_END).filter((sentence) => QUESTION.test(sentence));
  // Where no mark ends what stands before it, the question itself comes last.
  const lasts = questions.flatMap((question) => queryTerms(question).slice(-FEW_TERMS));
  const asked = [...new Set(lasts)].slice(0, FEW_TERMS);
  const count = Math.min(MAX_PIECES, Math.floor(terms.length / FEW_TERMS));
  const length = Math.ceil(terms.length / count);
  const pieces = Array.from({ length: count }, (_, index) =>
    terms.slice(index * length, (index + 1) * length),
  );
  return [...(asked.length < LEAST_ASKED ? [] : [asked]), terms.slice(0, FEW_TERMS), ...pieces];
}

/** The best hits of each part first. */
export const inTurn = <Hit>(parts: readonly (readonly Hit[])[]): Hit[] =>
  Array.from({ length: Math.max(0, ...parts.map((hits) => hits.length)) }, (_, place) =>
    parts.flatMap((hits) => hits.slice(place, place + 1)),
  ).flat();
