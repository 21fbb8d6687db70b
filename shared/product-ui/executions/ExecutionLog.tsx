/*
 * Turns the stored messages of one execution into a readable log. Messages are merged, filtered
 * and grouped into timeline entries, while plans, tool results and decisions are read from the
 * unmerged list. Plan and answered questions come first, then the latest entries, and optionally
 * the final response. Each entry is rendered either as a single message or as a group of tool
 * calls, and only the last one of a live execution counts as active.
 */
import {
  readApprovalRequestMessage,
  readApprovalResolvedMessage,
  readDocumentRuntimeProgress,
} from "@corvane/client-sdk/executions/messageReaders.ts";
import type { ApprovalStatus, ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import {
  answeredQuestions,
  buildExecutionTimeline,
  toolResultsByCall,
} from "@corvane/client-sdk/executions/timeline.ts";
import {
  displayedExecutionMessages,
  mergeConsecutiveExecutionMessages,
} from "@corvane/client-sdk/executions/transcript.ts";
import type { Omission } from "@corvane/client-sdk/results/omissions.ts";
import {
  resultTextWithoutFiles,
  type DelegationArtifact,
} from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import Info from "lucide-react/icons/info";
import Layers from "lucide-react/icons/layers";
import MessageCircleQuestionMark from "lucide-react/icons/message-circle-question-mark";
import ShieldCheck from "lucide-react/icons/shield-check";
import { memo, useMemo, useState } from "react";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ActivityRow } from "../transcript/activity/ActivityRow.tsx";
import { ReasoningRow } from "../transcript/activity/thinking.tsx";
import { AgentMarkdown } from "../transcript/AgentMarkdown.tsx";
import { APPROVAL_STATUS_KEYS } from "./ExecutionApprovalCard.tsx";
import { ExecutionDetailBlock } from "./ExecutionDetailBlock.tsx";
import { ExecutionPlanSection } from "./ExecutionPlanSection.tsx";
import { ExecutionToolRow } from "./ExecutionToolRow.tsx";
import { Omissions } from "./Omissions.tsx";
import { ReplyEvaluationElapsed } from "./ReplyEvaluationElapsed.tsx";
import { ResultValueView } from "./ResultValueView.tsx";

const ENTRIES_PER_PAGE = 60;
/**
 * Four calls in a row stand openly; from the fifth on the whole group is folded under one row.
 */
const MAX_UNFOLDED_CALLS = 4;

interface MessageRowProps extends Pick<ExecutionMessage, "kind" | "content" | "occurredAt"> {
  /** It is the last entry of a running execution. */
  readonly active: boolean;
}

/**
 * Memoized because the log renders again with each new message, while most earlier rows keep the
 * same props.
 */
const MessageRow = memo(function MessageRow({ kind, content, occurredAt, active }: MessageRowProps) {
  const t = useTranslate();
  if (kind === "THINKING")
    return <ReasoningRow reasoning={content} at={Date.parse(occurredAt)} active={active} />;
  // An error without content would leave an empty box, so a general text stands in for it.
  if (kind === "ERROR")
    return <ExecutionDetailBlock danger body={content || t("work.execution.messages.unreadable")} />;
  // Whatever is neither reasoning, error nor progress is treated as text by the agent, including
  // kinds that have no case of their own.
  if (kind !== "PROGRESS")
    return <AgentMarkdown readOnly text={content} streaming={active} className="py-1 text-sm" />;
  // Progress content is either a structured runtime report, which gets a translated label, or
  // plain text, which is shown as it is.
  const runtime = readDocumentRuntimeProgress(content);
  return (
    <ActivityRow
      icon={Info}
      busy={active}
      label={
        runtime
          ? t(`work.execution.messages.documentRuntime${runtime.state === "ready" ? "Ready" : ""}`)
          : content
      }
      meta={active && <ReplyEvaluationElapsed since={occurredAt} />}
    />
  );
});

interface Decision {
  /**
   * A pending approval is not a decision, and the table of status texts has no entry for it.
   */
  readonly status: Exclude<ApprovalStatus, "PENDING">;
  readonly reviewer?: string | undefined;
  readonly reason?: string | undefined;
}

function DecisionRow({ target, decision }: { readonly target: string; readonly decision: Decision }) {
  const t = useTranslate();
  const { status, reviewer, reason } = decision;
  // Missing parts drop out together with their separator: a status and a reason without a reviewer
  // give "status · reason".
  const label = [t(APPROVAL_STATUS_KEYS[status]), reviewer, reason].filter(Boolean).join(" · ");
  return (
    <ActivityRow slot="execution-decision" icon={ShieldCheck} label={label}>
      {target !== "" && <ExecutionDetailBlock body={target} />}
    </ActivityRow>
  );
}

