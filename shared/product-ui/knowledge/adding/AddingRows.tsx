/*
 * Lists what is to be added to the knowledge centre, with a line for each row saying how far it is
 * or why it failed. The rows come from outside and are not changed here; removing, retrying and
 * opening are passed back to the owner. The state of a row decides both its text and its buttons.
 * For a running row the text comes from a matching file job if there is one, which jobOf also
 * finds for the dialog when a run is stopped.
 */
import { hasEnded } from "@corvane/client-sdk/desensitization/jobs.ts";
import { supportsDesensitizationFile } from "@corvane/client-sdk/desensitization/formats.ts";
import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import Globe from "lucide-react/icons/globe";
import X from "lucide-react/icons/x";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { jobProgress } from "../../desensitization/panel/texts.ts";
import { useFileJobs } from "../../desensitization/port.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { knowledgeErrors } from "../errors.ts";
import type { AddingRow } from "./uploads.ts";

interface AddingRowsProps {
  readonly rows: readonly AddingRow[];
  readonly isRedacted: boolean;
  /**
   * Speaks of the whole run, not of one row: a failed row can stand in the list while another is
   * still being worked on.
   */
  readonly isRunning: boolean;
  readonly onRemove: (row: AddingRow) => void;
  readonly onRetry: (row: AddingRow) => void;
  readonly onOpen: (row: AddingRow) => void;
}

/** The file jobs that began with this row: only one is under way at a time. */
export const jobOf = (jobs: ReturnType<typeof useFileJobs>, { startedAt = 0, state }: AddingRow) =>
  state === "running"
    ? jobs.find((job) => job.purpose === "upload" && job.startedAt >= startedAt && !hasEnded(job))
    : undefined;

/**
 * Goes through the states in turn, failed, running, then saved, so whatever is left at the end is
 * a row that still waits.
 */
function Detail({ row, isRedacted }: { readonly row: AddingRow; readonly isRedacted: boolean }) {
  const t = useTranslate();
  const format = useFormat();
  // A job belongs to the row if it is an unfinished upload begun no earlier than the row. For a
  // row started at 1000, a job from 1200 fits and one from 900 doesn't.
  const job = jobOf(useFileJobs(), row);
  const { source, state, stage, error, warnings = [], reviewerRequired } = row;
  if (state === "failed") return <span className="text-danger-ink">{knowledgeErrors(error, t)}</span>;
  if (state === "running") {
    // The job's own progress goes before the stage; with neither, the text is the general one for
    // uploading.
    if (job) return jobProgress(job, t).text;
    return t(stage ? `knowledgeCenter.captureStage.${stage}` : "knowledgeCenter.adding.uploading");
  }
  const notes = warnings.map((warning) => t(`knowledgeCenter.${warning}`));
  if (state === "saved") {
    // The note on the missing reviewer is put first. The array comes fresh from map, so the row's
    // own warnings stay unchanged.
    if (reviewerRequired) notes.unshift(t("knowledgeCenter.reviewerDraftSaved"));
    return notes.length > 0 ? (
      <span className="text-warning-ink">{notes.join(" ")}</span>
    ) : (
      t("knowledgeCenter.adding.saved")
    );
  }
  if ("url" in source) return t("knowledgeCenter.adding.pageWaiting");
  // Tested against undefined, so an empty file still shows its size of 0.
  const size = source.byteSize === undefined ? undefined : format.bytes(source.byteSize);
  // Says before the upload that this type of file can't be redacted, but only while redaction is
  // switched on.
  const unredacted =
    isRedacted && !supportsDesensitizationFile(source.name) && t("knowledgeCenter.adding.notRedacted");
  // Leaves out the parts that don't apply, so the dot appears just between two of them. A file
  // with a known size and redaction off shows the size alone.
  return [size, unredacted].filter(Boolean).join(" · ");
}

/** What is to be added, each with how far it is. A failed one keeps its reason until it is tried again. */
export function AddingRows({ rows, isRedacted, isRunning, onRemove, onRetry, onOpen }: AddingRowsProps) {
  const t = useTranslate();
  // A retry is offered once the run is over and never for a refused row, which can only be
  // removed. During a run a failed row shows a warning sign in place of the button. Rows that wait
  // or failed can be removed even then; running and saved ones can't. The reason for a failure
  // isn't cut short as other texts are.
  return (
    <ul
      aria-label={t("knowledgeCenter.adding.list")}
      className="divide-y divide-line rounded-lg border border-line"
    >
      {rows.map((row) => (
        <li key={row.id} data-state={row.state} className="flex min-h-12 items-center gap-3 py-1.5 pr-2 pl-3">
          {"url" in row.source ? (
            <Globe aria-hidden="true" className="size-4 shrink-0 text-muted" />
          ) : (
            <ProductFileTypeIcon filename={row.source.name} />
          )}
          <div className="min-w-0 grow">
            <p title={row.name} className="truncate">
              {row.name}
            </p>
            <p
              aria-live="polite"
              className={cn("text-sm text-muted", row.state !== "failed" && "line-clamp-2 truncate")}
            >
              <Detail row={row} isRedacted={isRedacted} />
            </p>
          </div>
          {row.state === "running" && <Spinner className="mr-2 text-muted" />}
          {row.state === "failed" && !row.isRefused && !isRunning && (
            <Button size="compact" onClick={() => onRetry(row)}>
              {t("common.retry")}
            </Button>
          )}
          {row.state === "saved" && (
            <>
              <Button size="compact" tone="ghost" onClick={() => onOpen(row)}>
                {t("common.open")}
              </Button>
              <CircleCheck aria-hidden="true" className="mr-1.5 size-4 shrink-0 text-success-ink" />
            </>
          )}
          {row.state === "failed" && isRunning && (
            <CircleAlert aria-hidden="true" className="size-4 shrink-0 text-danger-ink" />
          )}
          {(row.state === "waiting" || row.state === "failed") && (
            <IconButton
              size="compact"
              icon={X}
              label={t("knowledgeCenter.adding.remove", { name: row.name })}
              onClick={() => onRemove(row)}
            />
          )}
        </li>
      ))}
    </ul>
  );
}
