/*
 * Shows the metrics of one published flow as cards, each with its latest value and a bar chart of
 * the days before it. The chosen flow id drives a query for snapshots, which arrive as one list
 * for all metrics and are split by metric id while rendering. The code reads the first snapshot of
 * a metric as its newest, so the list has to come newest first.
 */
import type { PublishedValueFlow, ValueFlowMetricSnapshot } from "@corvane/client-sdk/valueFlows/records.ts";
import type { ValueFlowAggregation } from "@corvane/client-sdk/valueFlows/vocabulary.ts";
import ChartColumn from "lucide-react/icons/chart-column";
import { useState } from "react";
import { DailyBarChart } from "../components/charts/DailyBarChart.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { Combobox } from "../components/forms/Combobox.tsx";
import { PageBody, Toolbar } from "../components/layout/Page.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { loadErrors, useValueFlows, VALUE_FLOWS } from "./context.ts";

/**
 * Dates are handled as UTC midnights, which lie exactly this far apart, so stepping back by
 * subtraction never skips or repeats a day.
 */
const DAY_MS = 86_400_000;
const SHOWN_DAYS = 30;

/**
 * The `satisfies` clause makes an aggregation without a label a compile error.
 */
export const aggregationKeys = {
  SUM: "valueFlow.aggregation.sum",
  AVERAGE: "valueFlow.aggregation.average",
  LATEST: "valueFlow.aggregation.latest",
} as const satisfies Record<ValueFlowAggregation, string>;

/** The days up to the newest value, also those without one. */
function daysOf(snapshots: readonly ValueFlowMetricSnapshot[]) {
  // Keyed by the date text, which must have the form YYYY-MM-DD to match the lookup below. If a
  // date occurs twice, the later entry in the list wins.
  const values = new Map(snapshots.map(({ localDate, value }) => [localDate, value]));
  // The first snapshot sets the end of the range. With an empty list this is NaN and `toISOString`
  // below would throw, so callers pass at least one snapshot.
  const last = Date.parse(snapshots[0]?.localDate ?? "");
  return Array.from({ length: SHOWN_DAYS }, (_, index) => {
    // Runs from oldest to newest: index 0 goes back 29 days, index 29 goes back none and is the
    // newest day itself.
    const date = new Date(last - (SHOWN_DAYS - 1 - index) * DAY_MS).toISOString().slice(0, 10);
    return { date, value: values.get(date) ?? 0 };
  });
}

export function MetricsDashboard({
  published,
  initialId,
}: {
  readonly published: readonly PublishedValueFlow[];
  readonly initialId: string | undefined;
}) {
  const t = useTranslate();
  const format = useFormat();
  const { api } = useValueFlows();
  const [chosenId, setChosenId] = useState(initialId);
  // Falls back to the first published flow when nothing was chosen or the chosen one is no longer
  // in the list.
  const flow = published.find(({ id }) => id === chosenId) ?? published[0];
  // Hooks must run before the early return below, so without a flow the query gets an empty id and
  // stays disabled.
  const id = flow?.id ?? "";
  const metrics = useQuery({
    key: [VALUE_FLOWS, "metrics", id],
    load: () => api.metrics(id),
    enabled: flow !== undefined,
  });
  const empty = (
    <EmptyState
      icon={ChartColumn}
      title={t("valueFlow.dashboard.empty")}
      description={t("valueFlow.dashboard.source")}
    />
  );
  if (!flow) return empty;
  return (
    <>
      <Toolbar className="pt-2">
        <Combobox
          aria-label={t("valueFlow.launch.flow")}
          value={id}
          onValueChange={setChosenId}
          choices={published.map(({ id: value, name }) => ({ value, label: name }))}
        />
      </Toolbar>
      <PageBody>
        <AsyncView query={metrics} errors={loadErrors} empty={empty}>
          {(snapshots) => (
            <div className="grid grid-cols-[repeat(auto-fill,minmax(20rem,1fr))] gap-4">
              {flow.metrics.map(({ id: metricId, name, aggregation }) => {
                // Filtering keeps the order, so `own[0]` is still the newest snapshot and supplies
                // the headline value and its date.
                const own = snapshots.filter((snapshot) => snapshot.metricId === metricId);
                return (
                  <section key={metricId} aria-label={name} className="rounded-lg border border-line p-4">
                    <h3 className="truncate text-sm text-muted">
                      {name} · {t(aggregationKeys[aggregation])}
                    </h3>
                    {own[0] ? (
                      <>
                        <p className="mb-2 text-xl font-semibold tabular-nums">
                          {format.exactNumber(own[0].value)}
                          <span className="ml-2 text-sm font-normal text-muted">
                            {format.date(own[0].localDate, { month: "short", day: "numeric" })}
                          </span>
                        </p>
                        <DailyBarChart
                          name={name}
                          days={daysOf(own)}
                          formatValue={(value) => format.exactNumber(value)}
                        />
                      </>
                    ) : (
                      <p className="mt-1">{t("valueFlow.dashboard.empty")}</p>
                    )}
                  </section>
                );
              })}
            </div>
          )}
        </AsyncView>
      </PageBody>
    </>
  );
}
