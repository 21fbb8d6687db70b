import {
  initialsNeeded,
  toInitialCode,
  withoutAccents,
  wordsOfQuery,
} from "@corvane/localization/nameSearch.ts";

/**
 * What the search index knows a text by: every two neighbouring characters where the first is Chinese,
 * Japanese or Korean, every three elsewhere without accents, and every three pinyin initials. They indicate where a query may
 * occur, in any language; only the text itself confirms a match.
 */

/** A long text is indexed in parts, each of which runs on into the next for the length of a query. */
const PART = 2000;
const MAX_QUERY_LENGTH = 100;

const BLANK = 0x20;
const FIRST_WIDE = 0x2e80;

// Private-use characters distinguish the token kinds, and replace characters that would split a token.
const PRIVATE = 0xe000;
const SURROGATE_SHIFT = 0x1000;
const INITIALS = 0xe080;
const NEEDED = 0xe090;
const MAX_NEEDED = 9;

/** By the code unit of a text, the one that stands for it in tokens. */
const tokenUnits = Uint16Array.from({ length: 0x1_0000 }, (_, code) => {
  if (code < 0x80) return /[a-z0-9]/.test(String.fromCharCode(code)) ? code : PRIVATE + code;
  return code >= 0xd800 && code < 0xe000 ? code + SURROGATE_SHIFT : code;
});

/**
 * The text for comparisons inside of the index, which counts characters: there each UTF-16 code unit is one,
 * as it is here.
 */
export const toIndexedText = (text: string): string =>
  text.replace(/[\ud800-\udfff]/g, (half) => String.fromCharCode(half.charCodeAt(0) + SURROGATE_SHIFT));

/** Made for speed: years of conversations are hundreds of millions of tokens. */
class TokenList {
  readonly #units = new Uint16Array(20 * (PART + MAX_QUERY_LENGTH));
  #length = 0;
  /** Most tokens come again soon, and count once. */
  readonly #recent = new Float64Array(0x1000);

  /** Up to three code units, and 0 where there is none. */
  add(kind: number, first: number, second: number, third: number): void {
    const token = (first * 0x1_0000 + second) * 0x1_0000 + third + (kind && 0.5);
    const slot = (kind + first * 961 + second * 31 + third) & 0xfff;
    if (this.#recent[slot] === token) return;
    this.#recent[slot] = token;
    this.#put(kind);
    this.#put(first);
    this.#put(second);
    this.#put(third);
    this.#units[this.#length++] = BLANK;
  }

  /** Gives the tokens, parted by blanks, and begins a new list. */
  take(): string {
    const text = Buffer.from(this.#units.buffer, 0, 2 * this.#length).toString("utf16le");
    this.#length = 0;
    this.#recent.fill(0);
    return text;
  }

  #put(code: number): void {
    if (code !== 0) this.#units[this.#length++] = tokenUnits[code] as number;
  }
}

const tokens = new TokenList();

/** Of a whole text, the tokens of each of its parts. */
export function* tokensOfText(whole: string): Generator<string> {
  const text = withoutAccents(whole);
  const needed = Math.min(initialsNeeded(Math.min(whole.length, text.length)), MAX_NEEDED);
  for (let start = 0; start < text.length; start += PART) {
    const end = Math.min(text.length, start + PART + MAX_QUERY_LENGTH - 1);
    const codeAt = (at: number) => (at < end ? text.charCodeAt(at) : 0);
    let hasInitials = false;
    for (let at = start; at < end; at += 1) {
      const first = codeAt(at);
      const second = codeAt(at + 1);
      hasInitials ||= toInitialCode(first) !== first;
      if (first >= FIRST_WIDE) tokens.add(0, first, second, 0);
      else {
        tokens.add(0, first, 0, 0);
        tokens.add(0, first, second, codeAt(at + 2));
      }
    }
    if (hasInitials) {
      tokens.add(NEEDED + needed, 0, 0, 0);
      for (let at = start; at < end; at += 1) {
        const first = toInitialCode(codeAt(at));
        const second = toInitialCode(codeAt(at + 1));
        tokens.add(INITIALS, first, second, toInitialCode(codeAt(at + 2)));
        if (needed <= 2) tokens.add(INITIALS, first, second, 0);
        if (needed === 1) tokens.add(INITIALS, first, 0, 0);
      }
    }
    yield tokens.take();
  }
}

const takeAll = (operator: string) =>
  tokens
    .take()
    .trimEnd()
    .split(" ")
    .map((token) => `"${token}"`)
    .join(` ${operator} `);

function plainQueryOf(query: string): string {
  const { length } = query.slice(0, MAX_QUERY_LENGTH);
  const codeAt = (at: number) => (at < length ? query.charCodeAt(at) : 0);
  for (let at = 0; at < length; at += 1) {
    const first = codeAt(at);
    const size = first >= FIRST_WIDE ? 2 : 3;
    if (at === 0 || at + size <= length)
      tokens.add(0, first, codeAt(at + 1), size === 3 ? codeAt(at + 2) : 0);
  }
  // What is shorter than a token only stands at the beginning of some, but for single letters.
  const isBeginning = length === (codeAt(0) >= FIRST_WIDE ? 1 : 2);
  return takeAll("AND") + (isBeginning ? "*" : "");
}

/** Finds the texts that one of the terms may stand in, letter by letter. */
export const indexQueryOfTerms = (terms: readonly string[]): string =>
  terms.map((term) => `(${plainQueryOf(withoutAccents(term))})`).join(" OR ");

/** Finds the texts that the piece may stand in as it is, or as pinyin initials. */
function pieceQueryOf(piece: string): string {
  const plain = plainQueryOf(piece);
  if (!/[a-z]/.test(piece)) return plain;

  const { length } = piece.slice(0, MAX_QUERY_LENGTH);
  const codeAt = (at: number) => (at < length ? piece.charCodeAt(at) : 0);
  const size = Math.min(length, 3);
  for (let at = 0; at + size <= length; at += 1) {
    const [first = 0, second = 0, third = 0] = [at, at + 1, at + 2].map((place) =>
      toInitialCode(codeAt(place)),
    );
    tokens.add(INITIALS, first, second, third);
  }
  const initials = takeAll("AND");
  for (let needed = 1; needed <= Math.min(length, MAX_NEEDED); needed += 1) {
    tokens.add(NEEDED + needed, 0, 0, 0);
  }
  return `(${plain}) OR (${initials} AND (${takeAll("OR")}))`;
}

/** The index queries for the whole of a search, and for each of its words if they are several. */
export function indexQueriesOf(query: string): string[] {
  const plain = withoutAccents(query);
  return [plain, ...wordsOfQuery(plain)].map(pieceQueryOf);
}

/** The index query that finds the candidates for a search among texts that are indexed in one piece. */
export function indexQueryOf(query: string): string {
  const [whole = "", ...words] = indexQueriesOf(query);
  return words.length > 0 ? `(${whole}) OR (${words.map((word) => `(${word})`).join(" AND ")})` : whole;
}
