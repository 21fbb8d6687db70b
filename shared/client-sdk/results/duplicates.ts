/*
 * Tells whether a message adds nothing to the outputs shown. It tries cheap text comparisons
 * first, then review verdicts, and builds each output's presentation only when those fail.
 */
import type { Locale } from "@corvane/localization";
import type { ExecutionResultOutput } from "../messages/markers.ts";
import { buildResultPresentation } from "./presentation.ts";
import { parseEmbeddedReviewVerdict } from "./reviewVerdict.ts";

const COMPARED_LENGTH = 4000;

function verdictKey(text: string): string | undefined {
  const verdict = parseEmbeddedReviewVerdict(text);
  // Compared as JSON, so the same reviews in another order count as different.
  return verdict && JSON.stringify([verdict.overallDecision, verdict.reviews]);
}

/** Whether a message only repeats what the outputs already show. */
export function isDuplicateOfOutputs(
  text: string,
  outputs: readonly ExecutionResultOutput[],
  locale: Locale,
): boolean {
  const message = text.trim();
  const joined = outputs
    .map(({ value }) => value.trim())
    .filter(Boolean)
    .join("\n\n");
  // The second comparison catches a message cut to the first 4000 characters of the joined
  // outputs, trimmed again because the cut may fall on whitespace.
  if (joined === message || joined.slice(0, COMPARED_LENGTH).trim() === message) return true;
  const verdict = verdictKey(message);
  return outputs.some(({ value, truncated, presentation }) => {
    if (value.trim() === message || (!truncated && verdict !== undefined && verdict === verdictKey(value)))
      return true;
    const { summary, records } = buildResultPresentation(value, presentation, locale);
    return summary.trim() === message || records.some(({ body }) => body.trim() === message);
  });
}
