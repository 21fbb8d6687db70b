/*
 * Turns stored executions, worker runs and the usage ledger into what clients see of a worker's
 * past: a page of runs, lifetime statistics, and token sums for a span. Callers hand over a
 * `Worker` they have already looked up; only the run page also narrows rows by member. The page
 * filter and the failed count share `HAS_FAILED`, so both mean the same states.
 */
import type {
  AgentRun,
  AgentRunPage,
  TokenUsage,
  WorkerStatistics,
  WorkerTokenUsage,
} from "@corvane/client-sdk/agents/activity.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { isDateString } from "@corvane/client-sdk/validation/values.ts";
import { executionQueue } from "../../executions/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { allRows, fragment, type Fragment } from "../../storage/fragments.ts";
import { pageByNumber, type NumberedPageRequest } from "../../storage/paging.ts";
import { workItemRecords, type WorkItem } from "../../workItems/services.ts";
import { toPage } from "../directory.ts";
import type { Worker } from "../store.ts";
import { monthCost, unpricedMonthTokens } from "./budgets.ts";
import { sumUsage } from "./usage.ts";

const HAS_FAILED = fragment`state IN ('FAILED', 'EXPIRED')`;

const runOf = (execution: ExecutionRecord, item: WorkItem | undefined): AgentRun => ({
  attemptId: execution.id,
  state: execution.state,
  waitsForModel: execution.waitsForModel,
  awaySince: execution.awaySince,
  omissions: execution.omissions,
  title: item?.title ?? execution.taskBrief,
  sourceType: execution.source.type,
  workItemId: execution.workItemId ?? undefined,
  workItemRef: item?.identifier,
  requesterId: execution.requesterId,
  model: execution.model,
  resultSummary: execution.resultSummary,
  failureMessage: execution.failureSafeMessage,
  totalTokens: execution.usage.inputTokens + execution.usage.outputTokens,
  occurredAt: execution.createdAt,
  startedAt: execution.startedAt,
  finishedAt: execution.finishedAt,
});

export function runPage(
  plane: ControlPlane,
  member: WorkspaceCaller,
  worker: Worker,
  query: NumberedPageRequest & { readonly filter?: string },
): AgentRunPage {
  // Stands inside the SELECT, so hidden executions are gone before the rows are divided into
  // pages.
  const isVisible = plane.service(executionQueue).visibleTo(member.actorId);
  const select = fragment`SELECT record FROM executions WHERE worker_id = ${worker.id} AND ${isVisible}
    AND ${query.filter === "fail" ? HAS_FAILED : fragment`TRUE`} ORDER BY position DESC`;
  const found = pageByNumber(plane, select, query);
  const { items, ...page } = toPage(found.items, found);
  // No domain may provide work items, and `find` may yield none for this member. The run then
  // keeps its `workItemId` but takes the task brief as its title.
  const [workItems] = plane.services(workItemRecords);
  const runs = items.map((row) => {
    const execution = JSON.parse(row["record"] as string) as ExecutionRecord;
    return runOf(execution, execution.workItemId ? workItems?.find(member, execution.workItemId) : undefined);
  });
  return { ...page, runs };
}

type RunStatistics = Omit<WorkerStatistics, "monthCost" | "monthUnpricedTokens">;

export function statisticsOf(plane: ControlPlane, worker: Worker): WorkerStatistics {
  // `total` gives 0 where `sum` would give NULL without rows. Conversations count neither as
  // succeeded nor failed, yet enter the average. Unfinished executions have a NULL duration, which
  // `avg` skips: 2 s, 4 s and one still running give 3000. `NOT is_execution` keeps executions
  // from counting twice.
  const [row] = allRows(
    plane,
    fragment`SELECT total(state = 'SUCCEEDED') AS succeeded, total(${HAS_FAILED}) AS failed,
        round(1000 * ifnull(avg(unixepoch(finishedAt, 'subsec') - unixepoch(startedAt, 'subsec')), 0)) AS averageDurationMillis
      FROM (SELECT state, record ->> 'startedAt' AS startedAt, record ->> 'finishedAt' AS finishedAt
          FROM executions WHERE worker_id = ${worker.id}
        UNION ALL SELECT 'CONVERSATION', started_at, ended_at
          FROM worker_runs WHERE worker_id = ${worker.id} AND NOT is_execution)`,
  );
  return {
    ...(row as unknown as RunStatistics),
    monthCost: monthCost(plane, worker),
    monthUnpricedTokens: unpricedMonthTokens(plane, worker),
  };
}

export function tokenUsageOf(
  plane: ControlPlane,
  worker: Worker,
  range: { readonly from?: string; readonly to?: string },
): WorkerTokenUsage {
  // Both ends are required despite the optional types. `sumUsage` compares times as text, so they
  // must share one UTC form: midnight at +02:00 becomes 22:00Z of the day before.
  const [from, to] = (["from", "to"] as const).map((field) => {
    const time = range[field];
    if (!isDateString(time)) throw new ApiError(400, "REQUEST_INVALID", { field });
    return new Date(time).toISOString();
  }) as [string, string];
  const sums = <Key>(key: Fragment) => sumUsage<Key>(plane, worker, key, from, to);
  // Days begin when they do where the span was asked for.
  const zone = /[+-]\d\d:\d\d$/.exec(range.from ?? "")?.[0] ?? "UTC";
  // With +02:00, a call at 23:30 UTC belongs to the next day.
  const days = sums<{ date: string }>(
    fragment`local_date(unixepoch(usedAt, 'subsec') * 1000, ${zone}) AS date`,
  );
  // Each use falls into exactly one day, so adding up the days gives the span's total without
  // another query.
  const total = (field: keyof TokenUsage) => days.reduce((sum, day) => sum + day[field], 0);
  return {
    runs: total("runs"),
    inputTokens: total("inputTokens"),
    outputTokens: total("outputTokens"),
    days,
    models: sums<{ model: string }>(fragment`model`),
  };
}
