/*
 * Shows one meeting, from its recording to its finished minutes. MeetingDetail loads the record
 * and compares it with this computer's recording to tell when the meeting is over. LoadedMeeting
 * follows the transcript, groups it into blocks and hands the same props to either the live or the
 * finished view, depending on the capture state. It also owns the open panel and the speaker being
 * renamed, so both outlast the change from one view to the other. The finished view adds playback,
 * which drives the highlighted segment, the keyboard and the position of notes.
 */
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import StickyNote from "lucide-react/icons/sticky-note";
import { useCallback, useEffect, useEffectEvent, useMemo, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { usePlayback, type Playback } from "../../components/media/playback.ts";
import { Player } from "../../components/media/Player.tsx";
import { writeDraft } from "../../data/drafts.ts";
import { useStore } from "../../data/store.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useCapture, useMeetings } from "../context.ts";
import { meetingErrorText, useMeeting, useMeetingNotes } from "../queries.ts";
import { RecordingBar } from "../recording/RecordingBar.tsx";
import { meetingLivePreview } from "../rules/status.ts";
import { groupTranscriptBlocks, type TranscriptBlock } from "../rules/transcriptBlocks.ts";
import { countSpeakers, speakerSpans } from "../speakers.ts";
import { useTranscriptFeed, type TranscriptState } from "../transcript.ts";
import { Transcript, type TranscriptActions } from "../Transcript.tsx";
import { MeetingDetailActions, MeetingDetailPanels, type DetailPanel } from "./MeetingDetailPanels.tsx";
import { MeetingHeader, NameDialog } from "./MeetingHeader.tsx";
import { Minutes } from "./Minutes.tsx";
import { Missing } from "./Missing.tsx";
import { questionDraftKey } from "./QuestionPanel.tsx";

const MAX_SPEAKER_LENGTH = 80;
const SKIP_MS = 5000;
/**
 * Signed offsets in milliseconds, so ArrowLeft skips by -5000. The key handler also uses this
 * object to test whether a key is an arrow it handles.
 */
const SKIP_KEYS = { ArrowLeft: -SKIP_MS, ArrowRight: SKIP_MS } as const;

/**
 * Finds the last segment that has started by the given time, so a pause in speech keeps the
 * previous one. With blocks of segments starting at 0 and 4000, and at 9000, a time of 5000 picks
 * the first block and its segment at 4000. Blocks and segments must be in order of start time. A
 * time before the first segment gives undefined.
 */
function segmentAt(blocks: readonly TranscriptBlock[], timeMs: number): string | undefined {
  const block = blocks.findLast(({ segments }) => (segments[0]?.startMs ?? 0) <= timeMs);
  return block?.segments.findLast(({ startMs }) => startMs <= timeMs)?.id;
}

const isBrokenOff = ({ analysisState }: Meeting) => analysisState === "FAILED";

/** Why there is no text, or none yet, or no more. */
function EmptyTranscript({ meeting, error }: { readonly meeting: Meeting; readonly error: unknown }) {
  const t = useTranslate();
  // The order matters: a failed request is reported before anything the meeting says about itself,
  // and a missing speech service before the general state, which would not name the cause.
  if (error !== undefined) return <p role="alert">{meetingErrorText(error, t)}</p>;
  if (meeting.missing.includes("speech")) return <Missing requirement="speech" />;
  // "brokenOff" needs both a failed analysis and counted utterances. A failure with 0 utterances
  // falls through to the state from meetingLivePreview.
  const state =
    isBrokenOff(meeting) && meeting.utteranceCount > 0 ? "brokenOff" : meetingLivePreview(meeting).emptyState;
  return (
    <p className="text-muted">
      {t(`meetingClient.transcript.${state}`)} {refusalText(meeting.failureCode, t)}
    </p>
  );
}

/**
 * Both views take these props, which lets LoadedMeeting swap one for the other. onPlay is left out
 * because playback exists only in the finished view.
 */
interface ContentProps {
  readonly meeting: Meeting;
  readonly transcript: TranscriptState;
  readonly blocks: readonly TranscriptBlock[];
  readonly panel: DetailPanel | undefined;
  readonly onPanel: (panel: DetailPanel | undefined) => void;
  readonly actions: Omit<TranscriptActions, "onPlay">;
}

/** Text fills the page while people speak; panels cover it. */
function LiveMeeting({ meeting, transcript, blocks, panel, onPanel, actions }: ContentProps) {
  // The position for notes is read from the capture at the moment it is asked for, so this view
  // needs no subscription to a snapshot that changes with the sound level. Without a capture in
  // this window, the meeting's own duration stands in.
  const { client, capture } = useMeetings();
  const notes = useMeetingNotes(client, meeting.id);
  // There is nothing to play during a recording, so choosing a time merely closes the panel.
  const ignore = useCallback(() => onPanel(undefined), [onPanel]);
  return (
    <>
      <div className="relative flex min-h-0 grow flex-col">
        <Transcript
          isLive
          blocks={blocks}
          notes={notes.data ?? []}
          partial={transcript.partial}
          isBrokenOff={isBrokenOff(meeting)}
          empty={<EmptyTranscript meeting={meeting} error={transcript.error} />}
          onNameSpeaker={actions.onNameSpeaker}
        />
        <MeetingDetailPanels
          meeting={meeting}
          panel={panel}
          onPanel={onPanel}
          onPlay={ignore}
          atMs={() => capture?.get().recordedMs ?? meeting.durationMs}
        />
      </div>
      <RecordingBar meetingId={meeting.id} meeting={meeting} />
    </>
  );
}

/** Space plays, and the arrows jump, wherever nothing else wants these keys. */
function usePlayerKeys(playback: Playback): void {
  // An effect event sees the latest playback, while the window listener below is added once and
  // removed on unmount.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const target = event.target as HTMLElement;
    // A prevented event has been handled elsewhere already, and combinations with Ctrl, Meta or
    // Alt belong to the browser or the system.
    if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    // These elements use Space or the arrows themselves, for typing, choosing or moving the
    // cursor.
    if (
      target.closest("input, textarea, select, [contenteditable], [role=dialog], [role=menu], [role=radio]")
    )
      return;
    // Space on a focused button or link activates it, so playing as well would do two things at
    // once. The arrows mean nothing to a button and still skip there.
    if (event.key === " " && !target.closest("button, a")) playback.toggle();
    else if (event.key in SKIP_KEYS) playback.skip(SKIP_KEYS[event.key as keyof typeof SKIP_KEYS]);
    else return;
    // Reached only for a key that was used; otherwise Space would also scroll the page.
    event.preventDefault();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    addEventListener("keydown", listener);
    return () => removeEventListener("keydown", listener);
  }, []);
}

