import type { Locale } from "@corvane/localization/locales.ts";
import { grammar } from "./grammar.ts";
import { isOwn, OwnWords } from "./ownWords.ts";
import { phraseSource, type Phrases } from "./phrase.ts";
import { closest } from "./spelling.ts";

/** One of the things that a message asks for. */
export interface ParsedIntent<Intent extends string = string> {
  readonly intent: Intent;
  /** In which language it was said. */
  readonly locale: Locale;
  /** What stood in the phrase's places, without quotes. "It" names no file. */
  readonly values: Readonly<Partial<Record<string, string>>>;
  /** Words for a file that stood neither between quotes nor after a colon. */
  readonly loose: readonly string[];
  /** Whether it ends with such words, which may go on as long as they like. */
  readonly isOpen: boolean;
}

/** Rules are for requests, not for essays, and every phrase is tried. What is the user's own doesn't count. */
const MAX_REQUEST_LENGTH = 400;

const GLUE = String.raw`[\s,，、:：]*`;
const PAUSE = String.raw`[\s,，:：、.。!！?？~～…]*`;
const PAUSE_AT_END = new RegExp(`${PAUSE}$`);

/** The places whose words go into files. */
const WRITTEN = new Set(["text", "old", "new"]);

interface Rule<Intent> {
  readonly intent: Intent;
  readonly expression: RegExp;
  /** Whether the phrase ends with the user's own words, in which a courtesy is none. */
  readonly isOpen: boolean;
}

interface Language<Intent> {
  readonly locale: Locale;
  readonly before: RegExp;
  readonly after: RegExp;
  /** What may separate two intents; the group matches when another one must follow. */
  readonly joint: RegExp;
  readonly rules: readonly Rule<Intent>[];
  /** What is typed letter by letter, and mistyped so. */
  readonly words: ReadonlySet<string>;
}

/** What a reader knows, by what is asked for. */
export interface ReaderPhrases<Intent extends string> {
  /** The first phrase that matches a whole message wins, so narrower ones come before wider ones. */
  readonly phrases: Readonly<Record<Intent, Phrases>>;
  /** Those of them that may stand beside another one in a message, and may be mistyped. */
  readonly combined?: Readonly<Record<string, Phrases>>;
}

function createLanguage<Intent extends string>(
  { phrases, combined = {} }: ReaderPhrases<Intent>,
  locale: Locale,
): Language<Intent> {
  const { before, after, and, next } = grammar[locale];
  const said = (Object.entries(phrases) as [Intent, Phrases][]).flatMap(([intent, all]) =>
    all[locale].map((phrase) => ({ intent, phrase })),
  );
  return {
    locale,
    before: new RegExp(`^(?:${phraseSource(before, PAUSE)})`, "i"),
    after: new RegExp(`${PAUSE}(?:${phraseSource(after, PAUSE)})$`, "i"),
    joint: new RegExp(`${PAUSE}(?:(${next})|${and})`, "gi"),
    rules: said.map(({ intent, phrase }) => ({
      intent,
      expression: new RegExp(`^(?:${phraseSource(phrase, GLUE, grammar[locale])})${PAUSE}$`, "i"),
      isOpen: phrase.endsWith("{text}"),
    })),
    words: new Set(
      Object.values(combined).flatMap((all) => all[locale].join(" ").match(/\b[a-z]{4,}\b/g) ?? []),
    ),
  };
}

/** The message and what is left of it without one courtesy after the other, the shortest first. */
function withoutCourtesies(message: string, courtesy: RegExp): string[] {
  const found = [message];
  for (
    let rest = message.replace(courtesy, "");
    rest && rest !== found[0];
    rest = rest.replace(courtesy, "")
  ) {
    found.unshift(rest);
  }
  return found;
}

const wellSpelt = (text: string, words: ReadonlySet<string>): string =>
  text.replace(/^[a-z]{4,}\b/i, (word) =>
    words.has(word.toLowerCase()) ? word : (closest(word, words) ?? word),
  );

