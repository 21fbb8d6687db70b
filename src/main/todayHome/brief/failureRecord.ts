/*
 * Turns a failure of the brief into one line of JSON for a log. The caller names the stage and a
 * library function gives the general code; the other details come from the error or its cause.
 * Each of those has to match a fixed list, a pattern or a number check, and one that doesn't is
 * left out instead of being logged in part.
 */
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { todayBriefGenerationFailureCode } from "@corvane/client-sdk/todayHome/brief/generationFailure.ts";
import { isCount, isOneOf, present, textOf } from "@corvane/client-sdk/validation/values.ts";

const STAGES = [
  "request-header",
  "request-serialization",
  "news-time-zone",
  "request-fields",
  "request-baseline",
  "request-coverage",
  "shared-facts",
  "profile-article",
] as const;

const CODES = [
  "EXTRACTION_CONTENT_JSON",
  "EXTRACTION_CONTENT_FIELDS",
  "EXTRACTION_SOURCE",
  "EXTRACTION_SOURCE_DUPLICATE",
  "ARTICLE_VALIDATION_FAILED",
  "ARTICLE_WRITING_STYLE",
  "OVERVIEW_PATCH_INVALID",
  "PARAGRAPH_PATCH_INVALID",
  "RESPONSE_TEXT_INVALID",
  "RESPONSE_JSON_INVALID",
] as const;

const ISSUES = [
  "OBJECT_INVALID",
  "FIELDS_UNEXPECTED",
  "SECTIONS_COUNT",
  "DOCUMENT_LENGTH",
  "TEXT_INVALID",
  "TEXT_LENGTH",
  "TEXT_LAYOUT",
  "EVENT_DATE",
  "EVENT_COUNT",
  "EVENT_DETAIL",
  "ENTRY_KEYS_COUNT",
  "ENTRY_KEY_UNKNOWN",
  "ENTRY_KEY_CATEGORY",
  "SECTION_CATEGORY",
  "SECTION_DUPLICATE",
  "PARAGRAPHS_COUNT",
  "PARAGRAPH_DUPLICATE",
  "HIGHLIGHTS_COUNT",
  "HIGHLIGHT_DUPLICATE",
  "INTEREST_EVIDENCE",
  "PREFERENCE_EVIDENCE",
  "WORK_ROLE_EVIDENCE",
  "SOURCE_PLATFORM_EVIDENCE",
  "PROFILE_COVERAGE",
  "OVERVIEW_FRAGMENTED",
] as const;

const COUNTS = [
  "expectedFacts",
  "receivedIdeas",
  "receivedCards",
  "factIndex",
  "cardIndex",
  "itemIndex",
  "receivedCount",
  "responseLength",
];

/**
 * Lets through "profileNarrative.sections[2].paragraphs[0].text" but not "profileNarrative.title",
 * because only the four listed endings may close a path.
 */
const isNarrativePath = textOf(
  /^profileNarrative(?:\.intro|\.sections(?:\[\d+\])?(?:\.(?:paragraphs|highlights)(?:\[\d+\])?)?)?(?:\.(?:text|entryKeys|category|label))?$/,
);
/**
 * Letters and dots, 61 characters at most: a field's name fits, but a sentence fails at its first
 * space.
 */
const isField = textOf(/^[A-Za-z][A-Za-z.]{0,60}$/);
const isStatus = (status: unknown) =>
  Number.isInteger(status) && Number(status) >= 100 && Number(status) <= 599;

/** What may be logged of a failure: known codes, paths and counts. Anything else could quote the brief's sources. */
export function describeBriefFailure(stage: string, error: unknown): string {
  // The thrower puts the details in the cause. A thrown value that isn't an Error has none, and
  // then the fields read from it are missing.
  const cause = error instanceof Error ? error.cause : undefined;
  const issue = failureField(cause, "issue");
  // Returns undefined for a value that isn't known, and JSON.stringify drops such a key.
  const known = (holder: unknown, key: string, isKnown: (value: unknown) => boolean) => {
    const value = failureField(holder, key);
    return isKnown(value) ? value : undefined;
  };
  return JSON.stringify(
    present({
      stage,
      code: todayBriefGenerationFailureCode(error),
      validationStage: known(cause, "stage", (value) => isOneOf(value, STAGES)),
      validationCode: known(cause, "code", (value) => isOneOf(value, CODES)),
      issueCode: known(issue, "code", (value) => isOneOf(value, ISSUES)),
      issuePath: known(issue, "path", isNarrativePath),
      field: known(cause, "invalidField", isField),
      status: known(error, "status", isStatus),
      ...Object.fromEntries(COUNTS.map((name) => [name, known(cause, name, isCount)])),
    }),
  );
}
