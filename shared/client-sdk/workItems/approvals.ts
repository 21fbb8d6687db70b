import * as z from "zod/mini";
import { tryParse } from "../validation/parse.ts";
import { boundedString, list } from "../validation/schemas.ts";
import { isString, parseJson } from "../validation/values.ts";

/** What a model proposes to do with a to-do that waits for approval. */
export const approvalSuggestionSchema = z.lazy(() => {
  const texts = (min = 0) => list(boundedString(300), Infinity, min);
  return z.object({
    decision: z.enum(["APPROVE", "REJECT", "NEEDS_INFO"]),
    keyFacts: texts(),
    reasons: texts(1),
    missingInfo: texts(),
  });
});
export type ApprovalSuggestion = z.output<typeof approvalSuggestionSchema>;

export const parseApprovalSuggestion = (text: unknown): ApprovalSuggestion | undefined =>
  isString(text) ? tryParse(approvalSuggestionSchema, parseJson(text)) : undefined;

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
