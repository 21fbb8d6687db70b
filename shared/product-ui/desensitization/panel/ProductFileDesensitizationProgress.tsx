/*
 * Shows desensitization jobs in a popover on a rail button: those that wait for an answer, those
 * that still run, and the files of those that have ended. useFileJobs supplies the jobs,
 * isRedacting drops the ones with nothing to show, and the rest is split into the three groups.
 * Ended jobs go on to useFinishedFiles, which loads their files and keeps one row per outcome.
 * Whether the panel is open is derived from the page it was opened in and from waiting questions.
 * A chosen row opens CopyPreview beside the popover, not inside it.
 */
import { hasEnded, type DesensitizationFileJob } from "@corvane/client-sdk/desensitization/jobs.ts";
import type { ResultFileSummary } from "@corvane/client-sdk/desensitization/results.ts";
import FileLock from "lucide-react/icons/file-lock";
import Settings from "lucide-react/icons/settings";
import X from "lucide-react/icons/x";
import { useId, useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { RailButton } from "../../shell/RailButton.tsx";
import { lazyScreen } from "../../start/lazyScreen.tsx";
import { useFileJobs, type DesensitizationPort } from "../port.ts";
import { OriginalQuestion, RunningJob } from "./ActiveJob.tsx";
import { FileResult, type FinishedFile } from "./FileResult.tsx";

/** With the viewers of all formats, which no window needs before it shows its workspace. */
const CopyPreview = lazyScreen(async () => (await import("./CopyPreview.tsx")).CopyPreview, null);

/** Every request that carries files is a job, also where nothing is redacted. */
const isRedacting = ({ stage, completedFiles, resultsAvailable, acknowledged }: DesensitizationFileJob) =>
  !acknowledged && stage !== "skipped" && (stage !== "checking" || completedFiles > 0 || resultsAvailable);

/** What one row stands for. It stays the same row when the file's next job takes the place of its last one. */
const outcomeKey = ({ file }: FinishedFile) =>
  JSON.stringify([file.fileName, file.outputName, file.state, file.matchedCount, file.errorCode]);

/**
 * Sent with each request and also used to work out the last page, so both must stay one value. If
 * the service gave fewer files per page than asked for, loadFiles would stop too early.
 */
const PAGE_SIZE = 100;

async function loadFiles(api: DesensitizationPort["api"], jobId: string) {
  const files: ResultFileSummary[] = [];
  for (let page = 1; ; page += 1) {
    const loaded = await api.fileResults(jobId, { section: "files", page, pageSize: PAGE_SIZE });
    files.push(...loaded.files);
    // With a total of 250, pages 1 and 2 go on (250 > 100, 250 > 200) and page 3 ends the loop. A
    // total of 100 or 0 ends it after page 1.
    if (!(loaded.total > page * PAGE_SIZE)) return files;
  }
}

/** Newest first. A file is prepared when it is added and again when it is sent, but listed once. */
function useFinishedFiles(api: DesensitizationPort["api"], jobs: readonly DesensitizationFileJob[]) {
  // The key holds the id and time of each ended job, so it changes when another job ends or one of
  // them is updated.
  const { data } = useQuery({
    key: ["desensitization", "finished", jobs.map(({ id, updatedAt }) => [id, updatedAt])],
    async load() {
      // Promise.all keeps the order of jobs, whichever answers first. The order of the rows and
      // the choice among duplicates rest on it.
      const loaded = await Promise.all(
        jobs.map(async (job): Promise<FinishedFile[]> => {
          if (!job.resultsAvailable) return [];
          return (await loadFiles(api, job.id)).map((file) => ({ job, file }));
        }),
      );
      // The first entry of a key wins, and the newest job comes first. If jobs updated at 200 and
      // at 100 give the same outcome for a file, the row keeps the job from 200, which the preview
      // then gets too. A different state or match count makes a second row.
      const files = new Map<string, FinishedFile>();
      for (const each of loaded.flat()) if (!files.has(outcomeKey(each))) files.set(outcomeKey(each), each);
      return [...files.values()];
    },
    keepPrevious: true,
  });
  return data ?? [];
}

interface ProgressProps {
  readonly port: DesensitizationPort;
  /** The page in front; another one closes the panel, unless it asks something. */
  readonly resultScope: string;
}

/** The files that leave this computer, from any page: questions, progress, and what was replaced. */
export function ProductFileDesensitizationProgress({ port, resultScope }: ProgressProps) {
  const t = useTranslate();
  const titleId = useId();
  const { api, openSettings } = port;
  const jobs = useFileJobs().filter(isRedacting);
  const questions = jobs.filter(({ originalConfirmation }) => originalConfirmation);
  // A job that asks something is left out, so it is not listed as a question and as running at
  // once.
  const running = jobs.filter((job) => !hasEnded(job) && !job.originalConfirmation);
  const ended = jobs.filter(hasEnded).toSorted((one, other) => other.updatedAt - one.updatedAt);
  const finished = useFinishedFiles(api, ended);
  // Holds the row itself and not its key, so the preview can stay open after the row has left the
  // list.
  const [preview, setPreview] = useState<FinishedFile>();
  const [openIn, setOpenIn] = useState<string>();
  const asked = questions.map(({ originalConfirmation }) => originalConfirmation?.token).join();
  const [seen, setSeen] = useState("");
  // Setting state while rendering makes React render again at once; the comparison ends that,
  // since seen then equals asked. Going from a to a,b opens the panel for b, going from a,b to b
  // does not. As seen starts empty, a question that already waits at the first render opens it
  // too.
  if (asked !== seen) {
    setSeen(asked);
    // A new question opens the panel; an answered one leaves it as it is.
    if (asked.split(",").some((token) => token !== "" && !seen.includes(token))) setOpenIn(resultScope);
  }
  // openIn names the scope in which the panel was opened. Opened in A and moved to B, it closes
  // without questions and stays open with one. The move does not reset openIn, so back in A the
  // panel shows again.
  const isOpen = openIn !== undefined && (openIn === resultScope || questions.length > 0);
  // Acknowledges each ended job, also one without listed files. isRedacting drops acknowledged
  // jobs, so the rows go once the job list has been loaded again.
  const clear = useMutation(() => Promise.all(ended.map(({ id }) => api.acknowledgeFileJob(id))), {
    invalidates: [["desensitization", "jobs"]],
  });

  const isEmpty = questions.length + running.length + finished.length === 0;
  const title = t("desensitization.file.title");
  return (
    <>
      {!isEmpty && (
        <Popover open={isOpen} onOpenChange={(open) => setOpenIn(open ? resultScope : undefined)}>
          <PopoverTrigger>
            <RailButton icon={FileLock} label={title} count={questions.length} />
          </PopoverTrigger>
          <PopoverContent
            aria-labelledby={titleId}
            side="right"
            align="end"
            sideOffset={12}
            className="flex max-h-[min(36rem,var(--radix-popover-content-available-height))] w-84 flex-col gap-2 p-3"
            // The user may be typing: a question must not take the focus, nor vanish when that moves.
            onOpenAutoFocus={(event) => questions.length > 0 && event.preventDefault()}
            onFocusOutside={(event) => event.preventDefault()}
          >
            <header className="flex items-center pl-1">
              <h2 id={titleId} className="grow font-medium">
                {title}
              </h2>
              <IconButton
                size="compact"
                icon={Settings}
                label={t("desensitization.file.settings")}
                onClick={() => {
                  // Closed by hand first: while a question waits, a change of scope would not
                  // close the panel.
                  setOpenIn(undefined);
                  openSettings();
                }}
              />
              <IconButton
                size="compact"
                icon={X}
                label={t("common.close")}
                onClick={() => setOpenIn(undefined)}
              />
            </header>
            <div role="status" className="grid shrink-0 gap-2 empty:hidden">
              {questions.map((job) => (
                <OriginalQuestion key={job.originalConfirmation?.token} api={api} job={job} />
              ))}
            </div>
            <div className="min-h-0 overflow-y-auto empty:hidden">
              {running.length > 0 && (
                <section>
                  <h3 className="px-1 py-1 text-xs text-muted">{t("desensitization.file.running")}</h3>
                  <ul>
                    {running.map((job) => (
                      <RunningJob key={job.id} api={api} job={job} />
                    ))}
                  </ul>
                </section>
              )}
              {finished.length > 0 && (
                <section>
                  <h3 className="flex gap-2 px-1 py-1 text-xs text-muted">
                    <span className="grow" title={t("desensitization.file.keptHint")}>
                      {t("desensitization.file.recent")}
                    </span>
                    <TextButton disabled={clear.isPending} onClick={() => clear.mutate()}>
                      {t("desensitization.file.clear")}
                    </TextButton>
                  </h3>
                  <ul>
                    {finished.map((result) => (
                      <FileResult
                        key={outcomeKey(result)}
                        {...result}
                        api={api}
                        onPreview={() => setPreview(result)}
                      />
                    ))}
                  </ul>
                </section>
              )}
            </div>
          </PopoverContent>
        </Popover>
      )}
      {preview && <CopyPreview {...preview} api={api} onClose={() => setPreview(undefined)} />}
    </>
  );
}
