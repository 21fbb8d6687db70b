import { formatNumber } from "@corvane/localization/intl.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import type { Message } from "@corvane/localization/messages/define.ts";
import { fingerprint } from "./fingerprint.ts";

/**
 * The only ways to shorten a text. Only the last place that it passes, which knows how much fits, shortens it: whoever
 * reads on after a silent cut takes a part for the whole.
 */

const PARTS = {
  characters: [
    "{all} 个字符中的 {shown} 个",
    "{shown} of {all} characters",
    "全 {all} 文字中 {shown} 文字",
    "전체 {all}자 중 {shown}자",
  ],
  lines: [
    "{all} 行中的 {shown} 行",
    "{shown} of {all} lines",
    "全 {all} 行中 {shown} 行",
    "전체 {all}줄 중 {shown}줄",
  ],
  rows: [
    "{all} 行数据中的 {shown} 行",
    "{shown} of {all} rows",
    "全 {all} 件中 {shown} 件",
    "전체 {all}행 중 {shown}행",
  ],
  messages: [
    "{all} 条消息中的 {shown} 条",
    "{shown} of {all} messages",
    "全 {all} 件のメッセージ中 {shown} 件",
    "메시지 전체 {all}개 중 {shown}개",
  ],
  comments: [
    "{all} 条评论中的 {shown} 条",
    "{shown} of {all} comments",
    "全 {all} 件のコメント中 {shown} 件",
    "댓글 전체 {all}개 중 {shown}개",
  ],
  results: [
    "{all} 项结果中的 {shown} 项",
    "{shown} of {all} results",
    "全 {all} 件の結果中 {shown} 件",
    "결과 전체 {all}개 중 {shown}개",
  ],
  files: [
    "{all} 个文件中的 {shown} 个",
    "{shown} of {all} files",
    "全 {all} ファイル中 {shown} ファイル",
    "파일 전체 {all}개 중 {shown}개",
  ],
} as const satisfies Record<string, Message>;

export type PartUnit = keyof typeof PARTS;

const ALL_IN: Message = [
  "{part}；全部内容见 {place}",
  "{part}; all are in {place}",
  "{part}。すべての内容は {place} にあります",
  "{part}. 전체 내용은 {place}에 있습니다",
];
const REST_IS_MISSING: Message = [
  "{part}；其余内容未包含在内",
  "{part}; the rest is missing here",
  "{part}。残りは含まれていません",
  "{part}. 나머지는 포함되지 않았습니다",
];

export interface Reader {
  /** The reader's. What only agents read is in English. */
  readonly locale: Locale;
  /** What holds the whole, such as a file's name or a link to it, or a tool that reads it. */
  readonly place?: string | undefined;
}

/** Says how much of something is there, such as "200 of 900 rows; all are in orders.csv". */
export function partNote(shown: number, all: number, unit: PartUnit, { locale, place }: Reader): string {
  const part = formatMessage(PARTS[unit], locale, {
    shown: formatNumber(shown, locale),
    all: formatNumber(all, locale),
  });
  return place === undefined
    ? formatMessage(REST_IS_MISSING, locale, { part })
    : formatMessage(ALL_IN, locale, { part, place });
}

/** Of more that are missing, a note tells only their number. */
const MAX_NAMED_FILES = 10;

/** For an answer without some of its files; empty where none is missing. */
export function missingFilesNote(given: number, missing: readonly string[], locale: Locale): string {
  if (missing.length === 0) return "";
  const note = partNote(given, given + missing.length, "files", { locale });
  return missing.length > MAX_NAMED_FILES ? note : `${note}: ${missing.join(", ")}`;
}

const FULL_TEXT: Message = ["全文 {id}.md", "Full text {id}.md", "全文 {id}.md", "전문 {id}.md"];

/** The name of the file with a text that had no room as a whole. Others beside it have other names. */
export const fullTextName = (locale: Locale, text: string): string =>
  formatMessage(FULL_TEXT, locale, { id: fingerprint(text).slice(0, 4) });

