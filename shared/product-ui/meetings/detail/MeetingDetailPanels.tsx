/*
 * Turns the one panel value held by the parent into an open panel and into the pressed state of
 * the header's buttons. Closing, toggling and choosing a note all go back through onPanel, so no
 * state is kept here. Both the live and the finished view use the panels, each with its own idea
 * of position and playing.
 */
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import Download from "lucide-react/icons/download";
import MessageCircleQuestionMark from "lucide-react/icons/message-circle-question-mark";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DownloadPanel } from "./DownloadPanel.tsx";
import { NotesPanel } from "./NotesPanel.tsx";
import { QuestionPanel } from "./QuestionPanel.tsx";

export type DetailPanel = "question" | "download" | "notes";

interface PanelsProps {
  readonly meeting: Meeting;
  readonly panel: DetailPanel | undefined;
  readonly onPanel: (panel: DetailPanel | undefined) => void;
  readonly onPlay: (atMs: number) => void;
  /** Where the recording is now. */
  readonly atMs: () => number;
}

/** At most one stands open over the minutes. */
export function MeetingDetailPanels({ meeting, panel, onPanel, onPlay, atMs }: PanelsProps) {
  const close = () => onPanel(undefined);
  // The question panel stays mounted and is told whether it is open, so closing it keeps its local
  // state; the key resets that for another meeting. The other two are mounted anew each time.
  return (
    <>
      <QuestionPanel
        key={meeting.id}
        meeting={meeting}
        open={panel === "question"}
        onPlay={onPlay}
        onClose={close}
      />
      {panel === "download" && <DownloadPanel meeting={meeting} onClose={close} />}
      {panel === "notes" && (
        <NotesPanel
          meeting={meeting}
          atMs={atMs}
          onClose={close}
          onChoose={(noteAtMs) => {
            // The panel makes room before playback jumps to the note.
            close();
            onPlay(noteAtMs);
          }}
        />
      )}
    </>
  );
}

export function MeetingDetailActions({ panel, onPanel }: Pick<PanelsProps, "panel" | "onPanel">) {
  const t = useTranslate();
  // Pressing the open panel's button closes it; pressing the other replaces it, since there is a
  // single value.
  const toggle = (next: DetailPanel) => onPanel(panel === next ? undefined : next);
  return (
    <>
      <IconButton
        icon={MessageCircleQuestionMark}
        label={t("meetingClient.mini.rPartnerTitle")}
        aria-pressed={panel === "question"}
        onClick={() => toggle("question")}
      />
      <IconButton
        icon={Download}
        label={t("meetingClient.download.title")}
        aria-pressed={panel === "download"}
        onClick={() => toggle("download")}
      />
    </>
  );
}
