import type { ExecutionState } from "@corvane/client-sdk/executions/records.ts";
import {
  COMPUTER_AWAY,
  executionStateLabel,
  INCOMPLETE,
  isWaitingExecutionState,
  shownExecutionState,
  STANDSTILL_KEYS,
  WAITING_FOR_MODEL,
} from "@corvane/client-sdk/executions/status.ts";
import type { Omission } from "@corvane/client-sdk/results/omissions.ts";
import { Badge, type BadgeTone } from "../components/feedback/Badge.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

const TONES = new Map<string, BadgeTone>([
  ["LEASED", "accent"],
  ["STARTING", "accent"],
  ["RUNNING", "accent"],
  [WAITING_FOR_MODEL, "warning"],
  [COMPUTER_AWAY, "warning"],
  ["SUCCEEDED", "success"],
  [INCOMPLETE, "warning"],
  ["REJECTED", "warning"],
  ["FAILED", "danger"],
  ["EXPIRED", "danger"],
]);

/** For an orchestration's run: its state says by itself what is waited for. */
export function OrchestrationStateBadge({ state }: { readonly state: string }) {
  const t = useTranslate();
  const standstill = STANDSTILL_KEYS.get(state);
  return (
    <Badge
      dot
      tone={isWaitingExecutionState(state) ? "warning" : TONES.get(state.toUpperCase())}
      title={standstill && t(standstill)}
    >
      {state === "PAUSED" ? t("work.execution.paused") : executionStateLabel(state, t)}
    </Badge>
  );
}

interface ExecutionStateBadgeProps {
  readonly state: ExecutionState;
  /** Has to be given, so that no page says "Running" while the others say what is waited for. */
  readonly waitsForModel: boolean | undefined;
  readonly awaySince: string | undefined;
  /** The same for "Completed". */
  readonly omissions: readonly Omission[] | undefined;
}

export const ExecutionStateBadge = (execution: ExecutionStateBadgeProps) => (
  <OrchestrationStateBadge state={shownExecutionState(execution)} />
);
