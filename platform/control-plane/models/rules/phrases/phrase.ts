import type { Locale } from "@corvane/localization/locales.ts";

/**
 *     "(create|make) [a] file {file} with {text}"
 *
 * In a phrase, round brackets hold a choice and square ones what may be left out. A name in braces takes
 * what stands there: see `places`. Blanks, capitals and the marks at the end don't matter.
 */
export type Phrases = Readonly<Record<Locale, readonly string[]>>;

const QUOTES = [`""`, `''`, "``", "“”", "‘’", "「」", "『』", "《》"] as const;
const QUOTED = QUOTES.map(([open, close]) => `${open}[^${close}]+${close}`).join("|");

/** As far as a name can be told from the words around it, which some languages write without blanks. */
const FILE_NAME = String.raw`[^\s"'“”‘’「」『』《》\x60,，。;；:：!！?？、]*?\.[a-z0-9]{1,10}(?![a-z0-9]|\.[a-z0-9])|(?:[\w./-]*\/)?(?:readme|license|makefile|dockerfile)\b`;

const longestFirst = (texts: readonly string[]) =>
  texts.toSorted((one, other) => other.length - one.length).join("|");

/** What may stand in a phrase's places. */
const places = (pronouns: readonly string[]): Readonly<Record<string, string>> => ({
  file: `${QUOTED}|${FILE_NAME}|${longestFirst(pronouns)}`,
  /** One that no verb can be a part of, where nothing else is said. */
  plainFile: String.raw`[\w./-]*\.[a-z0-9]{1,10}`,
  folder: String.raw`${QUOTED}|[^\s"'“”「」,，。:：!！?？、]+?`,
  /** Something that a person would name as a command, not "the tests". */
  command: String.raw`${QUOTED}|(?!(?:the|a|an|my|our|your|all|it|this|that)\b)[a-z.~/][\w./~-]*(?: [^\n]*)?`,
  text: String.raw`${QUOTED}|[\s\S]+?`,
  old: String.raw`${QUOTED}|[^\n]+?`,
  new: String.raw`${QUOTED}|[^\n]+?`,
  /** At a phrase's end nothing after it is the rules' own, be it a courtesy. */
  rest: String.raw`[\s\S]+`,
});

/**
 * The glue is what may follow each piece. It belongs to the piece, so that no two ways lead through the
 * same blanks.
 */
export function phraseSource(phrase: string, glue: string, pronouns: readonly string[] = []): string {
  const known = places(pronouns);
  const tokens = phrase.match(/[()[\]|]|\{\w+\}|[a-z]+|[^()[\]|{}\sa-z]+/gi) ?? [];
  const choice = (): string => {
    const sequences = [""];
    for (let token = tokens.shift(); token && !/^[)\]]$/.test(token); token = tokens.shift()) {
      if (token === "|") sequences.push("");
      else sequences.push(`${sequences.pop()}${piece(token)}`);
    }
    return longestFirst(sequences);
  };
  const piece = (token: string): string => {
    if (token === "(") return `(?:${choice()})`;
    if (token === "[") return `(?:${choice()})?`;
    const name = /^\{(\w+)\}$/.exec(token)?.[1];
    if (name === "text" && !tokens.length) return `(?<text>${known["rest"]})`;
    if (name === "plainFile") return `(?<file>${known[name]})${glue}`;
    if (name !== undefined) return `(?<${name}>${known[name]})${glue}`;
    // "a" is no article in "a.txt".
    if (/^[a-z]+$/i.test(token)) return String.raw`\b${token}\b(?!\.\w)${glue}`;
    return token.replace(/[.*+?^$\\]/g, String.raw`\$&`).replaceAll("'", "['’]") + glue;
  };
  return choice();
}

/** What stands between quotes, or the text itself. */
export function unquoted(text: string): string {
  const trimmed = text.trim();
  for (const [open = "", close = ""] of QUOTES) {
    const end = trimmed.lastIndexOf(close);
    const inner = trimmed.slice(1, end);
    const isQuoted = trimmed.startsWith(open) && end > 0 && /^[.。!！?？]?$/.test(trimmed.slice(end + 1));
    if (isQuoted && !inner.includes(close)) return inner;
  }
  return trimmed;
}
