/*
 * Shows an agent's reasoning, its plan and the notice that context was compacted. The reasoning
 * row changes form when the work ends: while active it has a ticking duration and the newest line,
 * afterwards a fixed label and the opening words. The plan counts its finished steps, and the
 * notice is a single status line without a disclosure.
 */
import type { WorkbenchContextCompaction, WorkbenchPlanItem } from "@corvane/client-sdk/workbench/history.ts";
import Brain from "lucide-react/icons/brain";
import FoldVertical from "lucide-react/icons/fold-vertical";
import ListChecks from "lucide-react/icons/list-checks";
import { memo } from "react";
import { cn } from "../../components/cn.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AgentMarkdown } from "../AgentMarkdown.tsx";
import { ActivityRow } from "./ActivityRow.tsx";
import { useElapsed } from "./useElapsed.ts";
import { ExecutionStatusIcon } from "./ExecutionStatusIcon.tsx";
import { ToolStatusLine } from "./ToolStatusLine.tsx";

const GLIMPSE_LENGTH = 90;

interface ReasoningRowProps {
  readonly reasoning: string;
  readonly at: number;
  readonly active: boolean;
}

/** Shows its latest line while closed, so that the transcript doesn't grow and shrink with every thought. */
export const ReasoningRow = memo(function ReasoningRow({ reasoning, at, active }: ReasoningRowProps) {
  const t = useTranslate();
  const duration = useElapsed(at, active);
  const text = reasoning.trim();
  // While active this is the last 90 units of the newest line, afterwards the first 90 of the
  // whole text. With no line break lastIndexOf gives -1, so the slice starts at 0. Marks are
  // removed after the cut: an active "Plan\nRead `a`" gives "Read a".
  const glimpse = (
    active ? text.slice(text.lastIndexOf("\n") + 1).slice(-GLIMPSE_LENGTH) : text.slice(0, GLIMPSE_LENGTH)
  ).replace(/[*#`]/g, "");
  // Cutting by length can split a surrogate pair, so the glimpse is made well formed before it is
  // shown. An empty one adds no separator.
  const label = (
    <>
      {active
        ? t("desktop.workbench.transcript.analysis.running", { duration })
        : t("desktop.workbench.transcript.action.analysis")}
      {glimpse && ` · ${glimpse.toWellFormed()}`}
    </>
  );
  return (
    <ActivityRow slot="reasoning" icon={Brain} busy={active} label={label}>
      {text && (
        <AgentMarkdown
          text={text}
          streaming={active}
          className="local-workbench-analysis-details text-muted"
        />
      )}
    </ActivityRow>
  );
});

export function PlanRow({
  items,
  live,
}: {
  readonly items: readonly WorkbenchPlanItem[];
  readonly live: boolean;
}) {
  const t = useTranslate();
  // Only completed steps count, so five steps with two completed show "2/5". A step in progress
  // gets the running icon only while the turn is live.
  const done = items.filter(({ status }) => status === "completed").length;
  return (
    <ActivityRow
      slot="plan"
      icon={ListChecks}
      label={t("desktop.workbench.transcript.plan")}
      meta={`${done}/${items.length}`}
      defaultOpen
    >
      <ol className="grid gap-1">
        {items.map(({ content, status }, index) => (
          <li key={index} className={cn("flex items-start gap-2", status === "completed" && "text-muted")}>
            <span className="flex h-5 items-center">
              <ExecutionStatusIcon status={status === "in_progress" && live ? "running" : status} />
            </span>
            {content}
          </li>
        ))}
      </ol>
    </ActivityRow>
  );
}

export function ContextCompactionNotice({
  compaction,
  shimmer,
}: {
  readonly compaction: WorkbenchContextCompaction;
  readonly shimmer: boolean;
}) {
  const t = useTranslate();
  // The state is fixed at completed, and shimmer affects only the animation, not the wording.
  return (
    <ToolStatusLine
      icon={FoldVertical}
      title={t(
        `desktop.workbench.contextCompaction.${compaction.automatic ? "automatic" : "manual"}Complete`,
      )}
      kind="compaction"
      state="completed"
      active={shimmer}
      className="local-workbench-context-compaction"
    />
  );
}