function* readingsOf<Intent extends string>(
  text: string,
  { before, after, rules, words }: Language<Intent>,
): Generator<[Rule<Intent>, RegExpExecArray]> {
  const beginnings = withoutCourtesies(text, before);
  for (const begun of new Set([...beginnings, ...beginnings.map((each) => wellSpelt(each, words))])) {
    const ends = withoutCourtesies(begun.replace(PAUSE_AT_END, ""), after);
    for (const rule of rules) {
      for (const ended of rule.isOpen ? [...ends, begun] : ends) {
        const found = rule.expression.exec(ended);
        const isWhole = !rule.isOpen || ended === begun || isOwn(found?.groups?.["text"] ?? "");
        if (found && isWhole) yield [rule, found];
      }
    }
  }
}

function parseIntent<Intent extends string>(
  text: string,
  language: Language<Intent>,
): ParsedIntent<Intent> | undefined {
  const { locale } = language;
  for (const [{ intent, isOpen }, { groups = {} }] of readingsOf(text, language)) {
    const given = Object.entries(groups).filter(
      ([name, value]) => value && !(name === "file" && grammar[locale].it.includes(value.toLowerCase())),
    );
    const loose = given.flatMap(([name, value]) => (WRITTEN.has(name) && !isOwn(value) ? [value] : []));
    return { intent, locale, values: Object.fromEntries(given), loose, isOpen: isOpen && loose.length > 0 };
  }
  return undefined;
}

/** Detects the language of a text from its characters, ignoring file names and quotations. */
export function languageOf(text: string): Locale | undefined {
  const words = text.replace(/[“"「『`《][^”"」』`》]*[”"」』`》]|[\w./~-]*\.[a-z0-9]{1,10}\b/gi, " ");
  if (/\p{Script=Hangul}/u.test(words)) return "ko-KR";
  if (/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(words)) return "ja-JP";
  if (/\p{Script=Han}/u.test(words)) return "zh-CN";
  return /[a-z]/i.test(words) ? "en-US" : undefined;
}

/** What else a message may be whose signs speak for one language. */
const alsoSpoken: Readonly<Record<Locale, readonly Locale[]>> = {
  "zh-CN": ["ja-JP", "en-US"],
  "en-US": [],
  "ja-JP": ["en-US"],
  "ko-KR": ["en-US"],
};

/** Reads by phrases alone what a message asks for. */
export class PhraseReader<Intent extends string> {
  readonly #known: ReaderPhrases<Intent>;
  /** Made for the first message in a language: it takes time. */
  readonly #languages = new Map<Locale, Language<Intent>>();

  constructor(known: ReaderPhrases<Intent>) {
    this.#known = known;
  }

  /** What a message asks for, in its order; nothing when no phrases fit all of it. */
  read(message: string, usual: Locale): ParsedIntent<Intent>[] {
    const own = new OwnWords();
    for (const text of own.readings(message.trim())) {
      if (text.length > MAX_REQUEST_LENGTH) continue;
      const spoken = languageOf(text);
      const first = spoken ?? usual;
      for (const locale of new Set([first, ...alsoSpoken[first]])) {
        const intents = this.#parse(text, this.#language(locale));
        if (!intents.length) continue;
        return intents.map((parsed) => ({
          ...parsed,
          locale: spoken === undefined ? usual : locale,
          loose: parsed.loose.map((words) => own.restore(words)),
          values: Object.fromEntries(
            Object.entries(parsed.values).map(([name, value = ""]) => [name, own.restore(value)]),
          ),
        }));
      }
    }
    return [];
  }

  #language(locale: Locale): Language<Intent> {
    const language = this.#languages.get(locale) ?? createLanguage(this.#known, locale);
    this.#languages.set(locale, language);
    return language;
  }

  /** "Read a.txt and then list the files" asks for two things, as long as both halves make sense. */
  #parse(message: string, language: Language<Intent>): ParsedIntent<Intent>[] {
    const { combined = {} } = this.#known;
    const text = message.trim();
    for (const { 0: joint, 1: next, index } of text.matchAll(language.joint)) {
      const first = parseIntent(text.slice(0, index), language);
      if (!first || !(first.intent in combined) || (first.isOpen && next === undefined)) continue;
      const [second, ...others] = this.#parse(text.slice(index + joint.length), language);
      if (!second || !(second.intent in combined)) continue;
      // "Read a.txt and b.txt"
      const isName = second.intent === "name";
      return [
        first,
        isName ? { ...first, values: { ...first.values, ...second.values } } : second,
        ...others,
      ];
    }
    const whole = parseIntent(text, language);
    return whole ? [whole] : [];
  }
}
