/*
 * Lists runs under three tabs with a search, over the pages that have been loaded so far. The rows
 * come from view in steps: duplicates are dropped, the rest is split by state, and the chosen
 * tab's list is filtered by the search text. As the search sees loaded runs only, the footer
 * offers to load more, or to search on through earlier pages when there is a text. Tab and text
 * are local state, so changing them asks the server for nothing by itself.
 */
import { isTerminalExecutionState, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import Play from "lucide-react/icons/play";
import { useState } from "react";
import { AgentAvatar } from "../agents/AgentAvatar.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { useMemberNames } from "../components/identity/memberDirectory.ts";
import { Page, PageBody, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { DataTable, type Column } from "../components/lists/DataTable.tsx";
import { LoadMore } from "../components/lists/LoadMore.tsx";
import { TIME_COLUMN_WIDTH } from "../components/lists/timeColumn.ts";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import type { CursorQuery } from "../data/useQuery.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { RunCommandButton, type RunControl } from "./RunCommandButton.tsx";
import { runDuration, RunStateBadge, runTitle } from "./runFacts.tsx";
import { SearchEarlier } from "./SearchEarlier.tsx";

/**
 * Gives the order of the tabs, the type of the chosen one and the end of each label's key, so a
 * new entry also needs a list and a runs.tab text.
 */
const TABS = ["all", "active", "finished"] as const;

interface ProductRunsPageProps {
  /** Unfinished ones first. */
  readonly view: CursorQuery<ExecutionRecord>;
  /**
   * Without it, the duration column stays empty for unfinished runs.
   */
  readonly control: RunControl | undefined;
  readonly onOpen: (attemptId: string) => void;
}

/**
 * Builds the columns anew on each render, as the cells need the current translator, formats and
 * member names.
 */
function useColumns(control: RunControl | undefined): Column<ExecutionRecord>[] {
  const t = useTranslate();
  const format = useFormat();
  const nameOf = useMemberNames();
  return [
    { id: "task", header: t("runs.task"), className: "font-medium", cell: runTitle },
    {
      id: "worker",
      header: t("runs.worker"),
      width: 150,
      sortBy: ({ workerName }) => workerName,
      cell: ({ workerId: id, workerName: name, workerKind }) => (
        <span className="flex items-center gap-2">
          <AgentAvatar agent={{ id, name, workerKind }} size="tiny" />
          <span className="truncate">{name}</span>
        </span>
      ),
    },
    { id: "state", header: t("common.status"), width: 150, cell: (run) => <RunStateBadge run={run} /> },
    {
      id: "requester",
      header: t("runs.requester"),
      width: 100,
      secondary: true,
      cell: ({ requesterId }) => nameOf(requesterId, t("permissions.formerMember")),
    },
    {
      id: "created",
      header: t("common.createdAt"),
      width: TIME_COLUMN_WIDTH,
      secondary: true,
      className: "text-muted",
      sortBy: ({ createdAt }) => createdAt,
      cell: ({ createdAt }) => <RelativeTime value={createdAt} />,
    },
    {
      id: "duration",
      header: t("runs.duration"),
      width: 132,
      align: "end",
      sortBy: runDuration,
      // One column serves two ends: a finished run shows how long it took, an unfinished one the
      // button to pause or continue it. From 10:00:00 to 10:01:30 is 90000 ms and is shown as a
      // duration.
      cell(run) {
        const duration = runDuration(run);
        if (duration !== undefined) return format.duration(duration);
        // Finished without ever having started, so there is no duration and nothing left to
        // command.
        if (run.finishedAt) return "—";
        return control && <RunCommandButton size="compact" run={run} control={control} />;
      },
    },
  ];
}

export function ProductRunsPage({ view, control, onOpen }: ProductRunsPageProps) {
  const t = useTranslate();
  const [tab, setTab] = useState<(typeof TABS)[number]>("all");
  const [query, setQuery] = useState("");
  const columns = useColumns(control);
  // One that has finished between two pages may be in both.
  const all = [...new Map(view.data?.map((run) => [run.id, run])).values()];
  // A repeated id keeps its first place in all but takes the record that came last. Active and
  // finished use the same test, so each run is in exactly one of them, and before any data all
  // three are empty.
  const lists = {
    all,
    active: all.filter(({ state }) => !isTerminalExecutionState(state)),
    finished: all.filter(({ state }) => isTerminalExecutionState(state)),
  };
  // \"  Fix \" becomes \"fix\", to match the lowercased names and briefs. Blanks alone count as no
  // search.
  const text = query.trim().toLowerCase();
  const rows = lists[tab].filter(({ workerName, taskBrief }) =>
    nameMatchesQuery(`${workerName} ${taskBrief}`.toLowerCase(), text),
  );
  // Shared by the skeleton and the real table, so that both have the same columns. The row key
  // relies on the ids being unique, which the Map above ensures.
  const table = { "aria-label": t("nav.runs"), columns, rowKey: ({ id }: ExecutionRecord) => id };
  // Whether older pages could still hold a match. The active tab leaves them aside, since it
  // counts on unfinished runs coming first.
  const isPartly = tab !== "active" && view.hasMore;
  // Tells three cases apart: no runs at all, none in this tab, and none that match the text. In
  // the last, if 30 finished runs are loaded and more exist, it says that none of the latest 30
  // match instead of claiming that there are no results.
  const empty =
    all.length === 0 ? (
      <EmptyState icon={Play} title={t("runs.empty")} description={t("runs.emptyHint")} />
    ) : text === "" ? (
      <EmptyState icon={Play} title={t(tab === "active" ? "runs.noneUnfinished" : "runs.noneFinished")} />
    ) : (
      <EmptyState
        icon={Play}
        title={isPartly ? t("runs.noneOfLatest", { count: lists[tab].length }) : t("common.noResults")}
      />
    );
  // Only the active tab has a count, as the other two would grow with each page loaded. The key on
  // SearchEarlier makes a new text start with fresh state, which ends a search that was running
  // for the old one.
  return (
    <Page>
      <PageHeader title={t("nav.runs")} />
      <Tabs
        aria-label={t("nav.runs")}
        value={tab}
        onValueChange={setTab}
        tabs={TABS.map((value) => ({
          value,
          label: t(`runs.tab.${value}`),
          count: value === "active" && view.data ? lists.active.length : undefined,
        }))}
      >
        <Toolbar>
          <SearchField what={t("nav.runs")} maxLength={100} value={query} onValueChange={setQuery} />
        </Toolbar>
        <PageBody>
          <AsyncView
            query={view}
            errors={{ fallback: "runs.route.serviceUnavailable" }}
            skeleton={<DataTable {...table} rows={undefined} />}
          >
            {() => (
              <DataTable
                {...table}
                rows={rows}
                footer={
                  <>
                    {rows.length === 0 && empty}
                    {tab !== "active" &&
                      (text === "" ? (
                        <LoadMore query={view} />
                      ) : (
                        <SearchEarlier key={text} view={view} found={rows.length} />
                      ))}
                  </>
                }
                onOpen={({ id }) => onOpen(id)}
              />
            )}
          </AsyncView>
        </PageBody>
      </Tabs>
    </Page>
  );
}
