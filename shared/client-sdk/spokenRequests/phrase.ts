import type { Locale } from "@corvane/localization/locales.ts";
import { BROKEN_OFF_SOURCE, UNCLEAR_WHEN_SOURCE, WHEN_SOURCE } from "./when.ts";
import { OWN_SIGN, QUOTE_SIGN } from "./ownWords.ts";

/**
 *     "(create|make) [a] file {newFile} with {text}"
 *
 * In a phrase, round brackets hold a choice and square ones what may be left out. A name in braces takes
 * what stands there: see `places`. Blanks, capitals and the marks at the end don't matter.
 */
export type Phrases = Readonly<Record<Locale, readonly string[]>>;

/** What a language has for all phrases. */
export interface Pieces {
  /** Stand for the file that was spoken of last. */
  readonly it: readonly string[];
  /** What may stand around a file's name, as in "the file {file}". */
  readonly aroundFile: string;
}

const MARKS = String.raw`\s"'“”‘’「」『』《》\x60,，。;；:：!！?？、\ufdd0-\ufdef`;
const END = String.raw`\.[a-z0-9]{1,10}(?![a-z0-9]|\.[a-z0-9])`;

/** As far as a name can be told from the words around it, which some languages write without blanks. */
const FILE_NAME = String.raw`[^${MARKS}]*?${END}|(?:[\w./-]*\/)?(?:readme|license|makefile|dockerfile)\b`;

/** "My plans.txt", but not "a.txt and b.txt" or "milk to plans.txt". */
const WORD = String.raw`(?!(?:to|in|into|of|with|and|from|as|at|by|和|的)\s)[^${MARKS}]+(?<!${END})`;
const NAME_WITH_BLANKS = String.raw`(?:${WORD} ){1,5}[^${MARKS}]*?${END}`;

/** What a person says in passing: more of it is another wish, or a story. */
const FEW_WORDS = String.raw`[^\n,，。;；:：!！?？]{1,80}?`;

const longestFirst = (texts: readonly string[]) =>
  texts.toSorted((one, other) => other.length - one.length).join("|");

/** What may stand in a phrase's places. */
const places = (it: readonly string[]): Readonly<Record<string, string>> => ({
  file: `《?(?<file>${QUOTE_SIGN}|${FILE_NAME}|${longestFirst(it)}|${NAME_WITH_BLANKS})》?`,
  newFile: `(?<file>${QUOTE_SIGN}|${FILE_NAME}|${longestFirst(it)})`,
  /** One that no verb can be a part of, where nothing else is said. */
  plainFile: String.raw`(?<file>${QUOTE_SIGN}|[\w./-]*\.[a-z0-9]{1,10})`,
  /** A file whose name somebody says without its ending. */
  title: String.raw`(?<file>(?!(?:me|an?|it|this|that|all|up)\b)[^${MARKS}]{1,30}?)`,
  folder: String.raw`(?<folder>${QUOTE_SIGN}|(?![这那哪里有をがはにの])[^${MARKS}]+?)`,
  /** The end of the names of one kind of files. */
  kind: String.raw`\.?(?<kind>pdf|docx?|xlsx?|pptx?|txt|md|csv|json|xml|html|css|js|ts|py|png|jpe?g|gif|svg|mp[34]|zip)s?`,
  /** Something that a person would name as a command, not "the tests". */
  command: `(?<command>${OWN_SIGN}|(?!(?:the|a|an|my|our|your|all|it|this|that)\\b)[a-z.~/][\\w./~-]*(?: [^\\n]*)?)`,
  sought: `(?<sought>${OWN_SIGN}|(?!\\s|出?最|out\\b|the\\b|all\\b)${FEW_WORDS})`,
  /** What a reminder is about, however it begins, without a part of its time. */
  errand: `(?<sought>${OWN_SIGN}|(?![\\sの])${FEW_WORDS}(?<!\\s|${BROKEN_OFF_SOURCE}))`,
  /** Whose models people know by name. */
  model: String.raw`(?:gpt|chatgpt|openai|claude|gemini|deepseek|kimi|qwen|glm|通义|豆包)[\w.-]*`,
  when: WHEN_SOURCE,
  unclearWhen: UNCLEAR_WHEN_SOURCE,
  edition: `(?<edition>早报|晚报|早间简报|晚间简报|(?:morning|evening) (?:brief|briefing|edition)|朝刊|夕刊|(?:朝|夜)のブリーフ|조간|석간|(?:아침|저녁) 브리핑)`,
  old: `(?<old>${OWN_SIGN}|${FEW_WORDS})`,
  new: `(?<new>${OWN_SIGN}|${FEW_WORDS})`,
  text: String.raw`(?<text>${OWN_SIGN}|[^\n]+?)`,
  /** Nothing but what the user has set apart. */
  quoted: `(?<text>${OWN_SIGN})`,
  /** At a phrase's end nothing after it is the rules' own, be it a courtesy. */
  textAtEnd: String.raw`(?<text>${OWN_SIGN}|[\s\S]+)`,
});

/**
 * The glue is what may follow each piece. It belongs to the piece, so that no two ways lead through the
 * same blanks.
 */
export function phraseSource(phrase: string, glue: string, pieces?: Pieces): string {
  const known = places(pieces?.it ?? []);
  const whole = phrase.replace(/\{(?:file|newFile)\}/, (file) =>
    pieces ? pieces.aroundFile.replace("{file}", file) : file,
  );
  const tokens = whole.match(/[()[\]|]|\{\w+\}|[a-z]+|[^()[\]|{}\sa-z]+/gi) ?? [];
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
    if (name === "text" && !tokens.length) return `${known["textAtEnd"]}`;
    if (name !== undefined) return `${known[name]}${glue}`;
    // "a" is no article in "a.txt".
    if (/^[a-z]+$/i.test(token)) return String.raw`\b${token}\b(?!\.\w)${glue}`;
    return token.replace(/[.*+?^$\\]/g, String.raw`\$&`).replaceAll("'", "['’]") + glue;
  };
  return choice();
}