/**
 * Minutes and transcript stand side by side once the container is 900 pixels wide; below that, a
 * switch shows one of them. Both stay mounted and are hidden by classes alone, so changing sides
 * keeps their state. The player appears only when there are samples, and the transcript gets its
 * onPlay under the same condition.
 */
function FinishedMeeting({ meeting, transcript, blocks, panel, onPanel, actions }: ContentProps) {
  const t = useTranslate();
  const { client } = useMeetings();
  const { id, durationMs, samples, resultVersion, missing } = meeting;
  const notes = useMeetingNotes(client, id).data ?? [];
  const playback = usePlayback(client.audioUrl(id), durationMs);
  usePlayerKeys(playback);
  // Selects the segment's id rather than the time, as the id stays the same while the time runs
  // on. Nothing is marked before the first play, but a paused position after 0 keeps its mark.
  const activeId = useStore(playback.store, ({ timeMs, isPlaying }) =>
    isPlaying || timeMs > 0 ? segmentAt(blocks, timeMs) : undefined,
  );
  const spans = useMemo(() => speakerSpans(blocks, durationMs), [blocks, durationMs]);
  // A narrow page shows one of the two.
  const [side, setSide] = useState<"minutes" | "transcript">();
  // Minutes count when they exist or could still be made. At result version 0 with "model"
  // missing, a narrow page therefore opens on the transcript.
  const hasMinutes = resultVersion > 0 || !missing.includes("model");
  // Both sides would give the same reason.
  const isSilent =
    missing.includes("speech") && resultVersion === 0 && blocks.length === 0 && notes.length === 0;
  // An open panel wins over the chosen side because panels lie over the minutes and would be
  // hidden with them. Next comes the member's choice, and the default applies until there is one.
  const shown = panel || isSilent ? "minutes" : (side ?? (hasMinutes ? "minutes" : "transcript"));
  // Both classes act only below 900 pixels: each pane is hidden there, and the shown one gets its
  // flex display back.
  const pane = (name: typeof side) =>
    cn("@max-[900px]/meeting:hidden", shown === name && "@max-[900px]/meeting:flex");
  return (
    <>
      <div className="px-5 pt-3 @min-[900px]/meeting:hidden" hidden={isSilent}>
        <SegmentedControl
          aria-label={t("meetingClient.view")}
          value={shown}
          onValueChange={(next) => {
            // The panel has to close too, or it would hold the page on the minutes whatever side
            // was chosen.
            onPanel(undefined);
            setSide(next);
          }}
          choices={[
            { value: "minutes", label: t("meetingClient.minutes.title") },
            { value: "transcript", label: t("meetingClient.transcript.title") },
          ]}
        />
      </div>
      <div className="flex min-h-0 grow enlarged:min-h-72">
        <div className={cn("relative flex min-w-0 grow basis-0 flex-col", pane("minutes"))}>
          <div
            tabIndex={0}
            role="region"
            aria-label={t("meetingClient.minutes.title")}
            className="min-h-0 grow overflow-y-auto px-5 py-4 focus-visible:-outline-offset-2"
          >
            <Minutes meeting={meeting} onPlay={playback.play} />
          </div>
          <MeetingDetailPanels
            meeting={meeting}
            panel={panel}
            onPanel={onPanel}
            onPlay={playback.play}
            atMs={() => playback.store.get().timeMs}
          />
        </div>
        <Transcript
          blocks={blocks}
          notes={notes}
          activeId={activeId}
          isBrokenOff={isBrokenOff(meeting)}
          empty={
            transcript.isLoading ? (
              <Skeleton className="w-3/5" />
            ) : (
              <EmptyTranscript meeting={meeting} error={transcript.error} />
            )
          }
          className={cn(
            "min-w-0 basis-0 @min-[900px]/meeting:border-l @min-[900px]/meeting:border-line",
            isSilent ? "hidden" : pane("transcript"),
          )}
          onPlay={samples > 0 ? playback.play : undefined}
          {...actions}
        />
      </div>
      {samples > 0 && (
        <Player
          playback={playback}
          spans={spans}
          marks={notes.map((note) => ({ id: note.id, atMs: note.atMs, label: note.text, icon: StickyNote }))}
        >
          <Button
            tone="ghost"
            icon={StickyNote}
            count={notes.length}
            aria-pressed={panel === "notes"}
            onClick={() => onPanel(panel === "notes" ? undefined : "notes")}
          >
            {t("meetingClient.notes.title")}
          </Button>
        </Player>
      )}
    </>
  );
}

