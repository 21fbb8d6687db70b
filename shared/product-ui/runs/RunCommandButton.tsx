/*
 * Offers the command that a run currently allows this actor, if there is one, and sends it through
 * the control.
 */
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { availableRunCommand, type RunCommand } from "@corvane/client-sdk/runs/runs.ts";
import Pause from "lucide-react/icons/pause";
import Play from "lucide-react/icons/play";
import { Button } from "../components/buttons/Button.tsx";
import type { ErrorTable } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

/** Absent for those who may only watch. */
export interface RunControl {
  /**
   * Decides, together with the run, which command is available.
   */
  readonly actorId: string;
  readonly changeRunState: (command: RunCommand, runId: string) => Promise<void>;
  readonly cancelExecution: (attemptId: string, reason: string) => Promise<void>;
}

/**
 * The key that a command and a cancellation invalidate; a query kept under another key would not
 * be refreshed by them.
 */
export const RUNS = "runs";

/**
 * The run may have changed since it was drawn, so a conflict gets its own words.
 */
const ERRORS: ErrorTable = { EXECUTION_STATE_CONFLICT: "runs.stateChanged" };

interface RunCommandButtonProps {
  readonly run: ExecutionRecord;
  readonly control: RunControl;
  readonly size?: "compact" | "default";
}

export function RunCommandButton({ run, control, size }: RunCommandButtonProps) {
  const t = useTranslate();
  const change = useMutation((command: RunCommand) => control.changeRunState(command, run.id), {
    invalidates: [[RUNS]],
    errors: ERRORS,
  });
  // Nothing is rendered without a command. Any command but pause gets the Play icon.
  const command = availableRunCommand(run, control.actorId);
  return (
    command && (
      <Button
        size={size}
        icon={command === "pause" ? Pause : Play}
        busy={change.isPending}
        onClick={() => change.mutate(command)}
      >
        {t(`runs.${command}`)}
      </Button>
    )
  );
}
