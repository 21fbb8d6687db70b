/*
 * Renders the foot of a meeting according to who holds its recording: this computer, live or as a
 * saved remainder, another computer, or nobody any more because the sound is being synced.
 * RecordingBar decides this from the capture snapshot and the server's meeting. The parts for this
 * computer select what they need from the snapshot and call the capture's methods, whereas the
 * remote part sends its wish through the client and then invalidates the meeting's detail query.
 */
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import Check from "lucide-react/icons/check";
import Mic from "lucide-react/icons/mic";
import Pause from "lucide-react/icons/pause";
import { type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { ProgressLine } from "../../components/feedback/ProgressLine.tsx";
import { clockTime } from "../../components/media/clockTime.ts";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { MeetingCaptureView } from "../capture/view.ts";
import { useCapture, useMeetings } from "../context.ts";
import { MEETINGS, meetingChangeErrorText } from "../queries.ts";
import { LevelMeter } from "./LevelMeter.tsx";
import { NoteField } from "./NoteField.tsx";

const Bar = ({ children }: { readonly children: ReactNode }) => (
  <div className="flex min-h-16 shrink-0 flex-wrap items-center gap-x-4 gap-y-2 border-t border-line bg-canvas px-5 py-2.5">
    {children}
  </div>
);

/** What a recording's owner must know: the microphone is gone, or sound can't be saved yet. */
export function CaptureNotices({ capture }: { readonly capture: MeetingCaptureView }) {
  const t = useTranslate();
  const format = useFormat();
  const problem = useCapture(capture, (snapshot) => snapshot.problem);
  // Rounded up, so that even 1 ms of held sound counts as a second and raises the alert; only 0
  // shows none.
  const heldSeconds = useCapture(capture, ({ heldMs }) => Math.ceil(heldMs / 1000));
  // A recording that waits says itself what becomes of it.
  const isDelayed = useCapture(capture, ({ delayed, waiting }) => delayed && !waiting);
  const isOver = useCapture(capture, ({ syncingMeetingId }) => syncingMeetingId !== undefined);
  // Concerns sound that is still unsent after the recording has ended. It raises the warning even
  // if the capture doesn't report a delay.
  const hasUnsent = useCapture(capture, ({ active, waiting, unsent }) => !active && !waiting && unsent > 0);
  // Held sound takes precedence over the delay warning, so those two never stand together. The
  // problem alert is independent and can appear with either.
  return (
    <>
      {problem && (
        <Alert tone="danger" className="mx-5 mb-2">
          {t(`meetingClient.problem.${problem}`)}
        </Alert>
      )}
      {heldSeconds > 0 ? (
        <Alert tone="danger" className="mx-5 mb-2">
          {t("meetingClient.held", { duration: format.duration(heldSeconds * 1000) })}
        </Alert>
      ) : (
        (isDelayed || hasUnsent) && (
          <Alert tone="warning" className="mx-5 mb-2">
            {t(isOver || hasUnsent ? "meetingClient.syncingDelayed" : "meetingClient.delayed")}
          </Alert>
        )
      )}
    </>
  );
}

interface CaptureProps {
  readonly capture: MeetingCaptureView;
}

function CaptureState({ capture }: CaptureProps) {
  const t = useTranslate();
  const isPaused = useCapture(capture, (snapshot) => snapshot.paused);
  // Rounded down, so the timer doesn't run ahead of the sound: 59,999 ms still shows 59 seconds.
  const seconds = useCapture(capture, ({ recordedMs }) => Math.floor(recordedMs / 1000));
  // The text for a pause is as wide as the level meter that it replaces, which keeps the timer in
  // its place.
  return (
    <>
      {isPaused ? (
        <span role="status" className="w-36 font-medium text-muted">
          {t("meetingClient.state.paused")}
        </span>
      ) : (
        <LevelMeter capture={capture} />
      )}
      <span role="timer" className="w-14 shrink-0 text-lg font-medium tabular-nums">
        {clockTime(seconds * 1000)}
      </span>
    </>
  );
}

function CaptureButtons({ capture, size }: CaptureProps & { readonly size?: "compact" }) {
  const t = useTranslate();
  const busy = useCapture(capture, (snapshot) => snapshot.busy);
  // It goes on by itself when there is a microphone, unless it is paused now.
  const isPaused = useCapture(capture, ({ paused, problem }) => paused && problem !== "microphoneLost");
  // While the microphone is lost, isPaused is false even if the capture is paused. The first
  // button then offers to pause, and a click calls setCapturePaused(true), so that the recording
  // stays paused by choice.
  return (
    <>
      <Button
        size={size}
        icon={isPaused ? Mic : Pause}
        busy={busy === "resume"}
        onClick={() => void capture.setCapturePaused(!isPaused)}
      >
        {t(isPaused ? "meetingClient.resume" : "meetingClient.pause")}
      </Button>
      <Button
        size={size}
        tone="primary"
        icon={Check}
        busy={busy === "finish"}
        onClick={() => void capture.stop()}
      >
        {t("meetingClient.finish")}
      </Button>
    </>
  );
}

/** It records, and gets its meeting later. */
export function WaitingRecording({ capture }: CaptureProps) {
  // There is no note field here, unlike in OwnRecording, since a note needs the id of a meeting
  // and this recording has none yet.
  const t = useTranslate();
  return (
    <section aria-label={t("meetingClient.waiting.title")} className="mx-3 mb-2 rounded-lg bg-fill p-3">
      <p className="font-medium">{t("meetingClient.waiting.title")}</p>
      <p className="text-sm text-muted">{t("meetingClient.waiting.hint")}</p>
      <div className="my-2 flex items-center justify-between">
        <CaptureState capture={capture} />
      </div>
      <div className="flex justify-end gap-2">
        <CaptureButtons capture={capture} size="compact" />
      </div>
    </section>
  );
}

/**
 * The time is read from the capture when NoteField asks for it, not when this renders. The note so
 * gets the moment at which its writing begins, and this component needn't follow the running time.
 */
const OwnRecording = ({ meetingId, capture }: CaptureProps & { readonly meetingId: string }) => (
  <Bar>
    <CaptureState capture={capture} />
    <NoteField meetingId={meetingId} atMs={() => capture.get().recordedMs} />
    <div className="flex gap-2">
      <CaptureButtons capture={capture} />
    </div>
  </Bar>
);

export function SavedRecordingActions({ capture }: { readonly capture: MeetingCaptureView }) {
  const t = useTranslate();
  // Names the action under way rather than just that there is one, so the busy mark appears on the
  // button that it belongs to.
  const busy = useCapture(capture, (snapshot) => snapshot.busy);
  return (
    <>
      <Button size="compact" busy={busy === "finishRecovery"} onClick={() => void capture.finishRecovery()}>
        {t("meetingClient.finish")}
      </Button>
      <Button
        size="compact"
        tone="primary"
        icon={Mic}
        busy={busy === "start"}
        onClick={() => void capture.start()}
      >
        {t("meetingClient.continue")}
      </Button>
    </>
  );
}

/**
 * The two excluded states never get to RemoteRecording, because RecordingBar shows them as syncing
 * before.
 */
type RemoteState = Exclude<Meeting["captureState"], "STOPPING" | "STOPPED">;

/** Another computer of the member records: it is asked. */
function RemoteRecording({ meeting, state }: { readonly meeting: Meeting; readonly state: RemoteState }) {
  const t = useTranslate();
  const { client } = useMeetings();
  const confirm = useConfirm();
  // Nobody answers there: the recording ends with what has arrived.
  const isAlone = state === "INTERRUPTED" || meeting.requestedStop === "finish";
  // The input is also what marks the buttons: pendingInputs tells whether "pause" or "finish" is
  // on its way. Invalidating the detail lets requestedStop come back from the server, which
  // changes the text and isAlone.
  const ask = useMutation((stop: "pause" | "finish") => client.requestStop(meeting.id, stop), {
    errors: meetingChangeErrorText,
    invalidates: [[MEETINGS, "detail", meeting.id]],
  });
  // A first "finish" to a computer that is RECORDING is sent without a question. Once
  // requestedStop is "finish", or the state is INTERRUPTED, isAlone is true and the member must
  // confirm first; declining sends nothing.
  async function finish(): Promise<void> {
    const isSure =
      !isAlone ||
      (await confirm({
        title: t("meetingClient.finishAlone.title"),
        description: t("meetingClient.finishAlone.description"),
        confirmLabel: t("meetingClient.finish"),
      }));
    if (isSure) ask.mutate("finish");
  }
  return (
    <Bar>
      <span className="min-w-0 grow text-muted">
        {t(meeting.requestedStop ? "meetingClient.remote.requested" : `meetingClient.remote.${state}`)}
      </span>
      {state === "RECORDING" && (
        <Button icon={Pause} busy={ask.pendingInputs.includes("pause")} onClick={() => ask.mutate("pause")}>
          {t("meetingClient.pause")}
        </Button>
      )}
      <Button icon={Check} busy={ask.pendingInputs.includes("finish")} onClick={() => void finish()}>
        {t(isAlone ? "meetingClient.finishAlone" : "meetingClient.finish")}
      </Button>
    </Bar>
  );
}

interface RecordingBarProps {
  readonly meetingId: string;
  /** What this computer records it knows by itself, however long the server takes. */
  readonly meeting: Meeting | undefined;
}

/** The foot of a meeting whose recording isn't over: who records, and what can be done about it. */
export function RecordingBar({ meetingId, meeting }: RecordingBarProps) {
  const t = useTranslate();
  const { capture } = useMeetings();
  // The order matters: syncing outranks recording, and a saved remainder counts only while nothing
  // is being recorded. If this computer records meeting A, the bar of meeting B gets no role, not
  // even if B could be recovered.
  const role = useCapture(capture, ({ active, meetingId: recordedId, recoveryId, syncingMeetingId }) => {
    if (syncingMeetingId === meetingId) return "syncing";
    if (active && recordedId === meetingId) return "recording";
    return !active && recoveryId === meetingId ? "saved" : undefined;
  });
  const captureState = meeting?.captureState;
  // The server's word that the recording is stopping or stopped counts even if this computer still
  // has a role, and takes the controls away.
  if (role === "syncing" || captureState === "STOPPING" || captureState === "STOPPED")
    return (
      <div role="status">
        <ProgressLine />
        <Bar>{t("meetingClient.state.syncing")}</Bar>
      </div>
    );
  // Without a role here, only the server's data can tell of a recording. Until the meeting has
  // loaded, or if it has no capture state, nothing is shown.
  if (!capture || !role)
    return meeting && captureState && <RemoteRecording meeting={meeting} state={captureState} />;
  // From here on the meeting may still be undefined. Recording goes on without it, and the bar for
  // a saved remainder shows a hint in place of the recorded time.
  return (
    <>
      <CaptureNotices capture={capture} />
      {role === "recording" ? (
        <OwnRecording meetingId={meetingId} capture={capture} />
      ) : (
        <Bar>
          <span className="min-w-0 grow">
            {meeting
              ? t("meetingClient.recovery.description", { time: clockTime(meeting.durationMs) })
              : t("meetingClient.recovery.hint")}
          </span>
          <SavedRecordingActions capture={capture} />
        </Bar>
      )}
    </>
  );
}
