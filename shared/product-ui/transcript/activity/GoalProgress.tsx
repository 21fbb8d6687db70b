/*
 * Shows the goal cycle read from a runtime event, with the newest evidence for each criterion as
 * expandable details. An event that yields no cycle renders nothing.
 */
import { readGoalCycles, readGoalEvidence } from "@corvane/client-sdk/transcript/runProgress.ts";
import type { WorkbenchRuntimeEvent } from "@corvane/client-sdk/workbench/history.ts";
import Target from "lucide-react/icons/target";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ActivityRow } from "./ActivityRow.tsx";
import { ExecutionStatusIcon } from "./ExecutionStatusIcon.tsx";

export function GoalProgress({ event }: { readonly event: WorkbenchRuntimeEvent }) {
  const t = useTranslate();
  const evidence = readGoalEvidence(event);
  // A later entry replaces an earlier one with the same criterion but keeps its place: evidence
  // for A, B and A again gives the second A, then B.
  const latest = [...new Map(evidence.map((each) => [each.criterionId, each])).values()];
  const [current] = readGoalCycles(event, latest.length, evidence);
  if (!current) return null;
  // A total of zero drops both the passed count and the details, which leaves a row that cannot be
  // opened.
  const { cycle, passed, total } = current;
  return (
    <ActivityRow
      slot="goal-progress"
      icon={Target}
      label={t("desktop.workbench.transcript.goal.cycle", { cycle })}
      meta={total > 0 && t("desktop.workbench.transcript.goal.passed", { passed, total })}
    >
      {total > 0 &&
        latest.map(({ criterionId, status, summary }) => (
          <div key={criterionId}>
            <p className="flex items-center gap-2">
              <ExecutionStatusIcon status={status === "passed" ? "completed" : status} />
              {criterionId}
            </p>
            <p className="pl-5.5 text-muted">{summary}</p>
          </div>
        ))}
    </ActivityRow>
  );
}
