import type { AgentRun } from "@corvane/client-sdk/agents/activity.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import ListTodo from "lucide-react/icons/list-todo";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import { TIME_COLUMN_WIDTH } from "../../components/lists/timeColumn.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { ExecutionStateBadge } from "../../executions/ExecutionStateBadge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, useAgentsScreen } from "../context.ts";

const RECENT_RUNS = { page: 1, pageSize: 100, filter: "all" } as const;

/** The work items of the worker's recent runs, each with its latest run. */
export function WorkItemsTable({ worker }: { readonly worker: Agent }) {
  const t = useTranslate();
  const { api, navigate, onChanges } = useAgentsScreen();
  const latest = useQuery({
    key: [AGENTS, "work-items", worker.id],
    async load() {
      const { runs } = await api.loadRunPage(worker.id, RECENT_RUNS);
      return runs.filter(
        (run) => run.workItemId && run === runs.find(({ workItemId }) => workItemId === run.workItemId),
      );
    },
    invalidateOn: [onChanges(["execution"], worker.id), onChanges(["work_item"])],
  });
  const columns: Column<AgentRun>[] = [
    {
      id: "item",
      header: t("agents.runs.view.workItems"),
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
      cell: ({ state, waitsForModel, omissions }) => (
        <ExecutionStateBadge {...{ state, waitsForModel, omissions }} />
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
  return (
    <AsyncView query={latest}>
      {(rows) => (
        <DataTable
          aria-label={t("agents.runs.view.workItems")}
          columns={columns}
          rows={rows}
          rowKey={({ attemptId }) => attemptId}
          onOpen={({ workItemId }) => navigate(`/issues/${workItemId}`)}
          footer={
            rows.length === 0 && <EmptyState icon={ListTodo} title={t("agents.runs.empty.workItems")} />
          }
        />
      )}
    </AsyncView>
  );
}
