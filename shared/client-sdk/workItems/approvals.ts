import { isOneOf, isRecord, isString, isTextList, parseJson } from "../validation/values.ts";

const decisions = ["APPROVE", "REJECT", "NEEDS_INFO"] as const;
const MAXIMUM_ITEM_LENGTH = 300;

/** What a model proposes to do with a to-do that waits for approval. */
export interface ApprovalSuggestion {
  readonly decision: (typeof decisions)[number];
  readonly keyFacts: readonly string[];
  readonly reasons: readonly string[];
  readonly missingInfo: readonly string[];
}

const isItemList = (value: unknown): value is string[] =>
  isTextList(value) && value.every(({ length }) => length <= MAXIMUM_ITEM_LENGTH);

export function parseApprovalSuggestion(text: unknown): ApprovalSuggestion | undefined {
  const suggestion = isString(text) ? parseJson(text) : undefined;
  if (!isRecord(suggestion)) return undefined;
  const { decision, keyFacts, reasons, missingInfo } = suggestion;
  if (!isOneOf(decision, decisions) || !isItemList(keyFacts)) return undefined;
  if (!isItemList(reasons) || reasons.length === 0 || !isItemList(missingInfo)) return undefined;
  return { decision, keyFacts, reasons, missingInfo };
}

const BLANKS = "[^\\S\\r\\n]";

/** What models put around and into an opinion, in the order in which it comes off. */
const decorations: readonly (readonly [found: RegExp, kept: string])[] = [
  [/^\s*```(?:text|markdown)?\s*\n/i, ""],
  [/```/g, ""],
  [/!?\[([^[\]\n]*)\]\([^()\n]*\)/g, "$1"],
  [new RegExp(`^${BLANKS}*(?:(?:#{1,6}|>|[-*+•·]|\\d+[.)])${BLANKS}+|\\d+、${BLANKS}*)`, "gm"), ""],
  [/(\*\*|__|~~)([^]+?)\1/g, "$2"],
  [/\*(?!\s)([^*\n]+)(?<!\s)\*/g, "$1"],
  [/`([^`]+)`/g, "$1"],
  [/[\p{Extended_Pictographic}\p{Emoji_Modifier}\u{fe0f}\u{200d}]/gu, ""],
  [/^\s*(?:签字意见|审批意见|意见草稿|Opinion|Draft opinion|署名意見|서명 의견)\s*[:：]/i, ""],
  [/^[\s“”"「」『』]+/, ""],
  [/\s+/g, " "],
];

/** A proposed opinion as one plain line, as forms take it. */
export const plainApprovalOpinion = (text: string): string =>
  decorations
    .reduce((plain, [found, kept]) => plain.replace(found, kept), text)
    .replace(/[ “”"「」『』]+$/, "");
