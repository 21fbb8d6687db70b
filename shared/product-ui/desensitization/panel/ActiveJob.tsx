/*
 * Shows a job that is still under way, either as a question about files without findings or as a
 * progress row that can be cancelled. Both read the job's files through one query that is loaded
 * again as the job moves on. Answering and cancelling invalidate the job list, and the new state
 * arrives from there as a changed `job` prop; neither component alters the job itself.
 */
import {
  ORIGINAL_CONFIRMATION_MS,
  type DesensitizationFileJob,
} from "@corvane/client-sdk/desensitization/jobs.ts";
import CircleQuestion from "lucide-react/icons/circle-question-mark";
import X from "lucide-react/icons/x";
import { useId, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { ProgressBar } from "../../components/feedback/ProgressBar.tsx";
import { ProgressLine } from "../../components/feedback/ProgressLine.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { useNow } from "../../components/text/useNow.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { DesensitizationPort } from "../port.ts";
import { jobProgress } from "./texts.ts";

/**
 * With more files than this, the question gives their number instead of their names.
 */
const MAX_NAMES = 3;

interface JobProps {
  readonly api: DesensitizationPort["api"];
  readonly job: DesensitizationFileJob;
}

/** The job's files so far. They join it while it runs. */
function useJobFiles({ api, job }: JobProps) {
  const { id, stage, completedFiles, originalConfirmation } = job;
  // Stage, completed count and token are part of the key, so each step of the job loads the list
  // anew. `keepPrevious` keeps the old names in place meanwhile, so the row doesn't flicker.
  const { data } = useQuery({
    key: ["desensitization", "files", id, stage, completedFiles, originalConfirmation?.token],
    // Only the first 100 files are read; a longer job shows names from those alone.
    load: () => api.fileResults(id, { section: "files", page: 1, pageSize: 100 }),
    keepPrevious: true,
  });
  return data?.files ?? [];
}

/** Asks whether files without findings may leave as they are. Closing the panel answers nothing. */
export function OriginalQuestion({ api, job }: JobProps) {
  const t = useTranslate();
  const format = useFormat();
  const titleId = useId();
  const { token = "", count = 0 } = job.originalConfirmation ?? {};
  const names = useJobFiles({ api, job })
    .filter(({ state }) => state === "pending")
    .map(({ fileName }) => t("desensitization.file.quoted", { name: fileName }));
  // The time runs from the job's last update, not from when the panel was opened, and stops at
  // zero.
  const left = Math.max(0, job.updatedAt + ORIGINAL_CONFIRMATION_MS - useNow(1000));
  // Rounded up, so 400 ms left still reads 0:01, and 0:00 appears only when no time remains.
  const seconds = Math.ceil(left / 1000);
  const [forAll, setForAll] = useState(false);
  // `forAll` goes along only with a yes. A refusal passes false even if the box is ticked, so it
  // covers just the files asked about.
  const answer = useMutation(
    (confirmed: boolean) => api.confirmOriginalFile(job.id, token, confirmed, confirmed && forAll),
    { invalidates: [["desensitization", "jobs"]] },
  );
  // True while some files are neither completed, failed nor part of this question. With 9 files, 1
  // completed, 2 failed and 1 asked about, 9 > 4, so another question may follow.
  const isAskedAgain = job.totalFiles > job.completedFiles + (job.failedFiles ?? 0) + count;
  // The names come from a separate query that can lag behind the job. They are used only when as
  // many pending files are loaded as the question counts.
  const isNamed = names.length === count && count <= MAX_NAMES;
  // 65 seconds give 1:05; without the padding it would read 1:5.
  const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
  return (
    <section
      aria-labelledby={titleId}
      className="grid gap-2 rounded-lg border border-warning-ink/40 p-3 text-sm"
    >
      <div className="flex gap-2">
        <CircleQuestion aria-hidden="true" className="mt-0.5 size-4 shrink-0 text-warning-ink" />
        <div className="min-w-0">
          <h3 id={titleId} className="font-medium">
            {t("desensitization.file.question")}
          </h3>
          <p className="wrap-anywhere text-muted">
            {isNamed
              ? t("desensitization.file.questionNamed", { names: format.list(names) })
              : t("desensitization.file.questionCounted", { count })}
          </p>
          {isAskedAgain && (
            <Checkbox className="mt-1" checked={forAll} onCheckedChange={setForAll}>
              {t("desensitization.file.originalsForAll")}
            </Checkbox>
          )}
        </div>
      </div>
      <div className="flex flex-wrap items-center gap-2">
        <span className="pl-6 text-xs text-muted tabular-nums">
          {t("desensitization.file.timeLeft", { time })}
        </span>
        <div className="ml-auto flex gap-2">
          <Button size="compact" disabled={answer.isPending} onClick={() => answer.mutate(false)}>
            {t("desensitization.file.keepOriginal")}
          </Button>
          <Button size="compact" disabled={answer.isPending} onClick={() => answer.mutate(true)}>
            {t("desensitization.file.sendOriginal")}
          </Button>
        </div>
      </div>
    </section>
  );
}

export function RunningJob({ api, job }: JobProps) {
  const t = useTranslate();
  // Takes the last file listed. `toReversed` copies, so the array held by the query stays in its
  // order.
  const [first] = useJobFiles({ api, job }).toReversed();
  const cancel = useMutation(() => api.cancelFileJob(job.id), { invalidates: [["desensitization", "jobs"]] });
  // Without a `value` the row shows a line with no measure, and none at all while the job is
  // queued.
  const { text, value } = jobProgress(job, t);
  // The row counts the file being worked on: 2 of 5 completed reads "3 / 5". The cap keeps a job
  // with all 5 completed from reading "6 / 5".
  const { totalFiles, completedFiles, cancellable } = job;
  // Until a file is listed, the number of files stands in for the name, also in the label of the
  // cancel button.
  const name = first?.fileName ?? t("desensitization.file.count", { count: totalFiles });
  return (
    <li className="flex min-h-9 items-center gap-2 px-1 text-sm">
      <ProductFileTypeIcon filename={first?.fileName ?? ""} />
      <div className="grid min-w-0 grow gap-1 py-1">
        <div className="flex items-baseline gap-2">
          <span title={name} className="min-w-0 grow truncate">
            {name}
          </span>
          <span className="shrink-0 text-xs text-muted tabular-nums">
            {totalFiles > 1 && `${Math.min(completedFiles + 1, totalFiles)} / ${totalFiles} · `}
            {text}
          </span>
        </div>
        {value === undefined ? (
          job.stage !== "queued" && <ProgressLine />
        ) : (
          <ProgressBar aria-label={name} value={value} className="h-1" />
        )}
      </div>
      <IconButton
        size="compact"
        icon={X}
        label={t("desensitization.file.cancel", { name })}
        busy={cancel.isPending}
        disabled={!cancellable}
        onClick={() => cancel.mutate()}
      />
    </li>
  );
}
