import type { Translate } from "@corvane/localization";
import { isCount, isRecord } from "../validation/values.ts";

/** What the engine reports about a redacted copy, and how the copy is named. */

export const desensitizationArtifactWarnings = [
  "chart-reference-preserved",
  "document-coverage-unverified",
  "fields-flattened",
  "formula-cache-cleared",
  "metadata-cleaned",
  "metadata-review-needed",
  "ocr-coverage-unverified",
  "ocr-disabled",
  "ocr-low-confidence",
  "office-format-converted",
  "office-metadata-preserved",
  "office-reading-copy",
  "recognition-review-needed",
  "replacement-region-masked",
] as const;
export type DesensitizationArtifactWarning = (typeof desensitizationArtifactWarnings)[number];

/** After these a person should look at the copy. */
export const desensitizationReviewWarnings: readonly DesensitizationArtifactWarning[] = [
  "document-coverage-unverified",
  "metadata-review-needed",
  "ocr-coverage-unverified",
  "ocr-low-confidence",
  "recognition-review-needed",
];

/** Counters of what else was changed so that no finding stays behind. */
export const desensitizationAdjustmentKeys = [
  "clearedFormulaCount",
  "flattenedFieldCount",
  "redactedCommentCount",
  "redactedHiddenCount",
  "redactedMetadataCount",
] as const;
export type DesensitizationAdjustments = {
  readonly [Key in (typeof desensitizationAdjustmentKeys)[number]]?: number;
};

export const artifactModes = [
  "office-editable-copy",
  "pdf-text-replaced",
  "pdf-reading-copy",
  "pixel-redacted",
  "preserved",
] as const;
export type DesensitizationArtifactMode = (typeof artifactModes)[number];

export const locationParts = ["document", "sheet", "slide", "page", "image", "metadata"] as const;

/** A place in a document. `index` counts sheets, slides, pages and pictures from 1. */
export interface DesensitizationLocation {
  readonly part: (typeof locationParts)[number];
  readonly index: number;
  /** As in "AB12". */
  readonly cell?: string;
}

/** Something that the engine could not treat. A `kind` with "formula" concerns one. */
export interface DesensitizationIssue extends DesensitizationLocation {
  readonly kind: string;
}

export interface DesensitizationRecognitionReview {
  readonly count: number;
  readonly samples: readonly DesensitizationLocation[];
}

const MAX_ISSUES = 20;

export const isCellName = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Z]{1,3}[1-9]\d{0,6}$/.test(value);

function readLocation(value: unknown): DesensitizationLocation | undefined {
  if (!isRecord(value)) return undefined;
  const { part, index, cell } = value;
  const known = locationParts.find((each) => each === part);
  if (!known || !isCount(index) || index < 1 || index > 1_000_000) return undefined;
  return { part: known, index, ...(isCellName(cell) && { cell }) };
}

const readList = <Item>(value: unknown, read: (item: unknown) => Item | undefined): Item[] =>
  Array.isArray(value)
    ? value
        .slice(0, MAX_ISSUES)
        .map(read)
        .filter((item) => item !== undefined)
    : [];

/** The well-formed ones of the first issues; the engine's words for anything else are not shown. */
export const readDesensitizationIssues = (value: unknown): DesensitizationIssue[] =>
  readList(value, (item) => {
    const location = readLocation(item);
    const kind = isRecord(item) ? item["kind"] : undefined;
    return location && typeof kind === "string" && /^[a-z][a-z0-9-]{0,63}$/.test(kind)
      ? { kind, ...location }
      : undefined;
  });

export function readDesensitizationRecognitionReview(
  value: unknown,
): DesensitizationRecognitionReview | undefined {
  if (!isRecord(value) || !isCount(value["count"])) return undefined;
  return { count: value["count"], samples: readList(value["samples"], readLocation) };
}

const MAX_NAME_LENGTH = 160;

/** "report.docx" becomes "report (redacted).docx"; the copy says when it is partial or only for reading. */
export function desensitizationArtifactFileName(
  fileName: string,
  mode: DesensitizationArtifactMode,
  t: Translate,
  skippedCount = 0,
): string {
  const [, stem = fileName, suffix = ""] = /^(.+?)(\.[^.]+)?$/s.exec(fileName) ?? [];
  const label =
    skippedCount > 0 ? "partial" : mode === "pdf-reading-copy" ? "readingCopy" : ("complete" as const);
  const mark = t(`desensitization.file.name.${label}`);
  // Sent again, a copy keeps its name.
  if (stem.endsWith(mark)) return fileName;
  const kept = stem.slice(0, MAX_NAME_LENGTH - mark.length - suffix.length).replace(/[\ud800-\udbff]$/, "");
  return `${kept}${mark}${suffix}`;
}
