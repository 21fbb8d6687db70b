/*
 * Shows the newest version of an agent's plan as a list of steps with status icons. Content that
 * holds no `entries` array is rendered as Markdown instead, so a plan written as plain text
 * remains readable. Older versions only contribute to the update count, which appears from the
 * second version on.
 */
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import ListChecks from "lucide-react/icons/list-checks";
import { cn } from "../components/cn.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ActivityRow } from "../transcript/activity/ActivityRow.tsx";
import { ExecutionStatusIcon } from "../transcript/activity/ExecutionStatusIcon.tsx";
import { AgentMarkdown } from "../transcript/AgentMarkdown.tsx";

interface ExecutionPlanSectionProps {
  /** The plan's versions, oldest first. */
  readonly items: readonly ExecutionMessage[];
  readonly live?: boolean;
}

export function ExecutionPlanSection({ items, live = false }: ExecutionPlanSectionProps) {
  const t = useTranslate();
  // Without any version this is an empty text.
  const content = items.at(-1)?.content ?? "";
  const entries = valueAt(parseJson(content), "entries");
  return (
    <ActivityRow
      defaultOpen
      slot="execution-plan"
      icon={ListChecks}
      label={t("work.execution.messages.plan")}
      meta={items.length > 1 && t("work.execution.messages.planUpdates", { count: items.length })}
    >
      {Array.isArray(entries) ? (
        <ol className="grid gap-1">
          {entries.map((entry, index) => {
            // The entries are unchecked data: the status is forced into a string for the
            // comparisons, and a step that isn't a string leaves its text out. A step in progress
            // counts as running only while the execution is live.
            const [step, status] = [valueAt(entry, "content"), String(valueAt(entry, "status"))];
            return (
              <li
                key={index}
                className={cn("flex items-start gap-2", status === "completed" && "text-muted")}
              >
                <span className="flex h-5 items-center">
                  <ExecutionStatusIcon status={status === "in_progress" && live ? "running" : status} />
                </span>
                {isString(step) && step}
              </li>
            );
          })}
        </ol>
      ) : (
        <AgentMarkdown text={content} readOnly />
      )}
    </ActivityRow>
  );
}