const FENCE = /^ {0,3}(?:`{3,}|~{3,})/gm;
const MAX_FENCE_LENGTH = 20;
/** A text that ends within such a share of a long line ends there instead of before it. */
const MAX_LOST_SHARE = 0.2;

const isRow = (line: string) => line.trimStart().startsWith("|");

/** Of a table that is cut the rows count, without its heading. */
function countLines(text: string, end: number) {
  const [before, after] = [text.slice(0, end), text.slice(end)].map((part) =>
    part.split("\n").filter((line) => line.trim() !== ""),
  ) as [string[], string[]];
  const rows = before.length - 1 - before.findLastIndex((line) => !isRow(line)) - 2;
  return rows > 0 && after.every(isRow)
    ? ({ unit: "rows", shown: rows, all: rows + after.length } as const)
    : ({ unit: "lines", shown: before.length, all: before.length + after.length } as const);
}

/**
 * The text itself if it fits. Else its beginning up to the end of a line, and how much of it that is, together within
 * the maximum; whoever gets another text back keeps the whole one in `place`.
 */
export function shortenText(text: string, maximum: number, reader: Reader): string {
  if (text.length <= maximum) return text;
  const longest = Math.max(
    ...(["characters", "lines", "rows"] as const).map(
      (unit) => partNote(text.length, text.length, unit, reader).length,
    ),
  );
  const room = Math.max(0, maximum - longest - MAX_FENCE_LENGTH);
  const lineEnd = text.lastIndexOf("\n", room);
  const isAtLine = lineEnd > room * (1 - MAX_LOST_SHARE);
  const beginning = text.slice(0, isAtLine ? lineEnd : room).replace(/\p{Cs}$/u, "");
  const { shown, all, unit } = isAtLine
    ? countLines(text, lineEnd)
    : ({ shown: beginning.length, all: text.length, unit: "characters" } as const);
  const fences = beginning.match(FENCE) ?? [];
  const closing =
    fences.length % 2 === 1
      ? `\n${fences
          .at(-1)
          ?.trim()
          .slice(0, MAX_FENCE_LENGTH - 3)}`
      : "";
  return `${beginning.trimEnd()}${closing}\n\n${partNote(shown, all, unit, reader)}`;
}

/** The best places for an end. Data and some languages have no blanks. */
const ENDS = [/\n/g, / /g, /[^\w.,:+-]/g, /,/g];

/** Where a part ends that begins at `start`: behind a line or word, since half a number passes for a whole one. */
export function partEnd(text: string, start: number, maximum: number): number {
  const part = text.slice(start, start + maximum);
  if (start + part.length >= text.length) return text.length;
  const least = Math.ceil(maximum * (1 - MAX_LOST_SHARE));
  const ending = part.slice(least).replace(/\p{Cs}$/u, "");
  for (const end of ENDS) {
    const last = Array.from(ending.matchAll(end)).at(-1);
    if (last) return start + least + last.index + 1;
  }
  return start + least + ending.length;
}

/** For readers who ask for one part after the other. */
export function textParts(text: string, maximum: number): string[] {
  const parts: string[] = [];
  for (let start = 0; start < text.length;) {
    const end = partEnd(text, start, maximum);
    parts.push(text.slice(start, end));
    start = end;
  }
  return parts;
}

/** For models that decide what a text is for: what it asks for may stand before or behind what was pasted. */
export function shortenMiddle(text: string, maximum: number): string {
  if (text.length <= maximum) return text;
  const half = Math.floor(maximum / 2);
  const note = partNote(2 * half, text.length, "characters", { locale: "en-US" });
  return `${text.slice(0, half).toWellFormed()}\n[${note}]\n${text.slice(-half).toWellFormed()}`;
}

/** For titles and previews, which open the whole. */
export const previewText = (text: string, maximum: number): string =>
  text.length <= maximum
    ? text
    : `${text
        .slice(0, maximum - 1)
        .replace(/\p{Cs}$/u, "")
        .trimEnd()}…`;

/** Two hundred full descriptions would fill a small model's context. */
const MAX_LIST_LENGTH = 20_000;
const MIN_LISTED_LENGTH = 300;

/** In a list from which models choose: they pass over a worker or a skill for what they aren't told of it. */
export const listedText = (text: string, { length }: readonly unknown[]): string =>
  previewText(text.replace(/\s+/g, " "), Math.max(MIN_LISTED_LENGTH, Math.floor(MAX_LIST_LENGTH / length)));
