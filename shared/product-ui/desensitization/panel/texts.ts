/*
 * Turns jobs, their files and places in a file into translated text. jobProgress reads the
 * counters of a job under way, while outcomeText reads the end state of one file and falls back on
 * its job. None of the functions keeps state.
 */
import { desensitizationErrorMessage } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import type { DesensitizationFileJob } from "@corvane/client-sdk/desensitization/jobs.ts";
import type { ResultFileSummary, ResultLocation } from "@corvane/client-sdk/desensitization/results.ts";
import type { Translate } from "@corvane/localization";
import { redactionText } from "../fileState.ts";

/** What a job is doing now, and how far it is if that is known. */
export function jobProgress(
  job: DesensitizationFileJob,
  t: Translate,
): { readonly text: string; readonly value?: number } {
  const { stage, totalFiles, completedFiles, originalConfirmation } = job;
  if (originalConfirmation) return { text: t("desensitization.file.stage.waiting") };
  // Pages win over images; a page total of 0 or none falls through to the images.
  const [done, total] = job.totalPages
    ? [job.completedPages, job.totalPages]
    : [job.completedImages, job.totalImages];
  const isCounted = total !== undefined && total > 1 && (stage === "extract" || stage === "recognize");
  const text = t(`desensitization.file.stage.${stage}`);
  const within = isCounted ? (done ?? 0) / total : 0;
  // With 1 of 3 files done and 5 of 10 pages of the next, the value is (1 + 0.5) / 3 = 0.5. A lone
  // file without counted parts gets no value.
  return {
    text: isCounted ? `${text} ${done ?? 0} / ${total}` : text,
    ...((isCounted || totalFiles > 1) && { value: (completedFiles + within) / totalFiles }),
  };
}

/** How one file left, or why it did not. */
export function outcomeText(file: ResultFileSummary, job: DesensitizationFileJob, t: Translate): string {
  // What else to check is listed below.
  const redacted = redactionText({ ...file, checkCount: 0 }, t);
  if (redacted) return redacted;
  if (job.stage === "cancelled") return t("desensitization.file.stage.cancelled");
  // The file's own reason goes before that of its job.
  const reason = file.errorCode ?? job.errorCode;
  return (reason && desensitizationErrorMessage(reason, t)) || t("desensitization.file.stage.failed");
}

export const locationText = ({ part, index, cell }: ResultLocation, t: Translate): string =>
  [t(`desensitization.file.place.${part}`, { index }), cell].filter(Boolean).join(" · ");