interface ExecutionLogProps {
  /** As stored, from the first one. */
  readonly messages: readonly ExecutionMessage[];
  /** The agent is at work right now. */
  readonly live: boolean;
  /** Leave it out where the result is shown elsewhere. */
  readonly showFinalResponse?: boolean;
  /** What the final response lacks. */
  readonly omissions?: readonly Omission[] | undefined;
  /** Those that stand beside the log, so that the result needn't list them. */
  readonly files?: readonly Pick<DelegationArtifact, "fileName">[];
}

/**
 * One shared array serves as the default, so the value keeps its identity between renders.
 */
const NO_FILES: readonly never[] = [];

/** What an agent did in one execution. Open approvals and questions have cards of their own. */
export function ExecutionLog(props: ExecutionLogProps) {
  const { messages, live, showFinalResponse = false, files = NO_FILES } = props;
  const t = useTranslate();
  const [limit, setLimit] = useState(ENTRIES_PER_PAGE);
  // Recomputed only when `messages` is a different array, so paging and changes of `live` cost
  // nothing here. Messages added to the same array in place would go unnoticed.
  const { plans, entries, results, decisions, answered, final } = useMemo(() => {
    // Merging comes first, so the display filter sees joined messages instead of single streamed
    // chunks.
    const shown = displayedExecutionMessages(mergeConsecutiveExecutionMessages(messages), true);
    return {
      plans: messages.filter(({ kind }) => kind === "PLAN"),
      entries: buildExecutionTimeline(shown.filter(({ kind }) => kind !== "PLAN")),
      results: toolResultsByCall(messages),
      decisions: messages.flatMap((message) => readApprovalResolvedMessage(message) ?? []),
      answered: answeredQuestions(messages),
      final: shown.findLast(({ kind }) => kind === "FINAL_RESPONSE"),
    };
  }, [messages]);

  function renderMessage(item: ExecutionMessage, active: boolean) {
    // `seq` is kept out of the row's props, so a new number alone does not defeat the memoized
    // row.
    const { seq, ...row } = item;
    if (item.kind !== "APPROVAL_REQUEST") return <MessageRow {...row} active={active} />;
    const request = readApprovalRequestMessage(item);
    const decision = decisions.find(({ approvalId }) => approvalId === request?.approvalId);
    // An approval request appears only once a decision with the same approval id is found. An
    // unreadable or still open request renders nothing.
    return request && decision && <DecisionRow key={seq} target={request.target} decision={decision} />;
  }

  function renderCalls(calls: readonly ExecutionMessage[], active: boolean) {
    // Results are looked up by the call's `seq`; a call without one gets undefined, and `live`
    // tells its row whether the agent is still at work.
    const rows = calls.map((call) => (
      <ExecutionToolRow key={call.seq} message={call} result={results.get(call.seq)} live={live} />
    ));
    if (calls.length <= MAX_UNFOLDED_CALLS) return rows;
    return (
      <ActivityRow
        icon={Layers}
        label={t("work.execution.tool.steps", { count: calls.length })}
        defaultOpen={active}
      >
        <div>{rows}</div>
      </ActivityRow>
    );
  }

  // Counts from the end, so the newest entries are always shown. With 150 entries and a limit of
  // 60, `first` is 90 and the button offers 60 more; the next click leaves 30, and another one
  // removes the button.
  const first = Math.max(0, entries.length - limit);
  return (
    <div data-slot="execution-log" className="flex min-w-0 flex-col">
      {plans.length > 0 && <ExecutionPlanSection items={plans} live={live} />}
      {answered.map(({ requestId, prompt, response }) => (
        <ActivityRow
          key={requestId}
          slot="execution-answer"
          icon={MessageCircleQuestionMark}
          label={prompt}
          note={<p className="whitespace-pre-wrap">{response ?? t("work.humanRequest.unanswered")}</p>}
        />
      ))}
      {first > 0 && (
        <TextButton className="py-1 text-sm" onClick={() => setLimit(limit + ENTRIES_PER_PAGE)}>
          {t("work.execution.messages.earlier", { count: Math.min(first, ENTRIES_PER_PAGE) })}
        </TextButton>
      )}
      {entries.slice(first).map((entry, index) => {
        // Compares positions in the full list, not in the slice: with `first` at 90, index 59 is
        // entry 149, the last of 150.
        const active = live && first + index === entries.length - 1;
        return (
          // By position: a streamed message takes the `seq` of each new chunk.
          <div key={first + index}>
            {entry.type === "MESSAGE" ? renderMessage(entry.item, active) : renderCalls(entry.calls, active)}
          </div>
        );
      })}
      {showFinalResponse && final && (
        <div className="mt-2">
          <ResultValueView value={resultTextWithoutFiles(final.content, files)} />
          <Omissions omissions={props.omissions} />
        </div>
      )}
    </div>
  );
}
