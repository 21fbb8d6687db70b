/*
 * Turns an untyped receipt and the bytes it describes into a typed summary, or throws. The
 * validator works out what the receipt ought to say from the two suffixes, the warnings and the
 * bytes, then demands that it says so. Small readers check single fields, and they share one error
 * that doesn't tell which check refused. Nothing is kept between calls, but the digest is awaited
 * halfway, so a caller must leave the bytes unchanged until the promise settles.
 */
import {
  artifactModes,
  desensitizationAdjustmentKeys,
  desensitizationArtifactWarnings,
  desensitizationReviewWarnings,
  readDesensitizationIssues,
  readDesensitizationRecognitionReview,
  type DesensitizationAdjustments,
  type DesensitizationArtifactMode,
} from "@corvane/client-sdk/desensitization/artifacts.ts";
import {
  desensitizationArtifactMediaTypes,
  desensitizationOfficeFormats,
  desensitizationOutputFormat,
  fileSuffix,
} from "@corvane/client-sdk/desensitization/formats.ts";
import {
  recognitionCoverages,
  type DesensitizationSummary,
} from "@corvane/client-sdk/desensitization/types.ts";
import { isCount, isOneOf, isRecord, isString, present } from "@corvane/client-sdk/validation/values.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { isOfficePackage } from "./officePackage.ts";

/** Whatever the engine claims about a copy is checked against the copy before it may leave. */

