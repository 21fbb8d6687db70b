import { typedText, type StructuredHistoryEntry } from "../../workbench/history.ts";
import { admitDesktopDigitalCompanionMemory, companionMemoryLearningText } from "./admission.ts";

/**
 * Each language's negations beside its words for remembering, keeping and noting. They are read generously: a
 * conversation too many that nothing is learned from costs little. But words that speak of the work as well, as in "No,
 * keep it short", count only within one clause.
 */
const NOT = String.raw`(?:\b(?:not|dont|never|no(?! (?:keep|save|store|note|write) (?:it|this|that|the)\b)|none|nothing|without|avoid|stop|cannot)\b|n['’]t\b)`;
const SAME_CLAUSE = String.raw`(?:(?! [-–—] |\b(?:and|but|so|then|just|please|instead)\b)[^.!?,;:()\n]){0,80}?`;

const REFUSALS: readonly RegExp[] = [
  new RegExp(String.raw`${NOT}[^.!?\n]{0,80}?\b(?:remember|memor|recall|learn)`, "i"),
  new RegExp(
    String.raw`${NOT}${SAME_CLAUSE}\b(?:keep|kept|retain|stor(?:e|ing)|sav(?:e|ing)|not(?:e|es|ed|ing)\b|record|writ(?:e|ing) (?:\w+ )?down)`,
    "i",
  ),
  // "I don't want my name and salary saved" and "Don't, whatever I say, save this" speak of nothing else.
  new RegExp(
    String.raw`${NOT} (?:want|wish|like|agree|consent|allow)\b[^.!?\n]{0,80}?\b(?:kept|retained|stored|saved|recorded|noted|written down)\b`,
    "i",
  ),
  /(?:\b(?:not|never)|n['’]t), [^,.!?\n]{1,60}, (?:keep|retain|store|save|record|note)\b/i,
  /\b(?:remember|memori[sz]e|keep|retain|store|save|note|record|learn)\b(?: \w+){0,3}? (?:nothing|none|no|neither)\b/i,
  /(?<!(?:not|never|['’]t|dont) (?:\w+ )?)\bforget (?:it|this|that|them|all|everything)\b|\boff the record\b/i,
  /[不别別勿莫無无没沒未免][^。！？!?，,\n]{0,20}?(?:[记記]|存(?!在)|保留|留[下存底])|(?:禁止|停止|避免|拒绝)[^。！？!?，,\n]{0,20}?(?:[记記]|存(?!在)|保留)/,
  /(?<![别別不勿要没沒])(?:忘掉|忘记|忘記)(?=[它他她这這那吧。！，,]|$)/,
  /(?:覚え|おぼえ|記憶|学習)[^。！？!?\n]{0,15}?(?:な[いくし]|ず|無し|禁止|不要|やめ|だめ|ダメ)/,
  /(?:記録|保存|保持|残[さし]|メモ|控え)(?:は、|を、)?[^。、，,！？!?\n]{0,15}?(?:な[いくし]|ず|無し|禁止|不要|やめ|だめ|ダメ)/,
  /(?:기억|학습)[^.!?\n]{0,15}?(?:마|말|않|없|안|금지|못)|(?:안|못)\s?(?:기억|기록|저장|메모|보관|남기|적어)/,
  /(?:기록|저장|메모|보관|남기|적어)[^.,!?\n]{0,15}?(?:마|말|않|없|안|금지|못)/,
];

/** Plain requests count whatever else is said: they name all that is to be kept or forgotten. */
export const isMemoryRequest = (text: string): boolean =>
  ["explicit", "forget"].includes(
    admitDesktopDigitalCompanionMemory(companionMemoryLearningText(text)).decision,
  );

/** Whether somebody wants something not to be remembered. Of what, only a person could tell. */
export const refusesMemory = (text: string): boolean =>
  REFUSALS.some((refusal) => refusal.test(text)) && !isMemoryRequest(text);

/** Nothing of such a conversation reaches later ones by itself. */
export const isUnremembered = (entries: readonly StructuredHistoryEntry[]): boolean =>
  entries.some((entry) => entry.kind === "user-message" && refusesMemory(typedText(entry)));
