/*
 * Renders the button that starts a recording. It is disabled while a start is under way or not yet
 * possible, and when idle aria-busy is undefined, which leaves the attribute out.
 */
import Mic from "lucide-react/icons/mic";
import { Button } from "../../components/buttons/Button.tsx";

interface StartRecordingButtonProps {
  readonly label: string;
  readonly isStarting: boolean;
  readonly isReady: boolean;
  readonly onStart: () => void;
}

export const MeetingStartRecordingButton = ({
  label,
  isStarting,
  isReady,
  onStart,
}: StartRecordingButtonProps) => (
  <Button
    tone="primary"
    icon={Mic}
    className="rounded-full"
    disabled={isStarting || !isReady}
    aria-busy={isStarting || undefined}
    onClick={onStart}
  >
    {label}
  </Button>
);