interface LoadedMeetingProps {
  readonly meeting: Meeting;
  readonly onDeleted: () => void;
}

function LoadedMeeting({ meeting, onDeleted }: LoadedMeetingProps) {
  const t = useTranslate();
  const { client } = useMeetings();
  const { id, captureState, analysisState } = meeting;
  // Any capture state other than "STOPPED" counts as live, a paused recording included.
  const isLive = captureState !== "STOPPED";
  // The feed's last argument stays true after the recording stops, until the analysis has left
  // "FINALIZING".
  const feed = useTranscriptFeed(client, id, isLive || analysisState === "FINALIZING");
  const transcript = useStore(feed.store, (state) => state);
  const fallbackLabel = t("meetingClient.speaker.unknown");
  // Grouping is repeated only for a new items array or label, not for other changes in the feed's
  // state, such as partial text.
  const blocks = useMemo(
    () => groupTranscriptBlocks(transcript.items, fallbackLabel),
    [transcript.items, fallbackLabel],
  );
  const [panel, setPanel] = useState<DetailPanel>();
  const [speaker, setSpeaker] = useState<{ readonly id: string; readonly label: string }>();
  const actions = useMemo(
    () => ({
      // Nothing is sent here: the question becomes the draft of this meeting, under the key shared
      // with the question panel, and then the panel opens for the member to go on.
      onAsk(question: string) {
        writeDraft(questionDraftKey(client.cacheKey, id), { text: question });
        setPanel("question");
      },
      onNameSpeaker: (speakerId: string, label: string) => setSpeaker({ id: speakerId, label }),
    }),
    [client, id],
  );
  // The two are different components, so React discards the live view with its local state when
  // the recording stops.
  const Content = isLive ? LiveMeeting : FinishedMeeting;
  return (
    <>
      <MeetingHeader
        meeting={meeting}
        speakers={countSpeakers(blocks)}
        actions={<MeetingDetailActions panel={panel} onPanel={setPanel} />}
        onDeleted={onDeleted}
      />
      <Content
        meeting={meeting}
        transcript={transcript}
        blocks={blocks}
        panel={panel}
        onPanel={setPanel}
        actions={actions}
      />
      {speaker && (
        <NameDialog
          title={t("meetingClient.speaker.rename")}
          label={t("common.name")}
          name={speaker.label}
          maxLength={MAX_SPEAKER_LENGTH}
          meetingId={id}
          onSave={async (name) => {
            // The refresh must follow the save, or the feed could fetch the old name. The dialog
            // invalidates just the meeting's detail, which leaves the transcript to be refreshed
            // here. If saving fails, the error goes to the dialog and no refresh happens.
            await client.nameSpeaker(id, speaker.id, name);
            feed.refresh();
          }}
          onClose={() => setSpeaker(undefined)}
        />
      )}
    </>
  );
}

