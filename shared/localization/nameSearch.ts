/** Or letters in parts, as in names from a Mac, also of Korean and Japanese ones. */
const HAS_ACCENTS = /[\u0300-\u036F\u3099\u309A\u00C0-\u024F\u0400-\u045F\u1100-\u11FF\u1E00-\u1EFF]/;

/** Few keyboards have the letters of all colleagues' names: a search for "Jose" means José, too. */
export const withoutAccents = (text: string): string =>
  HAS_ACCENTS.test(text)
    ? text
        .normalize("NFD")
        .replace(/[\u0300-\u036F]/g, "")
        .normalize("NFC")
        .replaceAll("ß", "ss")
    : text;

export const PINYIN_INITIALS = "ABCDEFGHJKLMNOPQRSTWXYZ";

/** Sorts last among the characters that the pinyin order gives a syllable. */
const LAST_INDEXED = "咗";
const CACHED_NAMES = 2000;

/** Made with the first name: its table takes milliseconds, which every start would wait for. */
let collator: Intl.Collator | undefined;

function comparePinyin(one: string, other: string): number {
  collator ??= new Intl.Collator("zh-CN-u-co-pinyin");
  return collator.compare(one, other);
}

/** In pinyin order, U+FDD0 and a letter sort just before the first syllable that begins with that letter. */
const boundaries = Array.from(PINYIN_INITIALS, (initial) => `\uFDD0${initial}`);

/** Whether the platform's collation really carries the pinyin index. */
export const hasPinyinIndex = (): boolean =>
  comparePinyin("\uFDD0A", "阿") < 0 && comparePinyin("阿", "\uFDD0B") < 0;

const keys = new Map<string, string>();

/** The name with each Han character as the initial of its pinyin syllable: 王小明 can be found as "wxm". */
export function toNameSearchKey(name: string): string {
  const known = keys.get(name);
  if (known !== undefined) return known;

  const key = Array.from(name, initialOf).join("");
  if (keys.size >= CACHED_NAMES) {
    const [oldest] = keys.keys();
    if (oldest !== undefined) keys.delete(oldest);
  }
  keys.set(name, key);
  return key;
}

function initialOf(character: string): string {
  if (!/\p{Script=Han}/u.test(character) || comparePinyin(character, LAST_INDEXED) > 0) return character;
  let [low, high] = [0, boundaries.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (comparePinyin(character, boundaries[middle] ?? "") >= 0) low = middle + 1;
    else high = middle;
  }
  return PINYIN_INITIALS[low - 1]?.toLowerCase() ?? character;
}

/** The codes of the initials by the code of their Han character, as they were met; 1 is none. */
const initials = new Uint8Array(0x1_0000);
const FIRST_HAN = 0x2e80;

function initialCode(code: number): number {
  if (code < FIRST_HAN) return 1;
  if (initials[code] === 0) {
    const character = String.fromCharCode(code);
    const initial = initialOf(character);
    initials[code] = initial === character ? 1 : initial.charCodeAt(0);
  }
  return initials[code] ?? 1;
}

/** What a UTF-16 code unit counts as among initials: the Han character as its letter, all else as it is. */
export function toInitialCode(code: number): number {
  const initial = initialCode(code);
  return initial === 1 ? code : initial;
}

function indexOfInitials(text: string, query: string): number {
  const isLike = (at: number, index: number) =>
    text[at] === query[index] || initialCode(text.charCodeAt(at)) === query.charCodeAt(index);
  for (let start = 0; start <= text.length - query.length; start += 1) {
    let length = 0;
    while (length < query.length && isLike(start + length, length)) length += 1;
    if (length === query.length) return start;
  }
  return -1;
}

/** How many letters it takes for initials to be more than chance in a text of this length. */
export function initialsNeeded(length: number): number {
  let letters = 1;
  while (5 ** letters <= length) letters += 1;
  return letters;
}

function indexOfPiece(text: string, piece: string): number {
  const found = text.indexOf(piece);
  const canBeInitials = found < 0 && /[a-z]/.test(piece) && piece.length >= initialsNeeded(text.length);
  return canBeInitials ? indexOfInitials(text, piece) : found;
}

const holdsPiece = (text: string, piece: string): boolean => indexOfPiece(text, piece) >= 0;

/** The words of a query that is more than one, each once. */
export function wordsOfQuery(query: string): readonly string[] {
  const words = new Set(query.split(/\s+/).filter(Boolean));
  return words.size > 1 ? [...words] : [];
}

/**
 * The one rule by which names and texts are searched, both in lower case: the text holds the query, or all
 * its words in any order. A letter may stand for a Han character whose pinyin begins with it. The longer the
 * text, the more letters that takes: any two can be found somewhere on a page.
 */
export function nameMatchesQuery(text: string, query: string): boolean {
  if (holdsPiece(text, query)) return true;
  const [plainText, plainQuery] = [withoutAccents(text), withoutAccents(query)];
  const words = wordsOfQuery(plainQuery);
  return words.length > 0
    ? words.every((word) => holdsPiece(plainText, word))
    : (plainText !== text || plainQuery !== query) && holdsPiece(plainText, plainQuery);
}

const SHORT_WORD = /^[a-z\d]{1,2}$/;

/** "B" is in "Plan B" and "b2", but any text has a "b" somewhere. */
function beginsWord(text: string, word: string): boolean {
  const within = /^\d/.test(word) ? /\d/ : /[a-z]/;
  let at = text.indexOf(word);
  while (at > 0 && within.test(text.charAt(at - 1))) at = text.indexOf(word, at + 1);
  return at >= 0;
}

/** Whether a text holds a word as it is, both in lower case. */
export const holdsWord = (text: string, word: string): boolean =>
  SHORT_WORD.test(word) ? beginsWord(text, word) : text.includes(word);

/** Whether a text holds a query, or all its words in any order; in any case, and without accents. */
export function holdsWords(text: string, query: string): boolean {
  if (query === "") return true;
  const searched = withoutAccents(text.toLowerCase());
  const wanted = withoutAccents(query.trim().toLowerCase());
  return searched.includes(wanted) || wanted.split(/\s+/).every((word) => holdsWord(searched, word));
}

/** How well a name fits a query, both in lower case: 0 for the whole name, 1 for its beginning, 2 within, 3 not. */
export function nameMatchRank(name: string, query: string): 0 | 1 | 2 | 3 {
  if (indexOfPiece(name, query) === 0) return name.length === query.length ? 0 : 1;
  return nameMatchesQuery(name, query) ? 2 : 3;
}
