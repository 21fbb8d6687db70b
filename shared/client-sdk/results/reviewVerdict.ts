import * as z from "zod/mini";
import { findJsonValueEnd } from "../text/embeddedJson.ts";
import { tryParse } from "../validation/parse.ts";
import { line, list, uniqueBy } from "../validation/schemas.ts";
import { isRecord, isString, parseJson } from "../validation/values.ts";

const MAX_SEARCHED_LENGTH = 600_000;
const FAILING_STATES = ["FAILED", "CANCELLED", "TIMED_OUT", "BLOCKED"];

const verdictSchema = z.lazy(() => {
  const decision = z.enum(["PASS", "FAIL", "REVISE", "REJECT", "BLOCKED", "NEEDS_REVIEW"]);
  const review = z.object({
    role: line(200),
    decision,
    issues: z.array(z.unknown()),
    readComplete: z.optional(z.boolean()),
    executionState: z.optional(z.string()),
  });
  return z.object({
    overallDecision: decision,
    reviews: list(review, 32, 1).check(uniqueBy<{ role: string }>(({ role }) => role)),
  });
});

export type ReviewVerdict = z.infer<typeof verdictSchema>;

export interface EmbeddedReviewVerdict extends ReviewVerdict {
  readonly prefix: string;
  readonly suffix: string;
  readonly raw: unknown;
}

const unwrapReview = (value: unknown) =>
  isRecord(value) && Object.hasOwn(value, "review") ? value["review"] : value;

/** An overall pass that its own reviews contradict is no verdict. */
export function parseReviewVerdict(value: unknown): ReviewVerdict | undefined {
  const verdict = tryParse(verdictSchema, unwrapReview(value));
  const isContradicted =
    verdict?.overallDecision === "PASS" &&
    verdict.reviews.some(
      ({ decision, issues, readComplete, executionState = "" }) =>
        decision !== "PASS" ||
        issues.length > 0 ||
        readComplete === false ||
        FAILING_STATES.includes(executionState.toUpperCase()),
    );
  return isContradicted ? undefined : verdict;
}

/** The only verdict in a text, provided that every bracket in the text opens valid JSON. */
export function parseEmbeddedReviewVerdict(raw: unknown): EmbeddedReviewVerdict | undefined {
  if (!isString(raw)) {
    const verdict = parseReviewVerdict(raw);
    return verdict && { ...verdict, prefix: "", suffix: "", raw };
  }
  if (raw.length > MAX_SEARCHED_LENGTH) return undefined;
  let found: EmbeddedReviewVerdict | undefined;
  const opener = /[{[]/g;
  for (let match = opener.exec(raw); match; match = opener.exec(raw)) {
    const end = findJsonValueEnd(raw, match.index);
    const value = end === undefined ? undefined : parseJson(raw.slice(match.index, end));
    if (end === undefined || value === undefined) return undefined;
    const candidate = unwrapReview(value);
    if (isRecord(candidate) && ("overallDecision" in candidate || "reviews" in candidate)) {
      const verdict = parseReviewVerdict(value);
      if (!verdict || found) return undefined;
      found = { ...verdict, prefix: raw.slice(0, match.index), suffix: raw.slice(end), raw };
    }
    opener.lastIndex = end;
  }
  return found;
}