interface MeetingDetailProps {
  readonly id: string;
  readonly onDeleted: () => void;
  /** Its recording is over, and the server has all of it. */
  readonly onEnded?: (() => void) | undefined;
}

/** Give it another key for another meeting. */
export function MeetingDetail({ id, onDeleted, onEnded }: MeetingDetailProps) {
  const { client, capture } = useMeetings();
  const meeting = useMeeting(client, id);
  // This computer holds the meeting while it records it, can recover it or still sends its sound.
  // The snapshot's meetingId counts only when active; the other two ids count regardless. The
  // result is a boolean, so changing levels don't render the page again.
  const isHeld = useCapture(capture, ({ active, meetingId, recoveryId, syncingMeetingId }) =>
    [active ? meetingId : undefined, recoveryId, syncingMeetingId].includes(id),
  );
  // A stopped state from the server isn't enough while sound is still being sent from here. Before
  // the record has loaded, this is false.
  const hasEnded = !isHeld && meeting.data?.captureState === "STOPPED";
  // Calls the latest onEnded without making it a dependency, so a new callback from the parent
  // doesn't report the end again. A meeting that was over before it was opened is reported once
  // loaded.
  const end = useEffectEvent(() => onEnded?.());
  useEffect(() => {
    if (hasEnded) end();
  }, [hasEnded]);
  // A held recording keeps its controls even while the meeting has no data, as during loading or
  // after a failed request. Once there is data, the live view brings its own bar.
  return (
    <article className="@container/meeting flex h-full min-h-0 min-w-0 flex-col">
      <AsyncView query={meeting} errors={meetingErrorText}>
        {(loaded) => <LoadedMeeting meeting={loaded} onDeleted={onDeleted} />}
      </AsyncView>
      {isHeld && !meeting.data && (
        <div className="mt-auto">
          <RecordingBar meetingId={id} meeting={undefined} />
        </div>
      )}
    </article>
  );
}
