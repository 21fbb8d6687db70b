/*
 * Draws one execution as a card: a header with worker, state and controls, and below it whatever
 * its state calls for. RunCard reads the log from runs.store by the run's id and hands it to the
 * parts below, so live and finished runs draw their messages from the same place. A queued run
 * gets its reason and waiting time, a failed or expired one its cause, a waiting one the open
 * request. A finished run's log is fetched when its card is open and messages are still lacking.
 */
import { executionRetryKind, humanRequestFailureCause } from "@corvane/client-sdk/executions/failures.ts";
import { isTerminalExecutionState, type ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import {
  isWaitingExecutionState,
  queueReasonText,
  queueWaitMinutes,
} from "@corvane/client-sdk/executions/status.ts";
import { executionToolLabel, toToolCall } from "@corvane/client-sdk/executions/toolCalls.ts";
import { formatAnalysisDuration } from "@corvane/client-sdk/toolCalls/labels.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import ChevronDown from "lucide-react/icons/chevron-down";
import Cloud from "lucide-react/icons/cloud";
import Coins from "lucide-react/icons/coins";
import Monitor from "lucide-react/icons/monitor";
import Timer from "lucide-react/icons/timer";
import Wrench from "lucide-react/icons/wrench";
import { createContext, memo, use, useState } from "react";
import { ActorAvatar } from "../../../actors/ActorAvatar.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { cn } from "../../../components/cn.ts";
import { AsyncView } from "../../../components/feedback/AsyncView.tsx";
import { Badge } from "../../../components/feedback/Badge.tsx";
import { SkeletonRows } from "../../../components/feedback/Skeleton.tsx";
import { RelativeTime } from "../../../components/text/RelativeTime.tsx";
import { useNow } from "../../../components/text/useNow.ts";
import { useStore } from "../../../data/store.ts";
import { useQuery } from "../../../data/useQuery.ts";
import { ExecutionLog } from "../../../executions/ExecutionLog.tsx";
import { ExecutionMetricTile } from "../../../executions/ExecutionMetricTile.tsx";
import { ExecutionStateBadge } from "../../../executions/ExecutionStateBadge.tsx";
import { useFormat, useLocale, useTranslate } from "../../../i18n/useTranslate.ts";
import { useElapsed } from "../../../transcript/activity/useElapsed.ts";
import { useDetailScope } from "../scope.ts";
import { useActors } from "./authors.ts";
import type { Run } from "./executionFeed.ts";
import { OpenRequest } from "./OpenRequest.tsx";
import { RunControls, runsInCloud } from "./RunControls.tsx";

/**
 * One shared array for runs without a log. A new [] in the selector would be a different value at
 * each call and would look like a change of the store.
 */
const NO_MESSAGES: readonly ExecutionMessage[] = [];
const QUEUE_CLOCK_MS = 15_000;

/**
 * Read by FailureNote to learn whether a run had a request answered. Without a provider the list
 * is empty, and no run counts as answered.
 */
export const HumanRequestsContext = createContext<WorkItemResources["humanRequests"]>([]);

interface RunProps {
  readonly run: Run;
}

/**
 * A component of its own, so that the ticking clock renders this span again and not the whole card
 * with its log.
 */
const Elapsed = ({ since }: { readonly since: string }) => (
  <span className="shrink-0 tabular-nums">{useElapsed(Date.parse(since))}</span>
);

function QueueNote({ run }: RunProps) {
  const t = useTranslate();
  const count = queueWaitMinutes(run, useNow(QUEUE_CLOCK_MS));
  // Compares with undefined, since a count of 0 is a real waiting time and must still be shown.
  // The note is left out only if there is neither a count nor a reason.
  if (count === undefined && !run.queueReason) return undefined;
  return (
    <p className="text-sm text-muted">
      {queueReasonText(run, t)} {count !== undefined && t("work.execution.queue.minutes", { count })}
    </p>
  );
}

/**
 * Puts together up to three paragraphs: the failure message, the cause after an answered request,
 * and a hint on retrying. If none applies the div stays empty and empty:hidden takes it out of the
 * layout, so it leaves no gap in the card's grid.
 */
function FailureNote({ run }: RunProps) {
  const t = useTranslate();
  const { failureSafeMessage, failureCode } = run;
  // Looks for a resolved request that belongs to this very attempt; one answered for another run
  // of the same item doesn't count. The cause is then shown for cloud runs only.
  const wasAnswered = use(HumanRequestsContext).some(
    ({ attemptId, status }) => attemptId === run.id && status === "RESOLVED",
  );
  const retryKind = executionRetryKind(run);
  return (
    <div className="text-sm empty:hidden">
      {failureSafeMessage && <p className="whitespace-pre-wrap text-danger-ink">{failureSafeMessage}</p>}
      {wasAnswered && runsInCloud(run) && (
        <p className="text-muted">{humanRequestFailureCause(`${failureCode} ${failureSafeMessage}`, t)}</p>
      )}
      {retryKind && <p className="text-muted">{t(`work.execution.retryHint.${retryKind}`)}</p>}
    </div>
  );
}

/**
 * Shows the messages once they are all there, and the duration, tool calls and tokens at once, as
 * those come with the run and need no log.
 */
function FinishedLog({ run, log }: RunProps & { readonly log: readonly ExecutionMessage[] }) {
  const [t, format, locale] = [useTranslate(), useFormat(), useLocale()];
  const { runs } = useDetailScope();
  const { id, startedAt, finishedAt, usage } = run;
  // logVersion serves as the number of messages to expect. With 3 messages held and a logVersion
  // of 5 the log is fetched; with 0 and 0 it is complete, nothing is fetched, and the text for an
  // empty log appears.
  const isComplete = log.length >= run.logVersion;
  // The query serves only for its loading and error display: its result isn't rendered, as the
  // function given to AsyncView returns nothing. The messages come in through the log prop, so the
  // log appears when runs.store holds enough of them.
  const loading = useQuery({
    key: ["executionLogs", id],
    load: () => runs.loadLog(id),
    enabled: !isComplete,
  });
  // Date.parse gives milliseconds, so 10:00:00 to 10:01:30 is 90,000 / 1000 = 90 seconds. A run
  // that lacks either time, such as one that ended before it started, counts as 0.
  const seconds = startedAt && finishedAt ? (Date.parse(finishedAt) - Date.parse(startedAt)) / 1000 : 0;
  return (
    <>
      {isComplete ? (
        <ExecutionLog messages={log} live={false} />
      ) : (
        <AsyncView query={loading} skeleton={<SkeletonRows count={2} />}>
          {() => undefined}
        </AsyncView>
      )}
      {run.logVersion === 0 && <p className="text-sm text-muted">{t("work.execution.messages.empty")}</p>}
      <div className="grid grid-cols-[repeat(auto-fit,minmax(9rem,1fr))] gap-2">
        <ExecutionMetricTile
          icon={Timer}
          label={t("work.execution.metric.duration")}
          value={formatAnalysisDuration(locale, seconds, t)}
          danger={run.state === "EXPIRED"}
        />
        <ExecutionMetricTile
          icon={Wrench}
          label={t("work.execution.metric.toolCalls")}
          value={format.number(usage.toolCalls)}
        />
        <ExecutionMetricTile
          icon={Coins}
          label={t("work.execution.metric.tokens")}
          value={format.compactNumber(usage.inputTokens + usage.outputTokens)}
        />
      </div>
    </>
  );
}

/**
 * Stands in for the log while a running card is closed. The run's own summary goes first; without
 * one, the last tool call in the log is named, and without that the line is empty.
 */
function LatestStep({ run, log }: RunProps & { readonly log: readonly ExecutionMessage[] }) {
  const t = useTranslate();
  // Searches from the end, since later messages of other kinds may follow the last tool call.
  const step = log.findLast(({ kind }) => kind === "TOOL_CALL");
  return (
    <p className="truncate text-sm text-muted">
      {run.progressSummary ?? (step && executionToolLabel(toToolCall(step), t))}
    </p>
  );
}

/** One execution: live while it runs, one line once it has ended. Its result follows as a comment. */
export const RunCard = memo(function RunCard({
  run,
  nested = false,
}: RunProps & { readonly nested?: boolean }) {
  const t = useTranslate();
  const { runs, canComment } = useDetailScope();
  const { id, state, waitsForModel, awaySince, omissions } = run;
  // useActors returns a function, which is called at once with the worker in the shape of a
  // comment's author.
  const worker = useActors()({
    authorId: run.workerId,
    authorName: run.workerName,
    authorType: run.workerKind,
  });
  // Selects this run's log alone, so that messages for other runs leave the selected value as it
  // was.
  const log = useStore(runs.store, ({ logs }) => logs[id] ?? NO_MESSAGES);
  const isFinished = isTerminalExecutionState(state);
  // Undefined until the viewer uses the arrow, which is different from false: only a choice that
  // was made may override the default.
  const [chosen, setChosen] = useState<boolean>();
  // Untouched, a card is open while its run goes on and closes by itself when it ends. After a
  // click the choice holds, so a log opened by hand stays open past the end.
  const isOpen = chosen ?? !isFinished;
  return (
    <div
      role="group"
      data-slot="execution"
      data-state={state}
      data-reference={id}
      aria-label={t("work.execution.run", { name: worker.name })}
      className={cn("px-3 py-1.5", !nested && "rounded-lg border border-line")}
    >
      <div className="-mr-1.5 flex min-h-7 items-center gap-2 text-sm text-muted">
        <ActorAvatar actor={worker} />
        <span className="truncate font-medium text-ink">{worker.name}</span>
        <span role="status" className="flex">
          <ExecutionStateBadge {...{ state, waitsForModel, awaySince, omissions }} />
        </span>
        {runsInCloud(run) && <Badge icon={Cloud}>{t("work.execution.location.CLOUD_SANDBOX")}</Badge>}
        {run.computer && <Badge icon={Monitor}>{run.computer}</Badge>}
        {state === "RUNNING" && run.startedAt ? (
          <Elapsed since={run.startedAt} />
        ) : (
          <RelativeTime value={run.finishedAt ?? run.lastActivityAt} className="truncate" />
        )}
        <span className="ml-auto flex shrink-0 items-center gap-1">
          {canComment && <RunControls run={run} />}
          <IconButton
            size="compact"
            icon={ChevronDown}
            label={t(`work.execution.${isOpen ? "hideLog" : "showLog"}`)}
            className={cn(isOpen && "[&_svg]:rotate-180")}
            onClick={() => setChosen(!isOpen)}
          />
        </span>
      </div>
      <div className="grid grid-cols-1 gap-2 pl-7 has-[>:not(:empty)]:pb-1.5">
        {state === "QUEUED" && <QueueNote run={run} />}
        {(state === "FAILED" || state === "EXPIRED") && <FailureNote run={run} />}
        {isOpen && isFinished && <FinishedLog run={run} log={log} />}
        {isOpen && !isFinished && log.length > 0 && (
          // Reversed, so that it stays at its end while the log grows.
          <div
            role="group"
            aria-label={t("work.execution.messages.label")}
            tabIndex={0}
            className="flex max-h-80 flex-col-reverse overflow-y-auto"
          >
            <ExecutionLog messages={log} live={state === "RUNNING"} />
          </div>
        )}
        {!isOpen && state === "RUNNING" && <LatestStep run={run} log={log} />}
        {isWaitingExecutionState(state) && <OpenRequest run={run} log={log} />}
      </div>
    </div>
  );
});
