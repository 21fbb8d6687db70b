/*
 * Picks up to three sentences of a turn by patterns alone. Each message is split into sentences,
 * and a sentence takes its rank from the first entry of KINDS that it matches. The batch keeps the
 * best ranks but lists them in the order in which they were said.
 */
import { markdownToPlainText } from "../text/markdownText.ts";
import type { TodayInsightBatch, TodayInsightMessage } from "./insights.ts";

/** Raise it with every change of the rules: all stored insights are then made again. */
export const LOCAL_TODAY_INSIGHT_CONTENT_REVISION = 2;

const MAX_INSIGHTS = 3;
const MAX_SENTENCES = 400;
const MIN_LENGTH = 6;
const MAX_LENGTH = 160;

/**
 * Kept as source text because the deadline cue embeds it in a lookahead. That cue needs both a day
 * or time and a cue word, in either order: "Send it by Friday" matches, "made by hand" doesn't.
 */
const DAY = String.raw`\d{1,2}:\d\d|\d{1,2}\s?[点點时時]|\d{1,2}\s?[月/]\s?\d{1,2}|\d{4}-\d\d-\d\d|[今明后昨]天|下?周[一二三四五六日天]|[月火水木金土日]曜|明日|내일|[월화수목금토일]요일|\b(?:mon|tues|wednes|thurs|fri|satur|sun)day\b|\btomorrow\b|\btoday\b`;

/** What makes a sentence worth keeping in view, most important first. */
const KINDS: readonly (readonly [kind: string, cue: RegExp])[] = [
  [
    "deadline",
    new RegExp(
      `(?=.*(?:${DAY}))(?:.*(?:截止|到期|之前|前(?:完成|提交|回复|交|定)|\\b(?:due|deadline|by|before|until)\\b|期限|締め?切|までに|마감|까지))`,
      "iu",
    ),
  ],
  [
    "decision",
    /决定|定为|改为|改到|改成|换到|换成|移到|推迟到|先按|\b(?:decided|agreed|moved to|postponed to|instead of)\b|決定|に変更|延期|결정|변경|연기/iu,
  ],
  [
    "next-step",
    /下一步|接下来|还需要|还差|建议|\b(?:next step|still (?:need|missing)|remains to|recommend|you should)\b|次のステップ|必要があります|おすすめ|다음 단계|필요합니다|권장/iu,
  ],
  [
    "figure",
    /\d[\d,.]*\s?(?:%|％|[万萬亿億千]|元|円|원|人|份|件|个|\b(?:million|billion|percent|hours?|days?|people)\b)|[$€£¥]\s?\d/iu,
  ],
  ["point", /\*\*[^*]+\*\*/u],
];

/** What the member says they have settled; the rest of their words are requests. */
const SETTLED =
  /决定|定了|说好|我们.*(?:改|推迟|移)|\b(?:decided|agreed|we (?:moved|postponed))\b|決定|決め|결정/iu;

/** What the page itself shows, with the change undone at a click. */
const SHOWN_ANYWAY =
  /提醒[你您我]|[早晚]报|\bremind|(?:morning|evening) brief|リマインド|お知らせします|朝刊|夕刊|알려 드리|조간|석간/iu;

/**
 * A fence that is never closed runs to the end of the text. The lookahead after the last `$` is
 * needed because, with the m flag, `$` alone would stop at the end of a line.
 */
const CODE = /^(?:```|~~~)[\s\S]*?(?:^(?:```|~~~)\s*$|$(?![\s\S]))/gmu;
const NO_SENTENCE = /^\s*(?:\||#{1,6}\s|<|!\[|[-*_]{3,}\s*$)/u;
const MARKER = /^\s*(?:>\s*)*(?:[-*+•]\s+|\d+[.)、]\s*)?(?:\[[ x]\]\s*)?/iu;
/**
 * A full stop or semicolon needs a space after it, so "3.5" stays whole; the other marks end a
 * sentence without one.
 */
const SENTENCE_END = /(?<=[。！？!?；])\s*|(?<=[.;])\s+/u;
const QUESTION = /[?？]["”」』)）]*$|吗[。]?$|ますか。?$/u;

/** A sentence may end within what is strong. */
const OPEN_MARKS = /^(?:\*\*|~~)|(?:\*\*|~~)$/gu;

const plain = (sentence: string, role: TodayInsightMessage["role"]) =>
  role === "USER"
    ? sentence.replace(/\s+/gu, " ").trim()
    : markdownToPlainText(sentence).text.replace(OPEN_MARKS, "");

/**
 * One place is kept for the ellipsis: 200 characters become 159 and "…", which makes 160.
 */
const shorten = (text: string) =>
  text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH - 1).toWellFormed()}…` : text;

function* sentencesOf(text: string): Generator<string> {
  for (const line of text.replace(CODE, "").split("\n")) {
    if (!NO_SENTENCE.test(line)) yield* line.replace(MARKER, "").split(SENTENCE_END);
  }
}

interface Found {
  readonly rank: number;
  readonly kind: string;
  readonly text: string;
  readonly sequence: number;
}

function findIn({ role, text, sequence }: TodayInsightMessage): Found[] {
  const found: Found[] = [];
  let count = 0;
  for (const sentence of sentencesOf(text)) {
    // The limit is per message, and sentences without a cue count towards it.
    if (++count > MAX_SENTENCES) break;
    // A question and a sentence without a cue both get -1, for which KINDS has no entry, so the
    // missing kind skips them below.
    const rank = QUESTION.test(sentence) ? -1 : KINDS.findIndex(([, cue]) => cue.test(sentence));
    const [kind] = KINDS[rank] ?? [];
    const isRequest = role === "USER" && !SETTLED.test(sentence);
    if (kind === undefined || isRequest || SHOWN_ANYWAY.test(sentence)) continue;
    // Markup goes only after the tests, since the "point" cue looks for the asterisks.
    const shown = plain(sentence, role);
    if (shown.length >= MIN_LENGTH) found.push({ rank, kind, text: shorten(shown), sequence });
  }
  return found;
}

/** The most important sentences of a turn, in their order, by their form alone. */
export function createLocalTodayInsightBatch(
  sessionId: string,
  locale: string,
  turn: readonly TodayInsightMessage[],
  generatedAt: string,
): TodayInsightBatch {
  // A repeated text keeps the place of its first occurrence in the Map, but the rank and sequence
  // of its last.
  const found = [...new Map(turn.flatMap(findIn).map((each) => [each.text, each])).values()];
  // The sort is stable, so the earlier sentence wins among equals. Ranks 4, 1, 3, 1 leave out the
  // 4 and are listed as 1, 3, 1.
  const best = new Set(found.toSorted((one, other) => one.rank - other.rank).slice(0, MAX_INSIGHTS));
  return {
    status: "GENERATED",
    sessionId,
    locale,
    throughSequence: turn.at(-1)?.sequence ?? 0,
    generatedAt,
    insights: found.flatMap((each) =>
      best.has(each) ? [{ kind: each.kind, text: each.text, sequence: each.sequence }] : [],
    ),
  };
}
