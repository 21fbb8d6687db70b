/*
 * Turns the engine's receipts into outcomes that the host has checked for itself. The result as a
 * whole must first match the number of planned files; then each receipt becomes failed, clean or
 * redacted. A clean file is checked against digests of its bytes, a redacted one is read from the
 * folder and validated. A receipt that doesn't fit throws and so ends the call, while a reported
 * failure is returned as a value, so that the caller can gather all of them.
 */
import {
  desensitizationArtifactFileName,
  readDesensitizationIssues,
} from "@corvane/client-sdk/desensitization/artifacts.ts";
import { desensitizationEngineErrorCode } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import { fileSuffix } from "@corvane/client-sdk/desensitization/formats.ts";
import type { DesensitizationSummary } from "@corvane/client-sdk/desensitization/types.ts";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import { digestParts } from "@corvane/node/digest.ts";
import { MAX_ARTIFACT_BYTES, validateDesensitizationArtifact } from "../artifacts.ts";
import type { EngineResult } from "../engine.ts";
import type { WorkingFolder } from "../ports.ts";
import { readPrivateResultDetails, type PrivateResultDetails } from "../results/privateDetails.ts";
import type { RedactedFile } from "./jobProgress.ts";

const MAX_DETAILS_BYTES = 16 * 1024 * 1024;
/** What the engine may say of a file in which it found nothing. */
const HARMLESS_WARNINGS = new Set<unknown>([
  "office-metadata-preserved",
  "metadata-cleaned",
  "office-format-converted",
  "fields-flattened",
  "formula-cache-cleared",
]);

/**
 * These come from the host's own snapshot and installation, not from the receipt.
 */
type Versions = Pick<
  DesensitizationSummary,
  "engineVersion" | "personalVersion" | "platformVersion" | "policyVersion" | "tenantVersion"
>;

/** One file as the call has planned it. */
export interface PlannedFile {
  readonly source: DesensitizationFile;
  /** What the engine reads. */
  readonly given: Uint8Array;
  /** The name of the copy in the working folder. */
  readonly output: string;
}

export type FileOutcome =
  | {
      readonly kind: "failed";
      readonly code: string;
      readonly issues: ReturnType<typeof readDesensitizationIssues>;
    }
  /** Nothing was found: only the user can let the original go. */
  | { readonly kind: "clean"; readonly sha256: string; readonly fileName: string; readonly mediaType: string }
  | { readonly kind: "redacted"; readonly copy: RedactedFile; readonly details?: PrivateResultDetails };

function refuse(): never {
  throw new Error("DESENSITIZATION_OUTPUT_INVALID");
}

/** One receipt for each file, or nothing of the result counts. */
export function readReceipts(result: EngineResult, count: number): unknown[] {
  const { artifactProtocolVersion, files, failedCount } = result;
  if (artifactProtocolVersion !== 1 || !Array.isArray(files) || files.length !== count) return refuse();
  // With three receipts, one of them with ok set to false, failedCount must be 1. An entry that is
  // no record isn't counted here but is refused when it is read.
  const failed = files.filter((receipt: unknown) => isRecord(receipt) && receipt["ok"] === false);
  return failedCount === failed.length ? files : refuse();
}

async function readCleanFile({ source, given }: PlannedFile, receipt: Readonly<Record<string, unknown>>) {
  const { warnings } = receipt;
  // Digest of the source itself, which release compares again before an original goes. The engine
  // may have been given other bytes, so those are hashed separately unless both are the same
  // array.
  const sha256 = await digestParts(source.bytes);
  const expected = {
    protocolVersion: 2,
    artifactProtocolVersion: 1,
    matchedCount: 0,
    skippedCount: 0,
    sourceFormat: fileSuffix(source.fileName),
    sourceSha256: given === source.bytes ? sha256 : await digestParts(given),
  };
  // Strict comparison, so a missing field fails too. One warning outside the list is enough to
  // refuse, because this outcome can let an original leave.
  const isConsistent =
    Object.entries(expected).every(([key, value]) => receipt[key] === value) &&
    Array.isArray(warnings) &&
    warnings.every((warning) => HARMLESS_WARNINGS.has(warning));
  if (!isConsistent) refuse();
  return { kind: "clean", sha256, fileName: source.fileName, mediaType: source.mediaType } as const;
}

/**
 * Details are an extra: if they can't be read or parsed, the copy still counts and just has none.
 */
const readDetails = async (folder: WorkingFolder, output: string, sha256: string) => {
  try {
    const bytes = await folder.read(`${output}.details.json`, MAX_DETAILS_BYTES);
    return readPrivateResultDetails(parseJson(new TextDecoder().decode(bytes)), sha256);
  } catch {
    return undefined;
  }
};

export async function readOutcome(
  receipt: unknown,
  file: PlannedFile,
  folder: WorkingFolder,
  versions: Versions,
  t: Translate,
): Promise<FileOutcome> {
  if (!isRecord(receipt)) return refuse();
  // Comes before the version check, so a failed file keeps its error code whatever version the
  // receipt names.
  if (receipt["ok"] === false) {
    return {
      kind: "failed",
      code: desensitizationEngineErrorCode(receipt["code"]),
      issues: readDesensitizationIssues(receipt["issues"]),
    };
  }
  if (receipt["ok"] !== true || receipt["version"] !== versions.engineVersion) return refuse();
  if (receipt["outcome"] === "no-match") return readCleanFile(file, receipt);
  // An engine that can't tell a file without findings may have copied one unchanged.
  if (receipt["outcome"] === undefined && receipt["matchedCount"] === 0) {
    throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
  }

  const { outputFormat, sourceFormat } = receipt;
  // Only where the host told the engine to write, whatever it says.
  const planned = file.output;
  // A conversion to PDF changes only the suffix of the planned name: 1.docx becomes 1.pdf. For
  // other formats the name stays, and the next check refuses a receipt whose format doesn't match
  // it.
  const output =
    outputFormat === ".pdf" && sourceFormat !== ".pdf" ? planned.replace(/\.[^.]+$/, ".pdf") : planned;
  const outputSuffix = fileSuffix(output);
  if (outputFormat !== outputSuffix) return refuse();
  // Any failure to read the copy counts as invalid output.
  const bytes = await folder.read(output, MAX_ARTIFACT_BYTES).catch(refuse);
  const { fileName, ...artifact } = await validateDesensitizationArtifact(
    receipt,
    outputSuffix,
    bytes,
    fileSuffix(file.source.fileName),
    true,
  );
  // Later entries win, so the host's versions replace any that the validated artifact carries.
  const desensitization: DesensitizationSummary = {
    artifactProtocolVersion: 1,
    sourceFormat: fileSuffix(file.source.fileName),
    ...artifact,
    ...versions,
    completedAt: new Date().toISOString(),
  };
  // Looked up by the copy's digest, so details are read for exactly these bytes.
  const details = await readDetails(folder, output, artifact.sha256);
  return {
    kind: "redacted",
    copy: {
      fileName: desensitizationArtifactFileName(fileName, artifact.mode, t, artifact.skippedCount),
      mediaType: artifact.mediaType,
      bytes,
      desensitization,
    },
    ...(details && { details }),
  };
}
