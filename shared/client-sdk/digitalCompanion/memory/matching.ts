import type { DigitalCompanionMemory } from "./items.ts";
import { digitalPartnerMemoryConfidence } from "./rules.ts";

/**
 * Which texts have to do with a query, which is often a whole prompt and in Chinese has no blanks: by its
 * words, and by pairs of neighbouring characters.
 */

const MAX_TERMS = 200;
const WORDS =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー]+|[[\p{L}\p{N}]--[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー]]+/gv;
/** Korean has blanks, but its words end in particles. */
const IN_PAIRS = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー]/u;

/** Characters that stand in any sentence; a pair with one of them says nothing. */
const COMMON_CHARACTERS = new Set(
  "的了是在我你他她它们这那有和与就都也不没很吗呢吧啊把被给对从到让请帮为什么怎样个一下上中会能要可以用得地着过还再又说想个做写出来去のをにはがでとしたてるすまもかなよねへ은는이가을를에의도로와과해하고서나저그것줘세요",
);
const COMMON_WORDS = new Set(
  "the and for are was were you your our with that this from have has had not but can could would should will please what when where which who how why about into them they then than there here also just make made write help need want like some any all its his her out use using get let may might does did".split(
    " ",
  ),
);

function pairsOf(word: string): string[] {
  const characters = Array.from(word);
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}

function termsOf(word: string): string[] {
  if (!IN_PAIRS.test(word)) return word.length > 2 && !COMMON_WORDS.has(word) ? [word] : [];
  return pairsOf(word).filter((pair) => !Array.from(pair).some((each) => COMMON_CHARACTERS.has(each)));
}

/** The parts of a query that are looked for, in lower case and each once. */
export const digitalPartnerTerms = (query: string): readonly string[] => [
  ...new Set((query.normalize("NFKC").toLowerCase().match(WORDS) ?? []).flatMap(termsOf).slice(0, MAX_TERMS)),
];

/** Words that only lead over to what is named. */
const NAMING_WORDS = new Set(
  "a an i am is as at be by do in it me my no of on or so to up we us fact facts memory memories thing things preference preferences".split(
    " ",
  ),
);
const singular = (word: string) => (word.length > 3 ? word.replace(/s$/, "") : word);

function namingTerms(phrase: string): readonly string[] {
  const words = phrase.normalize("NFKC").toLowerCase().match(WORDS) ?? [];
  return words.flatMap((word) => {
    if (IN_PAIRS.test(word)) return termsOf(word);
    const isNothing = [word, singular(word)].some((each) => NAMING_WORDS.has(each) || COMMON_WORDS.has(each));
    return isNothing ? [] : [singular(word)];
  });
}

const LETTER =
  "[[\\p{L}\\p{N}]--[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}ー]]";

/** Finds a word only as a whole in a text in lower case: "tea" is not in "team". */
function termTest(term: string): (lower: string) => boolean {
  if (IN_PAIRS.test(term)) return (lower) => lower.includes(term);
  const word = singular(term);
  let whole: RegExp | undefined;
  return (lower) =>
    lower.includes(word) && (whole ??= new RegExp(`(?<!${LETTER})${word}s?(?!${LETTER})`, "v")).test(lower);
}

/** "小猫", "养猫" and "猫粮" speak of a cat, "熊猫" doesn't. */
const BEFORE_A_NAME = new Set("小老花黑白头只条本杯辆养买卖喝吃写看读开坐爱");
const isHan = (character: string) => /\p{Script=Han}/u.test(character);

let wordsOf: Intl.Segmenter | undefined;

function characterTest(character: string): (lower: string) => boolean {
  if (!isHan(character))
    // A Korean syllable that is a word: its particle follows it at once.
    return (lower) =>
      new RegExp(`(?<!\\p{L})${character}(?:[은는이가을를의와과도에]|한테|에게)?(?!\\p{L})`, "u").test(lower);
  const isPlain = (before: string) => COMMON_CHARACTERS.has(before) || BEFORE_A_NAME.has(before);
  return (lower) =>
    lower.includes(character) &&
    Array.from((wordsOf ??= new Intl.Segmenter("zh", { granularity: "word" })).segment(lower)).some(
      ({ segment }) => {
        const [before = "", ...rest] = segment.split(character);
        return rest.length > 0 && Array.from(before).every(isPlain);
      },
    );
}

/** What names something by a single character, such as "我的猫". */
const namingCharacters = (word: string): readonly string[] =>
  Array.from(word).filter(
    (character, _, { length }) =>
      !COMMON_CHARACTERS.has(character) &&
      (isHan(character) || (length === 1 && /\p{Script=Hangul}/u.test(character))),
  );

const comparable = (text: string) => text.normalize("NFKC").toLowerCase();

/** Whether a text speaks of all that a phrase names. One shared word is not enough. */
export function digitalPartnerTextNames(phrase: string, text: string): boolean {
  const tests = (comparable(phrase).match(WORDS) ?? []).flatMap((word) => {
    const terms = namingTerms(word);
    return terms.length > 0 || !IN_PAIRS.test(word)
      ? terms.map(termTest)
      : namingCharacters(word).map(characterTest);
  });
  const lower = comparable(text);
  return tests.length > 0 && tests.every((holds) => holds(lower));
}

const MIN_PART_LENGTH = 5;

