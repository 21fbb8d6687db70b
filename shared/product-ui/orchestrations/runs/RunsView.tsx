/*
 * Shows a filterable, paged table of runs and opens a run within its orchestration. One `view`
 * object from `usePagedView` holds filters and paging together, and the toolbar and the table both
 * write to it through `change`. That object is part of the query's key, so each distinct
 * combination of filters and page is a query of its own. The loader turns the view into a request
 * that names only the filters that narrow something, and the same view decides which text an empty
 * table shows.
 */
import {
  ORCHESTRATION_RUN_MODES,
  ORCHESTRATION_RUN_SOURCES,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type { OrchestrationRunSummary } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import Play from "lucide-react/icons/play";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { MemberFilter } from "../../components/identity/MemberFilter.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { TIME_COLUMN_WIDTH } from "../../components/lists/timeColumn.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { useOrchestrationsScreen } from "../context.ts";
import { DateRange, dateRangeRequest } from "../governance/DateRange.tsx";
import { OrchestrationPicker } from "../OrchestrationPicker.tsx";
import { OrchestrationTiming } from "./OrchestrationTiming.tsx";
import { RunStatusBadge } from "./RunStatusBadge.tsx";
import { RunStatusFilter, type RunStatusChoice } from "./RunStatusFilter.tsx";
import { runReasonText } from "./texts.ts";

/**
 * "ALL" exists for the controls only. The loader drops it, so it never goes out as a source or a
 * mode.
 */
const SOURCES = ["ALL", ...ORCHESTRATION_RUN_SOURCES] as const;
const MODES = ["ALL", ...ORCHESTRATION_RUN_MODES] as const;
/**
 * The mode filter looks up its label here by value, so a mode added to `ORCHESTRATION_RUN_MODES`
 * needs an entry too.
 */
const modeLabels = {
  ALL: "orchestration.run.anyMode",
  FULL: "orchestration.runHistory.fullFlow",
  SINGLE_NODE: "orchestration.runHistory.singleNode",
} as const;
const RELOAD_MS = 300;

/**
 * Headers and cells need the translator, the formats and the member names, which come from hooks.
 * It must therefore be called on every render, in the same order, and not behind a condition.
 */
function useColumns(): Column<OrchestrationRunSummary>[] {
  const [t, format] = [useTranslate(), useFormat()];
  const nameOf = useMemberNames();
  return [
    {
      id: "name",
      header: t("orchestration.triggers.orchestration"),
      className: "font-medium",
      cell: ({ orchestrationName }) => orchestrationName,
    },
    {
      id: "status",
      header: t("common.status"),
      width: 130,
      cell: (run) => <RunStatusBadge run={run} />,
    },
    {
      id: "reason",
      header: t("orchestration.run.reason"),
      secondary: true,
      className: "text-muted",
      cell: (run) => {
        // Worked out once for both uses: the title gives the whole text on hover where the column
        // is too narrow for it.
        const reason = runReasonText(run, t, format);
        return <span title={reason}>{reason}</span>;
      },
    },
    {
      id: "source",
      header: t("orchestration.run.source"),
      width: 120,
      secondary: true,
      // The translation key is built from the value, so each source needs a text of its own under
      // this prefix. The source filter builds its labels the same way, "ALL" included.
      cell: ({ source }) => t(`orchestration.run.source.${source}`),
    },
    {
      id: "startedBy",
      header: t("orchestration.run.startedBy"),
      width: 120,
      secondary: true,
      cell: ({ startedBy }) => nameOf(startedBy, t("permissions.formerMember")),
    },
    {
      id: "startedAt",
      header: t("orchestration.run.startedAt"),
      width: TIME_COLUMN_WIDTH,
      className: "text-muted",
      cell: ({ startedAt }) => <RelativeTime value={startedAt} />,
    },
    {
      id: "duration",
      header: t("orchestration.run.duration"),
      width: 110,
      align: "end",
      cell: (run) => <OrchestrationTiming value={run} />,
    },
  ];
}

/** All runs of the workspace's orchestrations, the newest first. */
export function RunsView() {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api, navigate, onRunChanges } = useOrchestrationsScreen();
  // An unset filter is "ALL" for the choices and an empty text for the rest. The casts give each
  // choice its full union, so that `change` accepts the other values too.
  const [view, change] = usePagedView({
    query: "",
    status: "ALL" as RunStatusChoice,
    source: "ALL" as (typeof SOURCES)[number],
    mode: "ALL" as (typeof MODES)[number],
    actorId: "",
    definitionId: "",
    from: "",
    to: "",
  });
  const { query, status, source, mode, actorId, definitionId, from, to, page, pageSize } = view;
  const runs = useQuery({
    key: ["orchestrationRuns", "workspace", view],
    // Spreading `false` or an empty text adds no property, so an unset filter is absent from the
    // request rather than sent empty. With only `mode` set to "FULL", the request holds `page`,
    // `limit`, `mode` and whatever `dateRangeRequest` makes of two empty texts.
    load: () =>
      api.loadProductWorkspaceRunPage(
        {
          page,
          limit: pageSize,
          ...(query && { query }),
          ...(status !== "ALL" && { status }),
          ...(source !== "ALL" && { source }),
          ...(mode !== "ALL" && { mode }),
          ...(actorId && { actorId }),
          ...(definitionId && { definitionId }),
          ...dateRangeRequest({ from, to }),
        },
        locale,
      ),
    keepPrevious: true,
    invalidateOn: [onRunChanges(RELOAD_MS)],
  });
  // Tells "nothing matches" from "nothing has run yet" in the empty table. The two groups need
  // separate tests because "ALL" is a non-empty text and would count as a filter in the second.
  // Paging is left out, as it narrows nothing. A filter added to the view belongs here as well as
  // in the loader.
  const isFiltered =
    [status, source, mode].some((choice) => choice !== "ALL") ||
    [query, actorId, definitionId, from, to].some(Boolean);
  // Most controls hand over a bare value, which is wrapped under its own name. The date range and
  // the table's paging get `change` itself, since they report parts of the view.
  return (
    <>
      <Toolbar>
        <SearchField what={t("nav.runs")} value={query} onValueChange={(next) => change({ query: next })} />
        <OrchestrationPicker
          className="w-40"
          aria-label={t("orchestration.triggers.orchestration")}
          value={definitionId}
          offersAll
          onValueChange={(next) => change({ definitionId: next })}
        />
        <RunStatusFilter value={status} onValueChange={(next) => change({ status: next })} />
        <Select
          className="w-40"
          aria-label={t("orchestration.run.source")}
          value={source}
          choices={SOURCES.map((value) => ({ value, label: t(`orchestration.run.source.${value}`) }))}
          onValueChange={(next) => change({ source: next })}
        />
        <Select
          className="w-36"
          aria-label={t("orchestration.run.mode")}
          value={mode}
          choices={MODES.map((value) => ({ value, label: t(modeLabels[value]) }))}
          onValueChange={(next) => change({ mode: next })}
        />
        <MemberFilter
          aria-label={t("orchestration.run.startedBy")}
          everybody={t("orchestration.run.anyone")}
          value={actorId}
          onValueChange={(next) => change({ actorId: next })}
        />
        <DateRange value={{ from, to }} onChange={change} />
      </Toolbar>
      <PageBody>
        <PagedTable
          aria-label={t("nav.runs")}
          query={runs}
          paging={view}
          onPagingChange={change}
          columns={useColumns()}
          rowKey={({ id }) => id}
          onOpen={({ id, orchestrationId }) => navigate(`/orchestrations/${orchestrationId}?runId=${id}`)}
          empty={
            <EmptyState icon={Play} title={t(isFiltered ? "common.noResults" : "orchestration.run.none")} />
          }
        />
      </PageBody>
    </>
  );
}
