/*
 * Renders the usage report of a workspace with its period, filters, search and table. One query
 * object drives it all: controls merge partial changes into the state, each render derives the
 * effective query from that state, and the query is both the key and the argument of the load.
 * Fixed periods are counted anew from today, whereas a custom one uses the dates in the state. The
 * query's sort is shared, as it picks the metric in the chart and orders the table. Opening a row
 * narrows the report to it, and removing the chip leads back.
 */
import type { UsageReport, UsageRow } from "@corvane/client-sdk/usage/report.ts";
import {
  dateIn,
  defaultUsageReportQuery,
  isCalendarDate,
  isUsageRange,
  USAGE_ATTRIBUTIONS,
  USAGE_SOURCES,
  type UsageReportQuery,
} from "@corvane/client-sdk/usage/reportQuery.ts";
import type { Locale } from "@corvane/localization";
import { systemTimeZone } from "@corvane/localization/timeZone.ts";
import ChartColumn from "lucide-react/icons/chart-column";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { RemovableChip } from "../components/feedback/RemovableChip.tsx";
import { Skeleton, SkeletonRows } from "../components/feedback/Skeleton.tsx";
import { Input } from "../components/forms/Input.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { Select } from "../components/forms/Select.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { useNow } from "../components/text/useNow.ts";
import { useQuery } from "../data/useQuery.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { UnpricedModels } from "./UnpricedModels.tsx";
import { UsageMetrics } from "./UsageMetrics.tsx";
import { entityName, UsageTable } from "./UsageTable.tsx";

/**
 * Lengths in days. As strings they are the values of the period control, next to "custom".
 */
const PERIODS = [7, 30, 90];
const HOUR_MS = 3_600_000;

interface ProductUsagePageProps {
  /**
   * Replaces the locale in the stored query at each render, so a switch of language reaches the
   * report.
   */
  readonly locale: Locale;
  /** Reports are kept for one scope. */
  readonly scopeKey: string;
  readonly loadReport: (query: UsageReportQuery) => Promise<UsageReport>;
  readonly onOpenBilling: () => void;
  /** Absent for those who may not. */
  readonly onSetPrices: (() => void) | undefined;
}

/**
 * `to` is the day after the last one, so today is included. For 7 days on 10 March the range runs
 * from 4 March, six days back, to 11 March, which no longer counts.
 */
const lastDays = (zone: string, count: number) => ({
  from: dateIn(zone, new Date(), 1 - count),
  to: dateIn(zone, new Date(), 1),
});

/**
 * Fields that aren't named keep their value. A change that can alter which rows there are
 * therefore has to send `page: 1` along, or the query stays on a page that the new result may not
 * have.
 */
type Change = (change: Partial<UsageReportQuery>) => void;

/** Shows the last day, while the query ends before the day after it. */
function CustomPeriod({ query, onChange }: { readonly query: UsageReportQuery; readonly onChange: Change }) {
  const t = useTranslate();
  // A bare date is read as midnight in UTC, so the shift has to count in UTC, too. A zone west of
  // it would still be on the day before. Shifting "2024-03-11" by -1 gives "2024-03-10".
  const shift = (date: string, days: number) => dateIn("UTC", new Date(date), days);
  // Takes `to` as the query does, one day after the last. Anything that isn't a pair of dates
  // forming a permitted range is dropped, and the query keeps its period.
  const change = (from: string, to: string) => {
    if (isCalendarDate(from) && isCalendarDate(to) && isUsageRange(from, to)) onChange({ from, to, page: 1 });
  };
  // The day shown in the second field, which also bounds the first, so that the start can't be
  // picked after the end.
  const last = shift(query.to, -1);
  // The second field tests its text before shifting it, because an emptied field would otherwise
  // become an invalid date. Its day is moved on by one on the way back: 10 March is stored as 11
  // March.
  return (
    <div className="flex items-center gap-2">
      <Input
        type="date"
        className="w-36"
        aria-label={t("usage.period.from")}
        max={last}
        value={query.from}
        onValueChange={(from) => change(from, query.to)}
      />
      –
      <Input
        type="date"
        className="w-36"
        aria-label={t("usage.period.until")}
        min={query.from}
        value={last}
        onValueChange={(until) => isCalendarDate(until) && change(query.from, shift(until, 1))}
      />
    </div>
  );
}

function UnpricedNotice({
  report: { unpricedModels },
  onSetPrices,
}: {
  readonly report: UsageReport;
  readonly onSetPrices: (() => void) | undefined;
}) {
  const t = useTranslate();
  const format = useFormat();
  // Counts the tokens of all these models, also of those that the notice doesn't list by name.
  const tokens = unpricedModels.reduce((sum, model) => sum + model.tokens, 0);
  return (
    <UnpricedModels models={unpricedModels.map(({ model }) => model)} onSetPrices={onSetPrices}>
      {(models) => t("usage.unpriced", { models, tokens: format.compactNumber(tokens) })}
    </UnpricedModels>
  );
}

