import { executionStateLabel, isWaitingExecutionState } from "@corvane/client-sdk/executions/status.ts";
import { Badge, type BadgeTone } from "../components/feedback/Badge.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

const TONES = new Map<string, BadgeTone>([
  ["LEASED", "accent"],
  ["STARTING", "accent"],
  ["RUNNING", "accent"],
  ["SUCCEEDED", "success"],
  ["FAILED", "danger"],
  ["EXPIRED", "danger"],
]);

export function ExecutionStateBadge({ state }: { readonly state: string }) {
  const t = useTranslate();
  return (
    <Badge dot tone={isWaitingExecutionState(state) ? "warning" : TONES.get(state.toUpperCase())}>
      {state === "PAUSED" ? t("work.execution.paused") : executionStateLabel(state, t)}
    </Badge>
  );
}
