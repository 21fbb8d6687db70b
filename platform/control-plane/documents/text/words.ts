import { withoutAccents } from "@corvane/localization/nameSearch.ts";
import type { ControlPlane } from "../../module.ts";
import { fragment, joinFragments, sqlName, type Fragment, type Row } from "../../storage/fragments.ts";
import { matchAny, shareScores } from "./ranking.ts";

/** Shorter ones begin or stand in too many others. */
const MIN_BEGINNING_LENGTH = 4;
const MIN_PART_LENGTH = 6;
/** Of a whole query: each word that is looked up takes some 0.05 ms. */
const MAX_LIKE = 1200;
/** Of a long text, the longest words say most of what it is about. */
const MAX_BEGINNINGS = 24;
const MAX_PARTS = 6;

/** Those of plurals and cases, in languages whose words are indexed as they stand. */
const ENDING = /(?<=.{5})(?:e[nrs]?|[ns]|[аеиоуыьюя]+)$/;

export const withoutEnding = (word: string): string => word.replace(ENDING, "");

/** All words of the indexes, which find whole ones only: who looks for "Vertrag" also means "Mietverträge". */
export const createWords = `
  CREATE TABLE document_words (word TEXT PRIMARY KEY, plain TEXT NOT NULL) STRICT, WITHOUT ROWID;
  CREATE INDEX document_words_by_plain ON document_words (plain)`;

/** A migration for what an index has held before. */
export const noteWordsOf = (index: string): string => `
  CREATE VIRTUAL TABLE ${index}_words USING fts5vocab(${index}, row);
  INSERT OR IGNORE INTO document_words SELECT term, without_accents(term) FROM ${index}_words
    WHERE length(term) >= ${MIN_BEGINNING_LENGTH} AND term NOT GLOB '*[0-9]*';
  DROP TABLE ${index}_words`;

const isWord = (term: string) => term.length >= MIN_BEGINNING_LENGTH && !/\d/.test(term);

export function noteWords({ sql }: ControlPlane, terms: readonly string[]): void {
  const words = JSON.stringify([...new Set(terms.filter(isWord))]);
  sql.run`INSERT OR IGNORE INTO document_words SELECT value, without_accents(value) FROM json_each(${words})
    WHERE value NOT IN (SELECT word FROM document_words)`;
}

/** A term of a query, and the indexed words that begin with it or, if it is long, hold it. */
export interface WantedTerm {
  readonly term: string;
  readonly like: readonly string[];
}

export function selectLikeWords(terms: readonly string[]): Fragment {
  const keys = terms
    .filter(isWord)
    .toSorted((one, other) => other.length - one.length)
    .map((term) => ({ term, key: withoutEnding(withoutAccents(term)) }));
  const long = keys.filter(({ term }) => term.length >= MIN_PART_LENGTH);
  const tableOf = (some: typeof keys) =>
    fragment`AS MATERIALIZED (SELECT value ->> 'term', value ->> 'key' FROM json_each(${JSON.stringify(some)}))`;
  return fragment`WITH beginnings (term, part) ${tableOf(keys.slice(0, MAX_BEGINNINGS))},
      parts (term, part) ${tableOf(long.slice(0, MAX_PARTS))}
    SELECT term, word FROM beginnings CROSS JOIN document_words
      WHERE plain >= part AND plain < part || char(1114111)
    UNION ALL SELECT term, word FROM parts CROSS JOIN document_words WHERE instr(plain, part) > 1`;
}

export function withLikeWords(terms: readonly string[], rows: readonly Row[]): WantedTerm[] {
  const words = Map.groupBy(rows, (row) => row["term"]);
  const limit = Math.floor(MAX_LIKE / Math.max(1, words.size));
  return terms.map((term) => ({
    term,
    like: (words.get(term) ?? [])
      .map((row) => String(row["word"]))
      .filter((word) => word !== term)
      .toSorted((one, other) => one.length - other.length)
      .slice(0, limit),
  }));
}

/** Of a word that only holds what was asked for. */
const LIKE_WEIGHT = 0.25;

export const hitsOf = (index: string, term: number, words: readonly string[]): Fragment =>
  fragment`SELECT ${term} AS term, rowid AS passage, rank FROM ${sqlName(index)} WHERE ${sqlName(index)} MATCH ${matchAny(words)}`;

/** A text with ten words like a term says little more than one with a single one: what counts is how few have any. */
export function likeHitsOf(index: string, term: number, words: readonly string[]): Fragment {
  const all = fragment`(SELECT max(rowid) + 1.0 FROM ${sqlName(index)})`;
  const found = fragment`(SELECT count(*) FROM ${sqlName(index)} WHERE ${sqlName(index)} MATCH ${matchAny(words)})`;
  return fragment`SELECT term, passage, ${LIKE_WEIGHT} * (rank / 10 - ln(${all} / ${found})) FROM (${hitsOf(index, term, words)})`;
}

/** The passages that hold any of the terms or words like them, each with its rank: the lowest is the best. */
export const selectRanked = (index: string, wanted: readonly WantedTerm[]): Fragment => {
  const like = wanted.filter((term) => term.like.length > 0);
  const hits = [
    hitsOf(
      index,
      0,
      wanted.map(({ term }) => term),
    ),
    ...like.map((term) => likeHitsOf(index, 0, term.like)),
  ];
  return fragment`SELECT passage, sum(rank) AS rank FROM (${joinFragments(hits, " UNION ALL ")}) GROUP BY passage`;
};

export const allWords = (wanted: readonly WantedTerm[]): string[] =>
  wanted.flatMap(({ term, like }) => [term, ...like]);

/** Which terms a text with these words holds. */
export const heldTerms = (wanted: readonly WantedTerm[], words: ReadonlySet<string>): Set<string> =>
  new Set(
    wanted
      .filter(({ term, like }) => words.has(term) || like.some((word) => words.has(word)))
      .map(({ term }) => term),
  );

/** As `shareScores`, where a word that is only like a term counts half. */
export function shareLikeScores(
  wanted: readonly WantedTerm[],
  candidates: readonly ReadonlySet<string>[],
  enough?: number,
): number[] {
  const terms = wanted.map(({ term }) => term);
  const exact = shareScores(terms, candidates, enough);
  const like = shareScores(
    terms,
    candidates.map((words) => heldTerms(wanted, words)),
    enough,
  );
  return like.map((score, index) => (score + (exact[index] || 0)) / 2);
}
