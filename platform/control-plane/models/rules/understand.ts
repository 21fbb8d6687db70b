import { supportedLocales, type Locale } from "@corvane/localization/locales.ts";
import { phraseSource, unquoted } from "./phrases/phrase.ts";
import { courtesies, phrases, pronouns, type Intent } from "./phrases/phrases.ts";

export interface Understood {
  readonly intent: Intent;
  /** In which language it was said. */
  readonly locale: Locale;
  /** What stood in the phrase's places, without quotes. "It" names no file. */
  readonly values: Readonly<Partial<Record<string, string>>>;
}

/** Rules are for requests, not for essays, and every phrase is tried. */
const LONGEST_MESSAGE = 8000;

const GLUE = String.raw`[\s,，:：]*`;
const PAUSE = String.raw`[\s,，:：、.。!！?？~～…]*`;
const PAUSE_AT_END = /[\s.。!！?？~～…]+$/;

interface Rule {
  readonly intent: Intent;
  readonly expression: RegExp;
  /** Whether the end of the message is the user's own text, in which a courtesy is none. */
  readonly keepsEnd: boolean;
}

interface Language {
  readonly before: RegExp;
  readonly after: RegExp;
  readonly rules: readonly Rule[];
}

function languageFor(locale: Locale): Language {
  const { before, after } = courtesies[locale];
  const rules = Object.entries(phrases).flatMap(([intent, said]) =>
    said[locale].map((phrase) => ({
      intent: intent as Intent,
      expression: new RegExp(`^(?:${phraseSource(phrase, GLUE, pronouns[locale])})$`, "i"),
      keepsEnd: phrase.endsWith("{text}"),
    })),
  );
  return {
    before: new RegExp(`^(?:${phraseSource(before, PAUSE)})`, "i"),
    after: new RegExp(`(?:${phraseSource(after, PAUSE)})$`, "i"),
    rules,
  };
}

const languages = new Map<Locale, Language>();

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

function* readingsOf(message: string, { before, after, rules }: Language): Generator<[Rule, string]> {
  for (const begun of withoutCourtesies(message, before)) {
    const ends = withoutCourtesies(begun.replace(PAUSE_AT_END, ""), after);
    for (const rule of rules) {
      for (const text of rule.keepsEnd ? [begun] : ends) yield [rule, text];
    }
  }
}

/** The language of a text, as far as its signs tell. Names of files and what is quoted say nothing. */
export function languageOf(text: string): Locale | undefined {
  const words = text.replace(/[“"「『`《][^”"」』`》]*[”"」』`》]|[\w./~-]*\.[a-z0-9]{1,10}\b/gi, " ");
  if (/\p{Script=Hangul}/u.test(words)) return "ko-KR";
  if (/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(words)) return "ja-JP";
  if (/\p{Script=Han}/u.test(words)) return "zh-CN";
  return /[a-z]/i.test(words) ? "en-US" : undefined;
}

/** What a message asks for; nothing when no phrase fits all of it. */
export function understand(message: string, usual: Locale): Understood | undefined {
  if (message.length > LONGEST_MESSAGE) return undefined;
  const spoken = languageOf(message);
  const first = spoken ?? usual;
  for (const locale of [first, ...supportedLocales.filter((other) => other !== first)]) {
    const language = languages.get(locale) ?? languageFor(locale);
    languages.set(locale, language);
    for (const [{ intent, expression }, text] of readingsOf(message.trim(), language)) {
      const found = expression.exec(text);
      if (!found) continue;
      const values = Object.entries(found.groups ?? {})
        .filter(
          ([name, value]) => value && !(name === "file" && pronouns[locale].includes(value.toLowerCase())),
        )
        .map(([name, value]) => [name, unquoted(value)]);
      return { intent, locale: spoken === undefined ? usual : locale, values: Object.fromEntries(values) };
    }
  }
  return undefined;
}