/** Which of a query's words stand in a text. Long ones may be a part of another, such as "prefer" of "preferred". */
export function digitalPartnerWordSearch(query: string): (text: string) => readonly string[] {
  const terms = [...new Set(namingTerms(query))].slice(0, MAX_TERMS);
  const tests = terms.map((term) => ({
    term,
    holds: term.length >= MIN_PART_LENGTH ? (lower: string) => lower.includes(term) : termTest(term),
  }));
  return (text) => {
    const lower = comparable(text);
    return tests.flatMap(({ term, holds }) => (holds(lower) ? [term] : []));
  };
}

const countIn = (text: string, terms: readonly string[]) =>
  terms.filter((term) => text.includes(term)).length;

/** How many of the query's terms stand in a text, for a query that is put to many texts. */
export function digitalPartnerTextSearch(query: string): (text: string) => number {
  const terms = digitalPartnerTerms(query);
  return (text) => countIn(text.toLowerCase(), terms);
}

export const digitalPartnerTextMatches = (text: string, query: string): boolean =>
  digitalPartnerTextSearch(query)(text) > 0;

const MOST_OF_A_FACT = 0.7;

/** "5,000" is also written "5000". */
const withoutGroups = (text: string) => text.replace(/(?<=\d)[,.'’\u00A0\u202F](?=\d{3}(?!\d))/g, "");

/** Days, months and small numbers, however they are written. */
const PARTICULAR =
  /^(?:(?:mon|tues|wednes|thurs|fri|satur|sun)days?|january|february|march|april|june|july|august|september|october|november|december|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve)$/;

/** Whose it is, which may be said in many ways, and Korean predicates. */
const GENERAL = /^(?:当社|弊社|自分|우리.*|저희.*|.*[다요])$/;

/**
 * Figures, names and days. Only Latin writing marks names, so elsewhere all nouns count: in Japanese what isn't written
 * in hiragana, in Korean how each word begins.
 */
function particularsOf(content: string): readonly string[] {
  const text = content.normalize("NFKC");
  const isJapanese = /\p{Script=Hiragana}/u.test(text);
  return (text.match(WORDS) ?? []).flatMap((word) => {
    const lower = word.toLowerCase();
    if (/\p{Script=Hangul}/u.test(word)) return GENERAL.test(word) ? [] : pairsOf(word).slice(0, 1);
    if (IN_PAIRS.test(word) && isJapanese)
      return word.split(/\p{Script=Hiragana}+/u).flatMap((noun) => (GENERAL.test(noun) ? [] : pairsOf(noun)));
    // "9:00" is also written "9 am".
    if (/^0+$/.test(word)) return [];
    if (/\p{N}/u.test(word) || PARTICULAR.test(lower)) return [lower];
    return IN_PAIRS.test(word) || /^\p{Lu}/u.test(word) ? termsOf(lower) : [];
  });
}

/** What is looked for of a forgotten fact. Make it once for many texts. */
export const forgottenWords = ({ id, content, updatedAt }: DigitalCompanionMemory) => ({
  id,
  forgottenAt: Date.parse(updatedAt),
  words: digitalPartnerTerms(withoutGroups(content)).map(termTest),
  particulars: particularsOf(withoutGroups(content)).map(termTest),
});

export interface ForgottenComparison {
  /** It says what was forgotten, in about the same words. */
  readonly isRepeated: boolean;
  /** The forgotten facts in place of which it says something new, by their ids. */
  readonly changedIds: readonly string[];
}

/**
 * Compares texts with the forgotten facts. What the user says after they have forgotten one, with another figure, name
 * or day, is a fact of its own.
 */
export const comparedWithForgotten =
  (forgotten: readonly ReturnType<typeof forgottenWords>[]) =>
  (text: string, saidAt: number): ForgottenComparison => {
    const lower = comparable(withoutGroups(text));
    const alike = forgotten.filter(
      ({ words }) =>
        words.length > 0 && words.filter((holds) => holds(lower)).length / words.length >= MOST_OF_A_FACT,
    );
    const changed = alike.filter(
      ({ forgottenAt, particulars }) => saidAt > forgottenAt && particulars.some((holds) => !holds(lower)),
    );
    return { isRepeated: changed.length < alike.length, changedIds: changed.map(({ id }) => id) };
  };

/** Relevance comes first. Pinned and well-known facts win among equals. */
export function digitalPartnerMemoryScore(
  query: string,
  now: Date,
): (memory: DigitalCompanionMemory) => number {
  const total = digitalPartnerTerms(query).length;
  const search = digitalPartnerTextSearch(query);
  return (memory) => {
    const relevance = total === 0 ? 0 : search(`${memory.summary}\n${memory.content}`) / total;
    const standing = (memory.pinned ? 0.2 : 0) + digitalPartnerMemoryConfidence(memory, now) / 10;
    return relevance + (relevance > 0 ? 1 : 0) + standing;
  };
}

/** From most to least relevant. */
export function rankDigitalPartnerMemories(
  memories: readonly DigitalCompanionMemory[],
  query: string,
  now: Date,
): DigitalCompanionMemory[] {
  const scoreOf = digitalPartnerMemoryScore(query, now);
  return memories
    .map((memory) => ({ memory, score: scoreOf(memory) }))
    .toSorted((one, other) => other.score - one.score)
    .map(({ memory }) => memory);
}

/** A fact as a Markdown file: what it is about, a blank line, and the fact itself. */
export const digitalPartnerFactMarkdown = ({ kind, summary, content }: DigitalCompanionMemory): string =>
  `# ${summary.replace(/[\r\n]+/g, " ")} (${kind})\n\n${content}\n`;
