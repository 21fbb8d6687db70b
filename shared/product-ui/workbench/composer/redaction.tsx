/*
 * Shows the composer's redaction switch and the files that are still being redacted or were
 * refused. `PendingFiles` treats the first file without an error as the one in progress. The chip
 * of that file looks up its job among those from `useFileJobs` to show progress and to decide
 * whether it can be cancelled. The list itself is read from the draft, so chips come and go with
 * the draft and not through state kept here.
 */
import { hasEnded } from "@corvane/client-sdk/desensitization/jobs.ts";
import X from "lucide-react/icons/x";
import { use } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { DesensitizationToggle } from "../../desensitization/DesensitizationToggle.tsx";
import { jobProgress } from "../../desensitization/panel/texts.ts";
import { DesensitizationPortContext, useFileJobs } from "../../desensitization/port.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { NEW_TASK_DRAFT, type PendingFile } from "../state/drafts.ts";
import { changePendingFiles } from "../state/redaction.ts";
import { selectedSession, useDraft, useScreen, useScreenState } from "../state/screen.ts";
import { switchRedaction } from "../state/workingDirectory.ts";

export function RedactionToggle({ disabled }: { readonly disabled: boolean }) {
  const { screen, props } = useScreen();
  const session = useScreenState(selectedSession);
  // A run is on its way but has no session yet. The switch would still act on the new task's
  // draft, so it is locked until the session is there.
  const isStarting = useScreenState(({ pendingRun }) => pendingRun !== undefined) && !session;
  // Read from the new task's draft even when a session is selected, but used only without one. A
  // defined id means that redaction is on.
  const redactionId = useDraft(NEW_TASK_DRAFT, (draft) => draft.redactionId);
  // Stands after the hooks, because React needs the same hooks to run on every render.
  if (!props.actions.saveRedaction) return undefined;
  return (
    <DesensitizationToggle
      key={session?.id}
      collapsible
      enabled={session ? session.desensitizationEnabled === true : redactionId !== undefined}
      disabled={disabled || isStarting}
      onChange={(enabled) => switchRedaction(screen, enabled)}
    />
  );
}

interface PendingChipProps {
  readonly draftKey: string;
  readonly file: PendingFile;
  /**
   * True for at most one chip of the list.
   */
  readonly isNext: boolean;
}

function PendingChip({ draftKey, file, isNext }: PendingChipProps) {
  const t = useTranslate();
  const { screen } = useScreen();
  const port = use(DesensitizationPortContext);
  const { name, jobId, errorText } = file;
  const ownJob = useFileJobs().find(({ id }) => id === jobId);
  // The job in which the file before this one has failed says nothing about it.
  const job = isNext && ownJob && !hasEnded(ownJob) ? ownJob : undefined;
  // Stands in while there is no job whose progress could be shown.
  const waiting = t(`desensitization.file.stage.${isNext ? "checking" : "queued"}`);
  const detail = errorText ?? (job ? jobProgress(job, t).text : waiting);
  // A refused file can be removed at any time. One without an error needs a job that is
  // cancellable, so files further back in the queue have a disabled button.
  const canCancel = errorText !== undefined || job?.cancellable === true;
  return (
    <li
      aria-busy={errorText === undefined}
      className={cn(
        "flex min-h-11 min-w-0 items-center gap-2 rounded-lg border border-line bg-surface pr-1 pl-1.5",
        // The reason ends with what can be done about it.
        errorText ? "max-w-100 py-1" : "max-w-72",
      )}
    >
      <span className="grid size-8 shrink-0 place-items-center rounded-md bg-canvas">
        <ProductFileTypeIcon filename={name} />
      </span>
      <span className="grid min-w-0 grow">
        <span title={name} className="truncate text-sm/4.5">
          {name}
        </span>
        <span
          className={cn(
            "text-xs/4",
            errorText
              ? "text-danger-ink"
              : ["truncate", job?.originalConfirmation ? "text-warning-ink" : "text-muted"],
          )}
        >
          {detail}
        </span>
      </span>
      <IconButton
        size="compact"
        icon={X}
        label={t(errorText ? "desktop.workbench.attachments.remove" : "desensitization.file.cancel", {
          name,
        })}
        disabled={!canCancel}
        onClick={() => {
          // A refused file is dealt with in the draft. A running one is only asked to stop through
          // the port, and a rejection goes to `screen.report`.
          if (errorText) changePendingFiles(screen, draftKey, [file]);
          else if (job) port?.api.cancelFileJob(job.id).catch(screen.report);
        }}
      />
    </li>
  );
}

/** Files on their way into the message: being redacted, or refused. */
export function PendingFiles({ draftKey }: { readonly draftKey: string }) {
  const pending = useDraft(draftKey, (draft) => draft.pendingFiles);
  if (pending.length === 0) return undefined;
  // If the first of three files is refused and the others have no error, the second is next: the
  // chips show the reason, the progress and the queued text in turn. If all are refused, `next` is
  // undefined and no chip matches it.
  const next = pending.find(({ errorText }) => errorText === undefined);
  return (
    <ul className="flex flex-wrap gap-2">
      {pending.map((file) => (
        <PendingChip key={file.id} draftKey={draftKey} file={file} isNext={file === next} />
      ))}
    </ul>
  );
}
