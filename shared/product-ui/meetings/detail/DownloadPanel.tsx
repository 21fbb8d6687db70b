/*
 * Lists what can be downloaded from a meeting and starts the chosen download. The meeting's counts
 * decide which entries of the fixed table become rows, so nothing is offered that the meeting
 * can't supply yet. Choosing a row runs one shared mutation, whose pending inputs put a spinner on
 * the rows still at work. Below the rows come previews of the summary images, queried once there
 * are minutes.
 */
import type { Meeting, MeetingExportKind } from "@corvane/client-sdk/meetings/records.ts";
import Download from "lucide-react/icons/download";
import FileText from "lucide-react/icons/file-text";
import FileType from "lucide-react/icons/file-type";
import Image from "lucide-react/icons/image";
import MessagesSquare from "lucide-react/icons/messages-square";
import NotebookText from "lucide-react/icons/notebook-text";
import Volume2 from "lucide-react/icons/volume-2";
import { useQuery } from "../../data/useQuery.ts";
import { useMutation } from "../../data/useMutation.ts";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { decorativeIcon, type Icon } from "../../components/icon.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useMeetings } from "../context.ts";
import { MEETINGS, meetingErrorText } from "../queries.ts";
import { loadSummaryImagePreviews } from "../rules/summaryImages.ts";
import { Panel } from "./Panel.tsx";

/**
 * Sound stands apart from the export kinds because the client fetches it by another method.
 */
type Choice = "sound" | MeetingExportKind;

/**
 * Rows appear in this order. Each "needs" must be a key of "available" in the panel, and each kind
 * also forms the translation keys for its title and hint.
 */
const CHOICES: readonly {
  readonly kind: Choice;
  readonly icon: Icon;
  readonly needs: "sound" | "text" | "minutes";
}[] = [
  { kind: "sound", icon: Volume2, needs: "sound" },
  { kind: "pdf", icon: FileType, needs: "minutes" },
  { kind: "word", icon: FileText, needs: "minutes" },
  { kind: "text", icon: NotebookText, needs: "minutes" },
  { kind: "image", icon: Image, needs: "minutes" },
  { kind: "transcript", icon: MessagesSquare, needs: "text" },
];

interface DownloadPanelProps {
  readonly meeting: Meeting;
  readonly onClose: () => void;
}

export function DownloadPanel({ meeting, onClose }: DownloadPanelProps) {
  const t = useTranslate();
  const { client } = useMeetings();
  const { id, title, resultVersion, utteranceCount, samples } = meeting;
  // With 0 samples, 12 utterances and result version 0, just the transcript row remains, and the
  // hint for later downloads shows because there are no minutes.
  const available = { sound: samples > 0, text: utteranceCount > 0, minutes: resultVersion > 0 };
  // Sound belongs to the meeting and takes its title, while an export is tied to the result
  // version on screen. Ruling out "sound" first also narrows the kind to what downloadExport
  // accepts.
  const download = useMutation(
    (kind: Choice) =>
      kind === "sound" ? client.downloadAudio(id, title) : client.downloadExport(id, resultVersion, kind),
    { errors: (error, translate) => meetingErrorText(error, translate) },
  );
  // The version is part of the key, so new minutes get their own previews instead of those cached
  // for the old ones. Without minutes the query stays off.
  const previews = useQuery({
    key: [MEETINGS, "images", id, resultVersion],
    enabled: available.minutes,
    load: () => loadSummaryImagePreviews(client, id, resultVersion, `${id}:${resultVersion}`),
  });
  return (
    <Panel title={t("meetingClient.download.title")} onClose={onClose}>
      <div className="min-h-0 grow overflow-y-auto px-3 pb-4">
        {CHOICES.filter(({ needs }) => available[needs]).map(({ kind, icon }) => (
          <ListRow
            key={kind}
            leading={decorativeIcon(icon, "text-muted")}
            title={t(`meetingClient.download.${kind}`)}
            description={t(`meetingClient.download.${kind}Hint`)}
            meta={download.pendingInputs.includes(kind) ? <Spinner /> : decorativeIcon(Download, "size-4")}
            onOpen={() => download.mutate(kind)}
          />
        ))}
        {!available.minutes && (
          <p className="px-2.5 py-2 text-sm text-muted">{t("meetingClient.download.later")}</p>
        )}
        {previews.data?.map((source) => (
          <img
            key={source}
            src={source}
            alt=""
            className="mx-2.5 mt-3 w-[calc(100%-1.25rem)] rounded-md border border-line"
          />
        ))}
      </div>
    </Panel>
  );
}
