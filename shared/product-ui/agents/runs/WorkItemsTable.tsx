/*
 * Builds a list of work items out of a worker's runs. Runs are loaded page by page, and latestRuns
 * reduces everything loaded so far to one run for each work item. A page can thus add few rows or
 * none, which is why the footer offers to search earlier pages and is told how many rows were
 * found. Opening a row leads to the work item, not to the run.
 */
import type { AgentRun } from "@corvane/client-sdk/agents/activity.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import ListTodo from "lucide-react/icons/list-todo";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import { TIME_COLUMN_WIDTH } from "../../components/lists/timeColumn.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useCursorQuery } from "../../data/useQuery.ts";
import { ExecutionStateBadge } from "../../executions/ExecutionStateBadge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SearchEarlier } from "../../runs/SearchEarlier.tsx";
import { AGENTS, useAgentsScreen } from "../context.ts";

/**
 * Size and filter must stay the same from page to page, or the page numbers would no longer line
 * up.
 */
const PAGE = { pageSize: 100, filter: "all" } as const;

/** Of each work item the latest one. */
function latestRuns(runs: readonly AgentRun[]): readonly AgentRun[] {
  // Keeps the first run met for each work item, so it relies on the newest coming first. Runs r3
  // (w1), r2 (none), r1 (w1) give only r3. A Map keeps insertion order, so the rows stay in the
  // order of the runs.
  const latest = new Map<string, AgentRun>();
  for (const run of runs) if (run.workItemId && !latest.has(run.workItemId)) latest.set(run.workItemId, run);
  return [...latest.values()];
}

/** The work items of the worker's runs, each with its latest run. */
export function WorkItemsTable({ worker }: { readonly worker: Agent }) {
  const t = useTranslate();
  const { api, navigate, onChanges } = useAgentsScreen();
  const query = useCursorQuery({
    key: [AGENTS, "work-items", worker.id],
    // The cursor is a page number, and the first call, which has none, reads page 1. Of 5 pages,
    // page 4 returns cursor 5 and page 5 returns undefined, which ends the paging.
    async load(page: number | undefined = 1) {
      const { runs: items, totalPages } = await api.loadRunPage(worker.id, { ...PAGE, page });
      return { items, nextCursor: page < totalPages ? page + 1 : undefined };
    },
    invalidateOn: [onChanges(["execution"], worker.id), onChanges(["work_item"])],
  });
  const columns: Column<AgentRun>[] = [
    {
      id: "item",
      header: t("agents.runs.view.workItems"),
      // Without a workItemRef, the last six characters of the id are shown: "item-123456" gives
      // "123456". The default can use workItemId because that is destructured before it.
      cell: ({ workItemId = "", workItemRef = workItemId.slice(-6), title }) => (
        <>
          <span className="mr-2 text-muted tabular-nums">{workItemRef}</span>
          {title || t("agents.detail.unnamedRun")}
        </>
      ),
    },
    {
      id: "state",
      header: t("common.status"),
      width: 150,
      cell: ({ state, waitsForModel, awaySince, omissions }) => (
        <ExecutionStateBadge {...{ state, waitsForModel, awaySince, omissions }} />
      ),
    },
    {
      id: "time",
      header: t("common.updatedAt"),
      width: TIME_COLUMN_WIDTH,
      className: "text-muted",
      cell: ({ occurredAt }) => <RelativeTime value={occurredAt} />,
    },
  ];
  // Reduced over all loaded pages at once, so a work item with runs on pages 1 and 3 gets a single
  // row, the one from page 1.
  const rows = latestRuns(query.data ?? []);
  // The empty state sits in the footer beside the search, so earlier pages can still be reached
  // when those loaded have no work item.
  return (
    <AsyncView query={query}>
      {() => (
        <DataTable
          aria-label={t("agents.runs.view.workItems")}
          columns={columns}
          rows={rows}
          rowKey={({ attemptId }) => attemptId}
          onOpen={({ workItemId }) => navigate(`/issues/${workItemId}`)}
          footer={
            <>
              {rows.length === 0 && <EmptyState icon={ListTodo} title={t("agents.runs.empty.workItems")} />}
              <SearchEarlier view={query} found={rows.length} />
            </>
          }
        />
      )}
    </AsyncView>
  );
}
