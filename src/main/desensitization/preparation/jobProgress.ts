/*
 * Writes what happened to the files of one call into their job. A job can span several calls, so
 * totals and lists are added to what its snapshot already holds, and a position in the call
 * becomes a file number by adding the call's offset and 1. Lists of issues, failures and samples
 * are cut at a fixed length, while the counts beside them go on in full. During the run a reporter
 * turns engine messages into a file count; the other functions are used once outcomes are known.
 */
import { desensitizationAdjustmentKeys } from "@corvane/client-sdk/desensitization/artifacts.ts";
import type {
  DesensitizationFileJob,
  FileJobFailure,
  FileJobResult,
} from "@corvane/client-sdk/desensitization/jobs.ts";
import type {
  DesensitizationFile,
  DesensitizationSummary,
} from "@corvane/client-sdk/desensitization/types.ts";
import { artifactBatchKey } from "../artifactCache.ts";
import type { EngineProgress } from "../engine.ts";
import { MAX_JOB_DETAILS, type DesensitizationFileJobs, type FileJob } from "../jobs/fileJobs.ts";

export type RedactedFile = DesensitizationFile & { readonly desensitization: DesensitizationSummary };

/** A copy with the position of its source in the call. */
export interface PlacedCopy {
  readonly position: number;
  readonly copy: RedactedFile;
}

/**
 * The summary is the mark of a redacted copy. Originals let go by the user carry none.
 */
export const isRedacted = (file: DesensitizationFile): file is RedactedFile =>
  file.desensitization !== undefined;

type Issue = NonNullable<DesensitizationFileJob["issues"]>[number];

/** Adds what copies report about themselves to their job. */
export function addToJob(
  jobs: DesensitizationFileJobs,
  job: FileJob,
  copies: readonly PlacedCopy[],
  offset: number,
  failed: { readonly issues: readonly Issue[]; readonly failures: readonly FileJobFailure[] } = {
    issues: [],
    failures: [],
  },
): void {
  const { snapshot } = job;
  const summaries = copies.map(({ copy }) => copy.desensitization);
  // Starts from the job's own total and takes a missing count as 0: 5 in the job plus copies with
  // 2 and none gives 7.
  const sum = (key: "matchedCount" | "skippedCount" | (typeof desensitizationAdjustmentKeys)[number]) =>
    summaries.reduce((total, summary) => total + (summary[key] ?? 0), snapshot[key] ?? 0);
  // With an offset of 4, an issue of the copy at position 0 is shown for file 5.
  const issues = copies.flatMap(({ position, copy }) =>
    copy.desensitization.issues.map((issue) => ({ ...issue, fileIndex: offset + position + 1 })),
  );
  const warnings = summaries.flatMap((summary) => summary.warnings);
  // Adds on each call, so it must run once for the same copies. At the limit the newest issues are
  // lost first, and those of failed files come before those of copies. failedFiles counts on past
  // the limit.
  jobs.update(job, {
    artifactWarnings: [...new Set([...(snapshot.artifactWarnings ?? []), ...warnings])],
    matchedCount: sum("matchedCount"),
    skippedCount: sum("skippedCount"),
    ...Object.fromEntries(desensitizationAdjustmentKeys.map((key) => [key, sum(key)])),
    issues: [...(snapshot.issues ?? []), ...failed.issues, ...issues].slice(0, MAX_JOB_DETAILS),
    ...(failed.failures.length > 0 && {
      failures: [...(snapshot.failures ?? []), ...failed.failures].slice(0, MAX_JOB_DETAILS),
      failedFiles: (snapshot.failedFiles ?? 0) + failed.failures.length,
    }),
  });
}

export function countOriginals(jobs: DesensitizationFileJobs, job: FileJob, count: number): void {
  if (count > 0) jobs.update(job, { originalFiles: (job.snapshot.originalFiles ?? 0) + count });
}

/** Lists copies as the job's results. The same chosen file with the same outcome gets the same id again. */
export async function recordResults(
  jobs: DesensitizationFileJobs,
  job: FileJob,
  copies: readonly PlacedCopy[],
  sources: readonly DesensitizationFile[],
  policyKey: string,
  disposition: FileJobResult["disposition"],
  offset: number,
): Promise<void> {
  const results: FileJobResult[] = [];
  for (const { position, copy } of copies) {
    const source = sources[position] ?? copy;
    const { sha256, matchedCount } = copy.desensitization;
    // The id repeats only for a source with a lineageId; otherwise the random value makes it new
    // each time.
    const lineage = source.lineageId ?? crypto.randomUUID();
    const id = await artifactBatchKey([policyKey, lineage, sha256], [source]);
    results.push({ id, disposition, ...(matchedCount !== undefined && { matchedCount }) });
  }
  // Read after the awaits above. An earlier snapshot could write back lists that lack what was
  // added in the meantime.
  const { snapshot } = job;
  const reviews = copies.map(({ position, copy }) => ({
    fileIndex: offset + position + 1,
    review: copy.desensitization.recognitionReview,
  }));
  const previous = snapshot.recognitionReview;
  const samples = reviews.flatMap(({ fileIndex, review }) =>
    (review?.samples ?? []).map((sample) => ({ ...sample, fileIndex })),
  );
  // The review appears once this call or an earlier one has any. A single copy without one marks
  // it incomplete, and nothing here takes that mark back.
  jobs.update(job, {
    results: [...(snapshot.results ?? []), ...results],
    ...((previous ?? reviews.some(({ review }) => review)) && {
      recognitionReview: {
        version: 1,
        count: reviews.reduce((sum, { review }) => sum + (review?.count ?? 0), previous?.count ?? 0),
        samples: [...(previous?.samples ?? []), ...samples].slice(0, MAX_JOB_DETAILS),
      },
    }),
    ...(reviews.some(({ review }) => !review) && { recognitionReviewIncomplete: true }),
  });
}

/** Shows the engine's progress. An older engine names no files, but extracts them one after the other. */
export function progressReporter(
  jobs: DesensitizationFileJobs,
  job: FileJob,
  total: number,
  completedBefore: number,
) {
  let extracted = 0;
  return ({ stage, completedFiles, totalFiles, ...counters }: EngineProgress): void => {
    if (stage === "extract") extracted += 1;
    // The engine's own count is used only if its total matches the call's. Otherwise each extract
    // message means that the file before it is done: after the third, two are counted.
    const counted = totalFiles === total ? completedFiles : undefined;
    const completed = Math.min(total, counted ?? Math.max(0, extracted - 1));
    const { completedImages = 0, totalImages = 0, completedPages = 0, totalPages = 0 } = counters;
    // The count can't go back, even if a message reports less. With 4 files done before and 1 in
    // this call, it shows 5.
    jobs.update(job, {
      stage,
      completedImages,
      totalImages,
      completedPages,
      totalPages,
      completedFiles: Math.max(job.snapshot.completedFiles, completedBefore + completed),
    });
  };
}
