import { OWN_LOGINS_ACTION, type ApprovalRecord } from "@corvane/client-sdk/executions/records.ts";
import { executionToolLabel, toToolCall } from "@corvane/client-sdk/executions/toolCalls.ts";
import { createFormatter } from "@corvane/localization/intl.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { ControlPlane } from "../module.ts";
import { recordOf, type Execution } from "./store.ts";

/**
 * What a task's result says of the steps that its agent was not allowed to take, or about which nobody answered: how
 * many, and of which kind. Whoever sees the task may read it.
 */
export function withheldSteps({ sql }: ControlPlane, { record, control }: Execution): string {
  // Whether it may use its requester's logins is no step.
  const approvals = sql.all`SELECT record FROM execution_approvals WHERE attempt_id = ${record.id}
    AND record ->> 'status' IN ('DENIED', 'EXPIRED') AND record ->> 'action' <> ${OWN_LOGINS_ACTION} ORDER BY rowid`.map(
    (row) => recordOf<ApprovalRecord>(row),
  );
  const t = createTranslator(control.locale);
  const sentenceOf = (key: "refusedSteps" | "unansweredSteps", steps: readonly ApprovalRecord[]) => {
    const kinds = Map.groupBy(steps, ({ action }) =>
      executionToolLabel(toToolCall({ seq: 0, tool: action, content: "" }), t),
    );
    const named = [...kinds].map(([kind, { length }]) => (length > 1 ? `${kind} (${length})` : kind));
    const values = { count: steps.length, kinds: createFormatter(control.locale).list(named) };
    return steps.length > 0 ? t(`executionStatus.${key}`, values) : "";
  };
  return [
    sentenceOf(
      "refusedSteps",
      approvals.filter(({ status }) => status === "DENIED"),
    ),
    // One that ended before its time was asked about again, or its run was stopped.
    sentenceOf(
      "unansweredSteps",
      approvals.filter(
        ({ status, resolvedAt = "", expiresAt }) => status === "EXPIRED" && resolvedAt >= expiresAt,
      ),
    ),
  ]
    .filter(Boolean)
    .join("\n\n");
}
