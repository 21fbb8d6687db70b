/*
 * Draws a button with the capture's state and recorded time, taken from the shared meetings
 * holder. It renders nothing until the recording code has loaded and there is a live state, which
 * is why the hooks above that check accept an undefined capture.
 */
import { Tooltip } from "@corvane/product-ui/components/overlays/Tooltip.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  RecordingDot,
  useLiveState,
  useRecordedTime,
} from "@corvane/product-ui/meetings/recording/MeetingCaptureIndicator.tsx";
import { useNavigation } from "../shell/context.ts";
import { useMeetingsHolder } from "./MeetingsProvider.tsx";

/** Shows wherever the user is that the microphone is on, and leads to the recording. */
export function RecordingRailButton() {
  const t = useTranslate();
  const { meetings } = useMeetingsHolder();
  const state = useLiveState(meetings?.capture);
  const time = useRecordedTime(meetings?.capture);
  const { navigateWorkspaceMenu } = useNavigation();
  if (!meetings || !state) return undefined;
  const label = t(`meetingClient.captureState.${state}`);
  return (
    <Tooltip content={label} side="right">
      <button
        type="button"
        aria-label={`${label} ${time}`}
        className="flex flex-col items-center gap-1 rounded-md py-1.5 text-xs tabular-nums hover:bg-fill focus-visible:-outline-offset-2"
        onClick={() => {
          // Read at the click, not at render, so the current meeting is opened. Without a meeting
          // id yet, the meetings page is the destination.
          const { meetingId } = meetings.capture?.get() ?? {};
          if (meetingId !== undefined) meetings.openLive?.(meetingId);
          else void navigateWorkspaceMenu("/meetings");
        }}
      >
        <RecordingDot state={state} />
        {time}
      </button>
    </Tooltip>
  );
}