export const MAX_ARTIFACT_BYTES = 25 * 1024 * 1024;
const MAX_COUNT = 10_000_000;
const MAX_NAME_LENGTH = 160;
/** Control characters, those that Windows forbids in names, and those that turn the text around. */
// oxlint-disable-next-line no-control-regex
const UNSAFE_NAME = /[\u0000-\u001f\u007f/\\:*?"<>|\u202a-\u202e\u2066-\u2069]/;

/**
 * Each test reads from a 12-byte buffer, just long enough for `.webp`, whose second mark ends at
 * byte 12. Suffixes are parted by one space because the lookup splits on it. A suffix without a
 * row is checked as text, so a new binary format needs a row here.
 */
const SIGNATURES: readonly (readonly [suffixes: string, matches: (start: Buffer) => boolean])[] = [
  [".pdf", (start) => start.toString("latin1", 0, 5) === "%PDF-"],
  [".docx .xlsx .pptx .docm .xlsm .pptm", (start) => start.readUInt32LE(0) === 0x04034b50],
  [".png", (start) => start.toString("hex", 0, 8) === "89504e470d0a1a0a"],
  [".jpg .jpeg", (start) => start.toString("hex", 0, 3) === "ffd8ff"],
  [".bmp", (start) => start.toString("latin1", 0, 2) === "BM"],
  [".tif .tiff", (start) => ["49492a00", "4d4d002a"].includes(start.toString("hex", 0, 4))],
  [
    ".webp",
    (start) => start.toString("latin1", 0, 4) === "RIFF" && start.toString("latin1", 8, 12) === "WEBP",
  ],
];

/**
 * Size, formats and protocol version are compared during validation but not handed on.
 */
export type ValidatedArtifact = Pick<
  DesensitizationSummary,
  | "issues"
  | "matchedCount"
  | "mediaType"
  | "mode"
  | "recognitionCoverage"
  | "recognitionReview"
  | "sha256"
  | "skippedCount"
  | "verificationScope"
  | "warnings"
> &
  DesensitizationAdjustments & { readonly fileName: string };

/**
 * Returning `never` lets this stand as a branch of a conditional expression without widening its
 * type.
 */
function refuse(): never {
  throw new Error("DESENSITIZATION_OUTPUT_INVALID");
}

function ensure(holds: boolean): asserts holds {
  if (!holds) refuse();
}

/**
 * A missing counter stays `undefined` and isn't turned into 0, since later checks tell the two
 * apart. The limit is inclusive: 10,000,000 passes, 10,000,001 is refused.
 */
const readCounter = (value: unknown): number | undefined =>
  value === undefined || (isCount(value) && value <= MAX_COUNT) ? value : refuse();

function readWarnings(value: unknown): string[] {
  const isKnown = (word: unknown) => isOneOf(word, desensitizationArtifactWarnings);
  return Array.isArray(value) && value.every(isKnown) ? (value as string[]) : refuse();
}

function readName(value: unknown, suffix: string): string {
  const isSafe =
    isString(value) &&
    value.length <= MAX_NAME_LENGTH &&
    !UNSAFE_NAME.test(value) &&
    fileSuffix(value) === suffix;
  return isSafe ? value : refuse();
}

function readCoverage(
  receipt: Readonly<Record<string, unknown>>,
  warnings: readonly string[],
  skippedCount: number,
) {
  const { verificationScope, recognitionCoverage } = receipt;
  // Both fields may be missing together; with only one of them, the checks below refuse.
  if (verificationScope === undefined && recognitionCoverage === undefined) return undefined;
  const needsReview = desensitizationReviewWarnings.some((warning) => warnings.includes(warning));
  // Review warnings outrank skipped items: with 2 skipped and no review warning the result is
  // "partial", with such a warning it is "needs-review" whatever the count.
  const expected = needsReview ? "needs-review" : skippedCount > 0 ? "partial" : "processed";
  ensure(verificationScope === "file-integrity");
  ensure(isOneOf(recognitionCoverage, recognitionCoverages) && recognitionCoverage === expected);
  return { verificationScope: "file-integrity", recognitionCoverage: expected } as const;
}

function hasValidContent(suffix: string, bytes: Uint8Array): boolean {
  // Shorter files are padded with zeros, so that reading four or more bytes from a tiny file fails
  // the comparison and doesn't throw.
  const start = Buffer.alloc(12);
  start.set(bytes.subarray(0, start.length));
  const signature = SIGNATURES.find(([suffixes]) => suffixes.split(" ").includes(suffix));
  if (signature) {
    // The office formats share one ZIP signature, so the signature alone can't tell `.docx` from
    // `.xlsx`; the package itself is examined as well.
    return (
      signature[1](start) &&
      (!desensitizationOfficeFormats.includes(suffix) || isOfficePackage(bytes, suffix))
    );
  }
  // `fatal` makes the decoder throw on malformed UTF-8, where it would otherwise insert
  // replacement characters and accept binary data.
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    if (suffix === ".json") JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

/** Throws "DESENSITIZATION_OUTPUT_INVALID" unless the receipt holds for exactly these bytes. */
export async function validateDesensitizationArtifact(
  receipt: unknown,
  outputSuffix: string,
  bytes: Uint8Array,
  sourceSuffix = outputSuffix,
  allowsPdfFallback = false,
): Promise<ValidatedArtifact> {
  ensure(isRecord(receipt));
  const warnings = readWarnings(receipt["warnings"]);
  const mediaType = desensitizationArtifactMediaTypes.get(outputSuffix);
  ensure(mediaType !== undefined);
  // An office source may end as a PDF only if the caller allows it and the receipt carries both
  // warnings. Otherwise the output must have the one format that belongs to the source.
  const isFallback =
    allowsPdfFallback &&
    outputSuffix === ".pdf" &&
    desensitizationOfficeFormats.includes(sourceSuffix) &&
    warnings.includes("office-reading-copy") &&
    warnings.includes("document-coverage-unverified");
  ensure(isFallback || outputSuffix === desensitizationOutputFormat(sourceSuffix));

  const matchedCount = readCounter(receipt["matchedCount"]);
  const skippedCount = readCounter(receipt["skippedCount"]);
  // An image counts as left alone only if all of these agree, for example 0 matches and 1 skipped
  // with OCR disabled. If one is missing, "pixel-redacted" is expected and the "preserved" receipt
  // fails.
  const isSkippedImage =
    receipt["mode"] === "preserved" &&
    warnings.includes("ocr-disabled") &&
    receipt["recognitionCoverage"] === "partial" &&
    matchedCount === 0 &&
    (skippedCount ?? 0) > 0;
  // The order matters: a fallback from `.docx` to `.pdf` has differing suffixes, yet must pass the
  // first test to reach the PDF modes. Only for PDF does the receipt choose, and then between two
  // modes.
  const mode = ((): DesensitizationArtifactMode => {
    if (outputSuffix !== sourceSuffix && !isFallback) return "office-editable-copy";
    if (outputSuffix === ".pdf") {
      return receipt["mode"] === "pdf-text-replaced" ? "pdf-text-replaced" : "pdf-reading-copy";
    }
    return mediaType.startsWith("image/") && !isSkippedImage ? "pixel-redacted" : "preserved";
  })();
  ensure(isOneOf(receipt["mode"], artifactModes) && receipt["mode"] === mode);
  ensure(mode !== "office-editable-copy" || warnings.includes("office-format-converted"));

  ensure(bytes.length >= 1 && bytes.length <= MAX_ARTIFACT_BYTES);
  const sha256 = await digestParts(bytes);
  const expected = {
    artifactProtocolVersion: 1,
    verified: true,
    sourceFormat: sourceSuffix,
    outputFormat: outputSuffix,
    mediaType,
    size: bytes.length,
    sha256,
  };
  // Strict equality also refuses a missing key or a size given as a string.
  ensure(Object.entries(expected).every(([key, value]) => receipt[key] === value));
  const fileName = readName(receipt["fileName"], outputSuffix);

  const recognitionReview = readDesensitizationRecognitionReview(receipt["recognitionReview"]);
  if (recognitionReview) {
    // Findings to be reviewed are part of the matches: a count of 3 with 2 matches is refused, and
    // so is a review without a match counter.
    ensure(matchedCount !== undefined && recognitionReview.count <= matchedCount);
    ensure(recognitionReview.count === 0 || warnings.includes("recognition-review-needed"));
  }
  const coverage = readCoverage(receipt, warnings, skippedCount ?? 0);
  ensure(hasValidContent(outputSuffix, bytes));
  const adjustments = desensitizationAdjustmentKeys.map((key) => [key, readCounter(receipt[key])] as const);
  return present({
    fileName,
    mediaType,
    mode,
    warnings,
    sha256,
    matchedCount,
    skippedCount,
    recognitionReview,
    ...coverage,
    ...(Object.fromEntries(adjustments) as DesensitizationAdjustments),
    issues: readDesensitizationIssues(receipt["issues"]),
  }) as ValidatedArtifact;
}
