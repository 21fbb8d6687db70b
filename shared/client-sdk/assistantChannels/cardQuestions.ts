import { createTranslator } from "@corvane/localization";
import type { Locale } from "@corvane/localization/locales.ts";
import { actionEntriesText, type ActionCard } from "../toolCalls/actionCard.ts";
import { visibleText } from "../text/visibleText.ts";
import { formatWeixinQuestions, weixinAnswerPrompt, type ChannelQuestion } from "./questions.ts";

/** What the product itself asks before something changes, as a question for a phone. */

/**
 * Breaks what would hide a part of the text, or turn the signs of a change into bullets, where Markdown is drawn. Nothing
 * unseen keeps a star from beginning emphasis, which would leave ".log .tmp" of "*.log *.tmp", so another star stands there.
 */
const literal = (text: string) =>
  text
    .replace(/\*(?=\S)|(?<=^[ \t]*)\*/gm, "\u2217")
    .replace(/(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu, "\u200b_\u200b")
    .replace(/[\]<&`|~\\]|^[ \t]*[-+=#:]/gm, "$&\u200b");

const inOneLine = (text: string) => literal(visibleText(text).replaceAll(/\s+/g, " "));

const [ALLOW, REFUSE] = ["allow", "refuse"] as const;

const questionOf = (question: string, act: string, refuse: string): ChannelQuestion => ({
  id: "card",
  question,
  options: [
    { label: act, value: ALLOW },
    { label: refuse, value: REFUSE },
  ],
});

/** All that the card shows. What others may have written stands apart, so that it can't pass for the question. */
export function cardQuestion(card: ActionCard, locale: Locale): ChannelQuestion {
  const t = createTranslator(locale);
  const { question, context = [], attempts = [], entries, act } = card;
  const refuse = card.refuse ?? t("desktop.workbench.permission.reject_once");
  const content = literal(actionEntriesText(entries)).replace(/^/gm, "> ");
  const lines = [
    inOneLine(question),
    inOneLine(context.join(" · ")),
    attempts.length > 0 ? t("toolPermission.attempt") : "",
    entries.length > 0 ? `\n${content}\n` : "",
  ];
  return questionOf(lines.filter(Boolean).join("\n"), act, refuse);
}

export const formatCardQuestion = (card: ActionCard, locale: Locale): string =>
  [
    formatWeixinQuestions([cardQuestion(card, locale)], locale),
    createTranslator(locale)("assistantChannels.cardAnswers"),
  ].join("\n\n");

/** Nothing is left to be done after that. */
const STOP = ["stop", "cancel", "停", "停止", "取消", "中止", "キャンセル", "그만", "중지", "취소"];

/** What agrees, as people write it on a phone. */
const AGREEMENTS = [
  ["yes", "y", "yeah", "yep", "yup", "ok", "okay", "k", "sure", "of course", "fine", "allow", "approve"],
  ["go ahead", "go for it", "go", "do", "do it", "do that", "run it", "sounds good"],
  [
    "是",
    "是的",
    "好",
    "好的",
    "好吧",
    "好啊",
    "好哒",
    "好滴",
    "可以",
    "可以的",
    "行",
    "行吧",
    "对",
    "嗯",
    "嗯嗯",
  ],
  ["同意", "允许", "批准", "确认", "确定", "没问题", "执行", "执行吧", "运行", "运行吧"],
  [
    "はい",
    "許可",
    "許可します",
    "お願いします",
    "네",
    "예",
    "넵",
    "좋아요",
    "허용",
    "부탁합니다",
    "부탁해요",
  ],
].flat();

const WHOLE_WORD = ["(?<![\\p{L}\\p{N}'])", "(?![\\p{L}\\p{N}'])"] as const;

/** Often several stand beside each other, as in “yes do it” or “네 좋아요”. */
const AGREEMENT = new RegExp(
  AGREEMENTS.toSorted((one, other) => other.length - one.length)
    .map((word) => (/^[a-z]/.test(word) ? WHOLE_WORD.join(word) : word))
    .join("|"),
  "gu",
);

const WORDS = new Map<string, "allow" | "refuse">([
  ["a", ALLOW],
  ["b", REFUSE],
  ...["no", "否", "不", "いいえ", "아니요", "아니오", ...STOP].map((word) => [word, REFUSE] as const),
]);

const readWords = (text: string) =>
  WORDS.get(text) ?? (text.replace(AGREEMENT, "").trim() === "" ? ALLOW : undefined);

/** Messengers send their own signs by name. */
const OK_SIGNS = /👍|👌|🆗|✅|\[(?:ok|强|赞|好的|thumbsup)\]/gu;
/** They only make a yes or a no friendlier. Others may doubt it. */
const FRIENDLY_SIGNS =
  /[\u{1f600}-\u{1f60a}🙂🤗🙏🌹🎉👏💪😘❤]|\[(?:微笑|呲牙|愉快|憨笑|可爱|玫瑰|抱拳|合十|握手|鼓掌|爱心|smile|grin|joyful|rose|salute|shake|heart)\]|(?<=\s|\p{L}|^)[:;]-?\)/gu;
const SKIN_TONES = /\p{Emoji_Modifier}|\ufe0f/gu;

/** They stand beside a yes or a no, and change nothing. */
const COURTESIES =
  /(?<=^|\s)(?:please|pls|plz|thanks|thank you|thx|ty)(?=\s|$)|谢谢|多谢|麻烦了|ありがとう(?:ございます)?|감사합니다|고마워요/g;

/** What a reply says to such a question, if it says nothing else. */
export function readCardAnswer(reply: string): "allow" | "refuse" | undefined {
  const text = reply
    .normalize("NFKC")
    .trim()
    .replace(/[.!。]$/, "")
    .toLowerCase();
  const chosen = weixinAnswerPrompt([questionOf("", "", "")], text);
  if (chosen !== text) return chosen === ALLOW ? ALLOW : REFUSE;
  const parts = text
    .replace(SKIN_TONES, "")
    .replace(OK_SIGNS, ",ok,")
    .replace(FRIENDLY_SIGNS, " ")
    .split(/[,.!~;。、\n]/)
    .map((part) => part.replace(COURTESIES, "").trim())
    .filter(Boolean);
  const [answer, ...others] = new Set(parts.map(readWords));
  // “嗯……” or “ok...” hesitates.
  if (others.length > 0 || (answer === ALLOW && /[.。]{2}/.test(text))) return undefined;
  return answer;
}

const wordsOf = (text: string) => text.replaceAll(/[^\p{L}\p{N}]+/gu, "");

/** Whether a quotation is the question itself; services may give it in another form. */
export const quotesQuestion = (quoted: string, question: string): boolean =>
  wordsOf(quoted) === wordsOf(question);

interface Reply {
  readonly text: string;
  readonly files: readonly unknown[];
  readonly quoted?: string | undefined;
}

/** What a message says if it says nothing but yes or no, and to nothing but this question. */
export const plainCardAnswer = ({ text, files, quoted }: Reply, question = "") =>
  files.length > 0 || (quoted !== undefined && !quotesQuestion(quoted, question))
    ? undefined
    : readCardAnswer(text);
