/*
 * Offers the text of a staged audio attachment before the message is sent. A click starts a speech
 * job and writes its id onto the attachment in the draft, which enables the query that reads the
 * job and polls it while it is queued or running. Success turns the button into a popover with the
 * text, and failure makes the next click a retry. Nothing is rendered for other attachments or for
 * a host without `speechFiles`.
 */
import { isWorkbenchAudioAttachment, type SpeechFileJob } from "@corvane/client-sdk/workbench/mediaTools.ts";
import Captions from "lucide-react/icons/captions";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { errorMessage, type ErrorTable } from "../../data/errorMessage.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { redactionOf } from "../state/redaction.ts";
import { useScreen } from "../state/screen.ts";
import { draftDirectory } from "../state/workingDirectory.ts";
import type { StagedAttachment, WorkbenchActions } from "../types.ts";

const POLL_MS = 1500;

const ERRORS: ErrorTable = {
  MODEL_PROVIDER_NOT_CONFIGURED: "desktop.workbench.speech.unavailable",
  SPEECH_FILE_PROVIDER_UNSUPPORTED: "desktop.workbench.speech.unavailable",
  MODEL_USAGE_DENIED: "desktop.workbench.dictation.refused",
  SPEECH_FILE_TOO_LARGE: "desktop.workbench.speech.tooLong",
  SPEECH_AUDIO_TOO_LONG: "desktop.workbench.speech.tooLong",
  fallback: "desktop.workbench.speech.failed",
};

const hasFailed = ({ status }: SpeechFileJob) => status === "FAILED" || status === "CANCELLED";

interface SpeechControlProps {
  readonly attachment: StagedAttachment;
  readonly draftKey: string;
  readonly speechFiles: NonNullable<WorkbenchActions["speechFiles"]>;
}

/** What is said in a recording, before it is sent. The agent reads the same text then. */
function SpeechButton({ attachment, draftKey, speechFiles }: SpeechControlProps) {
  const t = useTranslate();
  const { screen } = useScreen();
  const { id, name, speechJobId } = attachment;
  // Begins as true so that polling is on from the first read. It ends with the first read whose
  // status is neither QUEUED nor RUNNING.
  const [isRunning, setRunning] = useState(true);
  const job = useQuery({
    key: ["workbench", "speech", speechJobId],
    enabled: speechJobId !== undefined,
    async load() {
      const read = await speechFiles.read(speechJobId ?? "");
      setRunning(read.status === "QUEUED" || read.status === "RUNNING");
      return read;
    },
    pollMs: isRunning && POLL_MS,
  });
  const known = job.data;
  // Undefined means "not failed" below, so a failed or cancelled job without a code needs a
  // substitute.
  const failure = known && hasFailed(known) ? (known.errorCode ?? "SPEECH_FILE_FAILED") : undefined;
  const start = useMutation(
    async () => {
      // A failed job is retried by its own id, so the draft stays as it is. Polling stopped with
      // the failure and must be switched on again, or the new attempt would not be followed.
      if (known && hasFailed(known)) {
        job.setData(await speechFiles.retry(known.id));
        setRunning(true);
        return;
      }
      const { enabled } = redactionOf(screen, draftKey);
      const started = await speechFiles.start(await draftDirectory(screen, draftKey), id, enabled);
      // Read after the awaits, so that attachments added or removed while the job was starting are
      // kept. If this attachment has gone by then, the map matches nothing and the new id is not
      // stored.
      const { attachments } = screen.draft(draftKey);
      screen.changeDraft(draftKey, {
        attachments: attachments.map((each) =>
          each.id === id ? { ...each, speechJobId: started.id } : each,
        ),
      });
    },
    { errors: ERRORS },
  );

  if (known?.status === "SUCCEEDED") {
    const label = t("desktop.workbench.speech.show", { name });
    return (
      <Popover>
        <PopoverTrigger>
          <IconButton size="compact" icon={Captions} label={label} className="text-success-ink" />
        </PopoverTrigger>
        <PopoverContent aria-label={label} className="w-96 overflow-y-auto">
          <p className="whitespace-pre-wrap">{known.text?.trim() || t("knowledgeCenter.mediaNoSpeech")}</p>
        </PopoverContent>
      </Popover>
    );
  }
  // A job with an id is busy even before its first read returns. A read error frees the button,
  // and a click then starts a new job, unless the last known one had failed and is retried.
  const isBusy = start.isPending || (speechJobId !== undefined && failure === undefined && !job.error);
  return (
    <IconButton
      size="compact"
      icon={Captions}
      busy={isBusy}
      label={
        failure !== undefined && !isBusy
          ? errorMessage(new Error(failure), ERRORS, t)
          : t(`desktop.workbench.speech.${isBusy ? "running" : "start"}`, { name })
      }
      className={failure === undefined ? undefined : "text-danger-ink"}
      onClick={() => start.mutate()}
    />
  );
}

/**
 * Checks `speechFiles` out here, so that the hooks in `SpeechButton` can rely on it.
 */
export function SpeechControl(props: Omit<SpeechControlProps, "speechFiles">) {
  const { speechFiles } = useScreen().props.actions;
  return speechFiles && isWorkbenchAudioAttachment(props.attachment) ? (
    <SpeechButton {...props} speechFiles={speechFiles} />
  ) : undefined;
}
