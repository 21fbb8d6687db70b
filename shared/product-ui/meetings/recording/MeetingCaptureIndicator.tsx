/*
 * Shows a recording as a card that opens it, in one of two forms. While this computer records the
 * wanted meeting, the live card shows state and time from the capture snapshot; otherwise the
 * summary card reads the meeting through its query and adds preview images once there is a result.
 * useLiveState decides whether anything is live at all, and the indicator then compares meeting
 * ids to choose the card and where a click leads.
 */
import Mic from "lucide-react/icons/mic";
import { use } from "react";
import { cn } from "../../components/cn.ts";
import { clockTime } from "../../components/media/clockTime.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { MeetingCaptureView } from "../capture/view.ts";
import { MeetingsContext, useCapture, type Meetings } from "../context.ts";
import { MEETINGS, useMeeting } from "../queries.ts";
import { meetingLivePreview, meetingSummaryStatus } from "../rules/status.ts";
import { loadSummaryImagePreviews } from "../rules/summaryImages.ts";

type LiveState = "RECORDING" | "PAUSED" | "INTERRUPTED";

/** What the recording that this computer holds is doing. */
export const useLiveState = (capture: MeetingCaptureView | undefined): LiveState | undefined =>
  useCapture(capture, ({ active, paused, waiting, meetingId, interruptedMeetingId }) => {
    // Comes before the check of meetingId, because a waiting recording counts as live although it
    // may have no meeting yet.
    if (waiting) return paused ? "PAUSED" : "RECORDING";
    if (!active || meetingId === undefined) return undefined;
    // Being interrupted outranks being paused, so a recording that is both is shown as
    // INTERRUPTED.
    if (interruptedMeetingId === meetingId) return "INTERRUPTED";
    return paused ? "PAUSED" : "RECORDING";
  });

export function useRecordedTime(capture: MeetingCaptureView | undefined): string {
  // Selects whole seconds, so the selected value changes once a second and not with each few
  // milliseconds: 61,900 ms gives 61, and clockTime gets 61,000.
  return clockTime(useCapture(capture, ({ recordedMs }) => Math.floor(recordedMs / 1000)) * 1000);
}

const cardClass =
  "flex w-full items-center gap-3 rounded-lg border border-line bg-surface px-3.5 py-2.5 text-left hover:bg-fill/60";

export const RecordingDot = ({ state }: { readonly state: LiveState }) => (
  <span
    aria-hidden="true"
    className={cn("size-2 shrink-0 rounded-full", state === "RECORDING" ? "bg-danger-ink" : "bg-muted")}
  />
);

function LiveCard({
  capture,
  state,
  onOpen,
}: {
  capture: MeetingCaptureView;
  state: LiveState;
  onOpen: () => void;
}) {
  const t = useTranslate();
  return (
    <button type="button" className={cardClass} onClick={onOpen}>
      <RecordingDot state={state} />
      <span className="grow font-medium">{t(`meetingClient.captureState.${state}`)}</span>
      <span className="tabular-nums">{useRecordedTime(capture)}</span>
    </button>
  );
}

function SummaryCard({ client, id, onOpen }: Pick<Meetings, "client"> & { id: string; onOpen: () => void }) {
  const t = useTranslate();
  const meeting = useMeeting(client, id).data;
  // 0 stands for no result, also while the meeting is still loading, and keeps the image query
  // switched off. A higher version changes that query's key and so loads new images.
  const version = meeting?.resultVersion ?? 0;
  const images = useQuery({
    key: [MEETINGS, "images", id, version],
    enabled: version > 0,
    load: () => loadSummaryImagePreviews(client, id, version, `${id}:${version}`),
  }).data;
  if (!meeting) return undefined;
  const { text } = meetingLivePreview(meeting);
  // The previews lie on top of each other in one square. Three of them are turned by 12, 6 and 0
  // degrees, so the last one, which is drawn on top, is straight. Without images the microphone
  // icon stands there.
  return (
    <button type="button" className={cardClass} onClick={onOpen}>
      {images?.length ? (
        <span className="relative size-10 shrink-0">
          {images.map((source, index) => (
            <img
              key={source}
              src={source}
              alt=""
              className="absolute inset-0 size-full rounded-sm border border-line bg-surface object-cover object-top"
              style={{ rotate: `${(images.length - 1 - index) * 6}deg` }}
            />
          ))}
        </span>
      ) : (
        <Mic aria-hidden="true" className="size-5 shrink-0 text-muted" />
      )}
      <span className="min-w-0 grow">
        <span className="block truncate font-medium">{meeting.title}</span>
        <span className="line-clamp-2 text-sm text-muted">
          {text || t(`meetingClient.summary.${meetingSummaryStatus(meeting)}`)}
        </span>
      </span>
    </button>
  );
}

interface IndicatorProps {
  /** Only this meeting; otherwise whichever is recorded, or was last. */
  readonly meetingId?: string;
  readonly onOpenHistory: (meetingId: string) => void;
}

/** A recording inside another screen, such as a conversation: first how it goes, then what came of it. */
export function MeetingCaptureIndicator({ meetingId, onOpenHistory }: IndicatorProps) {
  // Outside the context everything is undefined. The hooks below still run, as their order must
  // not change, and the component then renders nothing.
  const { client, capture, openLive } = use(MeetingsContext) ?? {};
  const state = useLiveState(capture);
  const liveId = useCapture(capture, (snapshot) => snapshot.meetingId);
  const finishedId = useCapture(capture, (snapshot) => snapshot.finishedMeetingId);
  const unfinished = useCapture(capture, ({ interruptedMeetingId, recoveryId }) =>
    [interruptedMeetingId, recoveryId].join(" "),
  );
  if (!client || !capture) return undefined;
  // Without a meetingId, liveId is compared with itself, so whatever is live matches. If another
  // meeting is asked for, its summary is shown even while this computer records.
  if (state && liveId !== undefined && (meetingId ?? liveId) === liveId)
    return <LiveCard capture={capture} state={state} onOpen={() => openLive?.(liveId)} />;
  const shownId = meetingId ?? finishedId;
  if (shownId === undefined) return undefined;
  // Joining both ids into one string gives the selector a result that compares equal as long as
  // neither id changes, which a new array wouldn't. Here the string is split again: an interrupted
  // or recoverable meeting opens the live view, any other its history.
  const open = unfinished.split(" ").includes(shownId) ? openLive : onOpenHistory;
  return <SummaryCard client={client} id={shownId} onOpen={() => open?.(shownId)} />;
}
