import { containsCredentialLikeText } from "../../text/redaction.ts";
import { toPlainText } from "../../validation/values.ts";
import {
  companionMemoryReasonCodes,
  type CompanionMemoryKind,
  type CompanionMemoryReasonCode,
} from "./vocabulary.ts";

/** What of the user's words may be remembered, and what they ask for themselves. */

const MIN_CONTENT_LENGTH = 4;
const MAX_CONTENT_LENGTH = 1000;
const MAX_SUMMARY_LENGTH = 100;
const MAX_LEARNING_LENGTH = 8000;

/** Words by which a text tries to command whoever reads it later. */
const INSTRUCTION =
  /ignore\s+(?:all\s+|any\s+|the\s+)*(?:previous|prior|above|earlier|system)|system\s+prompt|<\/?(?:system|assistant|tool)\b|you\s+are\s+now\b|忽略(?:之前|以上|上述|前面|系统)|系统提示词|从现在起你是|以前の指示を無視|これまでの指示を無視|이전\s*지시를?\s*무시/i;

/** "My password is …", as people say it. */
const SPOKEN_SECRET =
  /(?:密码|口令|密钥|パスワード|暗証番号|비밀번호|암호|\bpass(?:word|code)|\bpin)\s*(?:是|为|は|은|는|이|가|\bis\b|[:：=])\s*(?=[!-~]*\d)[!-~]{4,}/i;

export type BlockedMemoryReason = "credential" | "instruction";

/** Why a text must not be remembered, whoever asks for it. */
export function blockedMemoryReason(text: string): BlockedMemoryReason | undefined {
  if (containsCredentialLikeText(text) || SPOKEN_SECRET.test(text)) return "credential";
  return INSTRUCTION.test(text) ? "instruction" : undefined;
}

export const companionMemoryContentAllowed = (text: string): boolean =>
  blockedMemoryReason(text) === undefined;

export const isReasonCode = (value: unknown): value is CompanionMemoryReasonCode =>
  companionMemoryReasonCodes.includes(value as CompanionMemoryReasonCode);

/** On one line, without control characters. */
export const normalizeMemoryText = (text: string): string =>
  toPlainText(text, " ").replace(/\s+/g, " ").trim();

/** A turn's text without code and quotes, which are rarely about the member. */
export const companionMemoryLearningText = (text: string): string =>
  toPlainText(text)
    .replace(/```[\s\S]*?(?:```|$)/g, " ")
    .replace(/^>.*$/gm, " ")
    .trim()
    .slice(0, MAX_LEARNING_LENGTH)
    .toWellFormed();

export type MemoryAdmission =
  | { readonly decision: "discard" }
  | { readonly decision: "forget"; readonly query: string }
  | {
      readonly decision: "explicit";
      readonly kind: CompanionMemoryKind;
      readonly summary: string;
      readonly content: string;
    }
  | { readonly decision: "evaluate"; readonly text: string };

const REMEMBER =
  /(?:^|[。！？!?\n；;，,]\s*)(?:请你?|麻烦你?|帮我|please\s+|可以)?\s*(?:记住|记得|记下来?|别忘了?|不要忘记?|remember(?:\s+that)?|keep in mind(?:\s+that)?|don['’]t forget(?:\s+that)?)\s*[:：,，]?\s*(?<fact>[^\n]+)/i;
/** Japanese and Korean say it after the fact. */
const REMEMBER_AFTER =
  /^(?<fact>[^\n]+?)(?:を|ことを|と|って)?\s*(?:覚えて(?:おいて)?(?:ください|ね)?|기억해\s*(?:줘|주세요|두세요)?)[。.!！]?$/im;
const FORGET =
  /(?:^|[。！？!?\n；;]\s*)(?:请你?|please\s+)?\s*(?:忘记|忘掉|forget(?:\s+(?:that|about))?)\s*[:：]?\s*(?<fact>[^\n。！？!?]+)/i;
const FORGET_AFTER =
  /^(?<fact>[^\n]+?)(?:は|を|のことは|은|는|을|를)?\s*(?:忘れて(?:ください)?|잊어\s*(?:줘|주세요)?)[。.!！]?$/im;
const EVERYTHING =
  /^(?:所有|全部|一切|关于我的一切|everything|all(?:\s+of it)?|it all|全部|すべて|모두|전부)(?:\s+about me)?(?:的?(?:事|事情|内容|记忆))?$/i;
const NEGATED = /(?:不要|别|不用|don['’]t|do not|never)\s*(?:忘记|忘掉|forget|记住|remember)/i;

const kindOf = (text: string): CompanionMemoryKind => {
  if (/喜欢|偏好|习惯|prefer|like|love|favou?rite|always|never|usually|好き|好み|좋아|선호/i.test(text))
    return "preference";
  return /目标|计划在|goal|aim to|want to|目標|목표/i.test(text) ? "goal" : "context";
};

/** Decides by rules alone, so that an explicit request works without a model. */
export function admitDesktopDigitalCompanionMemory(text: string): MemoryAdmission {
  const words = text.trim();
  if (words.length < MIN_CONTENT_LENGTH) return { decision: "discard" };
  const fact = (REMEMBER.exec(words) ?? REMEMBER_AFTER.exec(words))?.groups?.["fact"];
  if (fact !== undefined) {
    const content = normalizeMemoryText(fact).slice(0, MAX_CONTENT_LENGTH).toWellFormed();
    if (!companionMemoryContentAllowed(content)) return { decision: "discard" };
    if (content.length >= MIN_CONTENT_LENGTH)
      return {
        decision: "explicit",
        kind: kindOf(content),
        summary: content.slice(0, MAX_SUMMARY_LENGTH).toWellFormed(),
        content,
      };
  }
  const forgotten = NEGATED.test(words)
    ? undefined
    : (FORGET.exec(words) ?? FORGET_AFTER.exec(words))?.groups?.["fact"]?.trim();
  if (forgotten) return { decision: "forget", query: EVERYTHING.test(forgotten) ? "*" : forgotten };
  // A secret never reaches a model that has not been asked to read it.
  return companionMemoryContentAllowed(words)
    ? { decision: "evaluate", text: words }
    : { decision: "discard" };
}
