/*
 * Draws the status, elapsed time and buttons of one recording. It keeps no state: phase and time
 * come in as props, and clicks go out through onCommand, so the display changes only when the
 * owner passes a new phase.
 */
import Pause from "lucide-react/icons/pause";
import Play from "lucide-react/icons/play";
import Square from "lucide-react/icons/square";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { durationLabel } from "./durationLabel.ts";

interface RecordingControlsProps {
  readonly phase: "recording" | "paused" | "stopping" | "completed" | "failed";
  readonly elapsedMs: number;
  /** Whether clicks and typing in other applications are noted. */
  readonly externalInputAvailable: boolean;
  readonly onCommand: (command: "pause" | "resume" | "stop") => void;
}

/**
 * Only these two phases have a text of their own; RecordingControls shows the others as
 * processing. `as const` keeps the literal keys, which lets the type checker verify them.
 */
const STATE_KEYS = {
  recording: "workflowRecorder.state.recording",
  paused: "workflowRecorder.state.paused",
} as const;

/** A recording in one line, for a window that floats above the others. */
export function RecordingControls({
  phase,
  elapsedMs,
  externalInputAvailable,
  onCommand,
}: RecordingControlsProps) {
  const t = useTranslate();
  const isRecording = phase === "recording";
  // Disables both buttons, so no second command can be sent once stopping has begun. Pause and
  // resume are further limited to the phases "recording" and "paused".
  const isPending = phase === "stopping" || phase === "completed";
  const status = isRecording || phase === "paused" ? STATE_KEYS[phase] : "workflowRecorder.state.processing";
  // The button has an icon and no text, so this names the action for screen readers and in the
  // tooltip. It tells what a click does, not the current phase.
  const toggle = t(isRecording ? "workflowRecorder.pause" : "workflowRecorder.resume");
  // The section is a polite live region, so a change of status is read out. The buttons lie
  // outside the element marked as the drag region, which keeps dragging the window apart from
  // clicking them.
  return (
    <section
      aria-live="polite"
      className="flex h-dvh w-dvw items-center gap-2 rounded-xl border border-line bg-surface p-2 pl-0 select-none"
    >
      <div
        data-cvn-drag-region="true"
        title={externalInputAvailable ? undefined : t("workflowRecorder.warning.externalInputUnavailable")}
        className="flex h-full min-w-0 grow cursor-grab items-center gap-2 pl-4 active:cursor-grabbing"
      >
        <span
          aria-hidden="true"
          className={cn(
            "size-2.5 shrink-0 rounded-full",
            isRecording ? "animate-pulse bg-danger-ink motion-reduce:animate-none" : "bg-muted",
          )}
        />
        <span className="truncate font-medium">{t(status)}</span>
        {/* Each second would be read out otherwise. */}
        <span aria-live="off" className="shrink-0 text-muted tabular-nums">
          {durationLabel(elapsedMs)}
        </span>
      </div>
      <Button
        data-workflow-recorder-control="true"
        iconOnly
        icon={isRecording ? Pause : Play}
        aria-label={toggle}
        title={toggle}
        disabled={isPending || (!isRecording && phase !== "paused")}
        onClick={() => onCommand(isRecording ? "pause" : "resume")}
      />
      <Button
        data-workflow-recorder-control="true"
        tone="primary"
        icon={Square}
        disabled={isPending}
        onClick={() => onCommand("stop")}
      >
        {t("workflowRecorder.stop")}
      </Button>
    </section>
  );
}