/** Who and what uses how much of the workspace's models. */
export function ProductUsagePage({
  locale,
  scopeKey,
  loadReport,
  onOpenBilling,
  onSetPrices,
}: ProductUsagePageProps) {
  const t = useTranslate();
  // The function runs for the first render only, so later changes of the locale don't reach this
  // state. The line that builds `query` makes up for that.
  const [chosen, setQuery] = useState(() => defaultUsageReportQuery(locale, systemTimeZone()));
  // Either "custom" or a number of days as text, which `Number` turns back below. The start value
  // has to be one of `PERIODS` for a segment to be marked.
  const [period, setPeriod] = useState("30");
  // "30 days" end today, also on the next morning.
  useNow(HOUR_MS);
  // The order counts: the dates of a fixed period come last and cover those in the state. For a
  // custom period the last spread is `false`, which adds nothing, so the stored dates hold.
  const query = { ...chosen, locale, ...(period !== "custom" && lastDays(chosen.zone, Number(period))) };
  // The key holds the whole query with its dates, so each filter, page and new day stands for a
  // report of its own.
  const report = useQuery({
    key: ["usage", scopeKey, query],
    load: () => loadReport(query),
    keepPrevious: true,
  });
  // Merges into the newest state and not into the one of this render, so several changes in a row
  // add up. Dates set this way take effect only while the period is custom.
  const change: Change = (next) => setQuery((current) => ({ ...current, ...next }));
  // `query` is still the one of this render, with the old period's dates. Going from 7 days to
  // custom thus fills the fields with those 7 days. Going from custom to 30 stores the old dates,
  // too, but they stay covered.
  function changePeriod(next: string): void {
    setPeriod(next);
    // One's own choice begins with what was shown.
    change({ from: query.from, to: query.to, page: 1 });
  }
  /** Shows what it is made of: a single row of the same kind would say nothing new. */
  function open({ id }: UsageRow): void {
    if (id === "") return;
    // What the rows stand for now becomes the filter, and the table turns to another kind. A
    // model's row gives the module "MODEL" broken down by "ORIGIN"; a row of any other kind is
    // broken down by "MODEL". There is one filter at a time, as opening a further row overwrites
    // the last.
    const module = query.attribution;
    change({
      module,
      entityId: id,
      attribution: module === "MODEL" ? "ORIGIN" : "MODEL",
      search: "",
      page: 1,
    });
  }
  // Leads back to the kind of list the row came from: the module "MODEL" becomes the attribution
  // again. It uses `setQuery` because `entityId` has to leave the object altogether, while
  // `change` can only overwrite fields.
  const removeFilter = () =>
    setQuery(({ entityId: _entityId, ...rest }) => ({
      ...rest,
      module: "ALL",
      attribution: rest.module === "ALL" ? rest.attribution : rest.module,
      page: 1,
    }));
  const what = t(`usage.by.${query.attribution}`);
  // With a filter set, the first entry of the ranking gives the chip its name and place. Before a
  // report has arrived there is no entry, and so no chip.
  const [entity] = report.data?.ranking ?? [];
  // No calls count as empty only without a filter on module or source. Otherwise the empty state
  // would replace the very controls that lift the filter. The period stands outside the
  // `AsyncView` and stays within reach in any case.
  return (
    <Page className="overflow-y-auto">
      <PageHeader
        title={t("usage.title")}
        actions={
          <>
            <SegmentedControl
              aria-label={t("usage.period")}
              value={period}
              onValueChange={changePeriod}
              choices={[
                ...PERIODS.map((count) => ({
                  value: String(count),
                  label: t("usage.period.days", { count }),
                })),
                { value: "custom", label: t("usage.period.custom") },
              ]}
            />
            <Button onClick={onOpenBilling}>{t("usage.billing")}</Button>
          </>
        }
      />
      {period === "custom" && <Toolbar end={<CustomPeriod query={query} onChange={change} />} />}
      <PageBody className="shrink-0 gap-4 overflow-visible">
        <AsyncView
          query={report}
          errors={{ fallback: "usage.loadError" }}
          skeleton={
            <div className="flex flex-col gap-4">
              <Skeleton className="h-64" />
              <SkeletonRows />
            </div>
          }
          isEmpty={({ totals }) => totals.calls === 0 && query.module === "ALL" && query.source === "ALL"}
          empty={<EmptyState icon={ChartColumn} title={t("usage.empty")} />}
        >
          {(data) => (
            <>
              <UnpricedNotice report={data} onSetPrices={onSetPrices} />
              <UsageMetrics
                report={data}
                metric={query.sort}
                onMetricChange={(sort) => change({ sort, direction: "desc", page: 1 })}
              />
              <div className="flex flex-wrap items-center gap-2">
                <SegmentedControl
                  aria-label={t("usage.by")}
                  value={query.attribution}
                  onValueChange={(attribution) => change({ attribution, search: "", page: 1 })}
                  choices={USAGE_ATTRIBUTIONS.map((value) => ({ value, label: t(`usage.by.${value}`) }))}
                />
                {entity && query.module !== "ALL" && (
                  <RemovableChip removeLabel={t("usage.removeFilter")} onRemove={removeFilter}>
                    <span className="truncate">{entityName(entity, query.module, t)}</span>
                    {entity.place > 0 && (
                      <span className="shrink-0 text-muted">{t("usage.place", { place: entity.place })}</span>
                    )}
                  </RemovableChip>
                )}
                <div className="ml-auto flex items-center gap-2">
                  <Select
                    aria-label={t("usage.source")}
                    className="w-auto"
                    value={query.source}
                    onValueChange={(source) => change({ source, page: 1 })}
                    choices={(["ALL", ...USAGE_SOURCES] as const).map((value) => ({
                      value,
                      label: t(`usage.source.${value}`),
                    }))}
                  />
                  <SearchField
                    className="w-52"
                    what={what}
                    value={query.search}
                    onValueChange={(search) => change({ search, page: 1 })}
                  />
                </div>
              </div>
              <UsageTable report={data} query={query} onQueryChange={change} onOpen={open} />
            </>
          )}
        </AsyncView>
      </PageBody>
    </Page>
  );
}
