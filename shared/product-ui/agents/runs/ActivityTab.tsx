/*
 * Shows what a worker has done, split into views picked with a segmented control: all runs, failed
 * runs, work items, reply evaluations and schedules. ActivityTab holds only the chosen view, while
 * RunsTable and SchedulesTable each own their paging and opened row, so that state goes away when
 * the view changes. Both tables read one page at a time through useQuery, with paging in the key,
 * and reload on the change events they subscribe to. Opening a row stores the row object and
 * mounts a sheet over the table. For a run, that sheet goes on to follow the messages through
 * useRunProgress.
 */
import type { AgentRun, AgentRunQuery, EmployeeSchedule } from "@corvane/client-sdk/agents/activity.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import CalendarClock from "lucide-react/icons/calendar-clock";
import History from "lucide-react/icons/history";
import { useCallback, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { TIME_COLUMN_WIDTH } from "../../components/lists/timeColumn.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { ExecutionStateBadge } from "../../executions/ExecutionStateBadge.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { AGENTS, may, useAgentsScreen, type WorkerTabProps } from "../context.ts";
import { ReplyEvaluations } from "./ReplyEvaluations.tsx";
import { RunLog, useRunProgress } from "./RunLog.tsx";
import { WorkItemsTable } from "./WorkItemsTable.tsx";

/**
 * The header and badge read from the run row, while the log reads from progress, so the two
 * refresh separately: the row with the table's page, the messages with each load. The work item
 * button appears only for a run that has a workItemId.
 */
function RunSheet({ run, onClose }: { readonly run: AgentRun; readonly onClose: () => void }) {
  const t = useTranslate();
  const format = useFormat();
  const { api, navigate, openExecution } = useAgentsScreen();
  const { attemptId, workItemId, state, waitsForModel, awaySince, omissions, failureMessage } = run;
  // Only the messages are fetched here; state, omissions and failureMessage are copied from the
  // row. The state is therefore also passed as the version in the query key: when the table
  // reloads and RUNNING becomes SUCCEEDED, the key changes and a load with the new state follows.
  // Without it, the log would keep the old state until the next event or poll.
  const progress = useRunProgress(
    attemptId,
    async (afterSeq) => ({
      state,
      omissions,
      failureMessage,
      messages: await api.loadExecutionMessages(workItemId, attemptId, afterSeq),
    }),
    state,
  );
  return (
    <Sheet
      size="large"
      title={<span className="line-clamp-2">{run.title || t("agents.detail.unnamedRun")}</span>}
      description={
        <span className="flex items-center gap-3 text-sm">
          <ExecutionStateBadge {...{ state, waitsForModel, awaySince, omissions }} />
          {format.dateTime(run.occurredAt)}
        </span>
      }
      footer={
        <>
          {workItemId && (
            <Button onClick={() => navigate(`/issues/${workItemId}`)}>{t("agents.runs.openWorkItem")}</Button>
          )}
          <Button onClick={() => openExecution(attemptId)}>{t("agents.runs.openExecution")}</Button>
        </>
      }
      onClose={onClose}
    >
      <RunLog workItemId={workItemId} progress={progress} />
    </Sheet>
  );
}

/**
 * Serves both the "all" and the "fail" view. The filter goes into the request and the query key,
 * and it also picks the empty text, so each filter value used here needs a translation under
 * agents.runs.empty.
 */
function RunsTable({ worker, filter }: { readonly worker: Agent; readonly filter: AgentRunQuery["filter"] }) {
  const t = useTranslate();
  const format = useFormat();
  const nameOf = useMemberNames();
  const { api, onChanges } = useAgentsScreen();
  const [paging, setPaging] = usePagedView({});
  // The row as it was when clicked. The sheet prefers the row with the same attemptId from the
  // current page and falls back to this copy, so it shows fresh state after a reload and stays
  // open when newer runs push the row off the page.
  const [opened, setOpened] = useState<AgentRun>();
  // Worker, filter and paging are all in the key because load reads all three. With one left out,
  // rows of one filter or page could be shown for another.
  const page = useQuery({
    key: [AGENTS, "runs", worker.id, filter, paging],
    // Renames runs to items, the field that the sheet's lookup below reads. The filter is spread
    // after paging, so it wins over a field of the same name.
    load: () =>
      api.loadRunPage(worker.id, { ...paging, filter }).then(({ runs, total }) => ({ items: runs, total })),
    keepPrevious: true,
    invalidateOn: [onChanges(["execution"], worker.id)],
  });
  const columns: Column<AgentRun>[] = [
    {
      id: "title",
      header: t("agents.runs.task"),
      // Runs started from the test sheet look like others in the list, so a badge marks them. The
      // fallback uses ||, which covers an empty title as well as a missing one.
      cell: ({ title, sourceType }) => (
        <>
          {sourceType === "AGENT_TEST" && <Badge className="mr-2">{t("agents.test.action")}</Badge>}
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
      id: "requester",
      header: t("agents.runs.requester"),
      width: 110,
      className: "text-muted",
      cell: ({ requesterId }) => nameOf(requesterId, t("permissions.formerMember")),
    },
    {
      id: "duration",
      header: t("agents.runs.duration"),
      width: 92,
      align: "end",
      // Stays empty until both timestamps exist, so a run still in progress shows no duration. The
      // difference is in milliseconds: 08:00:00Z to 08:01:30Z passes 90000 to the formatter.
      cell: ({ startedAt, finishedAt }) =>
        startedAt && finishedAt && format.duration(Date.parse(finishedAt) - Date.parse(startedAt)),
    },
    {
      id: "time",
      header: t("common.createdAt"),
      width: TIME_COLUMN_WIDTH,
      className: "text-muted",
      cell: ({ occurredAt }) => <RelativeTime value={occurredAt} />,
    },
  ];
  // The sheet is keyed by the attempt because useRunProgress gathers messages in a ref. If the
  // component were reused for another run, that run's messages would be mixed with those already
  // held.
  return (
    <>
      <PagedTable
        aria-label={t("agents.tab.runs")}
        query={page}
        columns={columns}
        rowKey={({ attemptId }) => attemptId}
        paging={paging}
        onPagingChange={setPaging}
        onOpen={setOpened}
        empty={
          <EmptyState
            icon={History}
            title={t(`agents.runs.empty.${filter}`)}
            description={filter === "all" && t("agents.runs.inConversations")}
          />
        }
      />
      {opened && (
        <RunSheet
          key={opened.attemptId}
          run={page.data?.items.find(({ attemptId }) => attemptId === opened.attemptId) ?? opened}
          onClose={() => setOpened(undefined)}
        />
      )}
    </>
  );
}

/**
 * Unlike RunsTable, it needs only the id of the opened row: renderAutomation gets that id and
 * supplies the sheet's whole body, so there is no need to look the row up again after a reload.
 */
function SchedulesTable({ worker }: { readonly worker: Agent }) {
  const t = useTranslate();
  const format = useFormat();
  const { api, onChanges, renderAutomation } = useAgentsScreen();
  const [paging, setPaging] = usePagedView({});
  const [opened, setOpened] = useState<EmployeeSchedule>();
  // Goes to both the sheet and the rendered automation, so either can close it. The empty
  // dependency list is enough because React keeps setOpened the same between renders.
  const close = useCallback(() => setOpened(undefined), []);
  // The subscription names no worker, where the one in RunsTable passes worker.id, so reloads are
  // not narrowed to this worker's own automations.
  const page = useQuery({
    key: [AGENTS, "schedules", worker.id, paging],
    load: () => api.loadDigitalEmployeeSchedulePage(worker.id, paging),
    keepPrevious: true,
    invalidateOn: [onChanges(["automation", "automation_run"])],
  });
  const columns: Column<EmployeeSchedule>[] = [
    { id: "name", header: t("common.name"), cell: ({ name }) => name },
    {
      id: "state",
      header: t("common.status"),
      width: 120,
      cell: ({ enabled }) => (
        <Badge tone={enabled ? "success" : "neutral"}>
          {t(enabled ? "digitalEmployees.schedules.enabled" : "digitalEmployees.schedules.disabled")}
        </Badge>
      ),
    },
    {
      id: "next",
      header: t("digitalEmployees.schedules.next"),
      width: 200,
      // A schedule without a next run leaves the cell empty.
      cell: ({ nextRunAt }) => nextRunAt && format.dateTime(nextRunAt),
    },
  ];
  return (
    <>
      <PagedTable
        aria-label={t("agents.runs.view.schedules")}
        query={page}
        columns={columns}
        rowKey={({ id }) => id}
        paging={paging}
        onPagingChange={setPaging}
        onOpen={setOpened}
        empty={<EmptyState icon={CalendarClock} title={t("digitalEmployees.schedules.empty")} />}
      />
      {opened && (
        <Sheet size="wide" title={worker.name} bodyClassName="p-0" onClose={close}>
          {renderAutomation(opened.id, close)}
        </Sheet>
      )}
    </>
  );
}

export function ActivityTab({ worker, data }: WorkerTabProps) {
  const t = useTranslate();
  const isEmployee = worker.workerKind === "DIGITAL_EMPLOYEE";
  // The order here is the order of the segments. The first three are for every worker; the other
  // two need a digital employee, and evaluations also need MANAGE_PERMISSIONS. An employee without
  // that permission gets all, fail, workItems and schedules. A new name added to the list falls
  // under the last clause, and so under the permission, unless it is named in a condition of its
  // own.
  const views = (["all", "fail", "workItems", "evaluations", "schedules"] as const).filter(
    (each) =>
      each === "all" ||
      each === "fail" ||
      each === "workItems" ||
      (isEmployee && (each === "schedules" || may(worker, "MANAGE_PERMISSIONS"))),
  );
  // Starts with a view that the filter above keeps for every worker. The type comes from the
  // tuple, so each name must also have a label under agents.runs.view.
  const [view, setView] = useState<(typeof views)[number]>("all");
  // RunsTable is keyed by the view, because "all" and "fail" would otherwise share one instance
  // and a run opened in one would stay open in the other. Evaluations arrive with the tab's data,
  // and a missing list is shown as an empty one.
  return (
    <>
      <Toolbar>
        <SegmentedControl
          aria-label={t("agents.tab.runs")}
          value={view}
          onValueChange={setView}
          choices={views.map((value) => ({ value, label: t(`agents.runs.view.${value}`) }))}
        />
      </Toolbar>
      <PageBody narrow={view === "evaluations"}>
        {(view === "all" || view === "fail") && <RunsTable key={view} worker={worker} filter={view} />}
        {view === "workItems" && <WorkItemsTable worker={worker} />}
        {view === "evaluations" && (
          <ReplyEvaluations worker={worker} evaluations={data.selectedEvaluations ?? []} />
        )}
        {view === "schedules" && <SchedulesTable worker={worker} />}
      </PageBody>
    </>
  );
}
