/*
 * Shows a conversation's recorded meeting with its capture indicator, and a button that detaches
 * it. The meetings come from the holder and are passed down as context, which the indicator's
 * components can read; opening the history goes through the shell's navigation.
 */
import { IconButton } from "@corvane/product-ui/components/buttons/IconButton.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { MeetingsContext, useCapture } from "@corvane/product-ui/meetings/context.ts";
import { MeetingCaptureIndicator } from "@corvane/product-ui/meetings/recording/MeetingCaptureIndicator.tsx";
import X from "lucide-react/icons/x";
import { useNavigation } from "../shell/context.ts";
import { useMeetingsHolder } from "./MeetingsProvider.tsx";

interface ConversationMeetingProps {
  readonly meetingId: string;
  readonly onRemove: () => void;
}

/** The meeting that was recorded from a conversation, which its agent answers questions about. */
export function ConversationMeeting({ meetingId, onRemove }: ConversationMeetingProps) {
  const t = useTranslate();
  const { meetings } = useMeetingsHolder();
  const { openRecordingDetail } = useNavigation();
  // Called before the early return because hooks must run in the same order on each render, hence
  // the optional capture. The meeting id is compared too, so a recording of another meeting
  // doesn't hide the detach button.
  const isRecording = useCapture(
    meetings?.capture,
    (snapshot) => snapshot.active && snapshot.meetingId === meetingId,
  );
  if (!meetings) return undefined;
  return (
    <MeetingsContext value={meetings}>
      <div className="flex items-center gap-1 pb-2">
        <MeetingCaptureIndicator meetingId={meetingId} onOpenHistory={openRecordingDetail} />
        {!isRecording && (
          <IconButton icon={X} size="compact" label={t("meetingClient.detach")} onClick={onRemove} />
        )}
      </div>
    </MeetingsContext>
  );
}
