/*
 * Renders three tiles with the totals for cost, tokens and time, and below them a chart of the
 * chosen one by day. The choice belongs to the caller: a click on a tile only reports the metric,
 * which comes back as a prop and selects the tile, the measure of each day and the format of the
 * chart's values. `measureOf` and `formatHours` are exported, so that figures elsewhere can be
 * measured and written the same way.
 */
import type { UsageDay, UsageFigures, UsageReport } from "@corvane/client-sdk/usage/report.ts";
import type { UsageSort } from "@corvane/client-sdk/usage/reportQuery.ts";
import type { Formatter } from "@corvane/localization";
import type { ReactNode } from "react";
import { DailyBarChart } from "../components/charts/DailyBarChart.tsx";
import { cn } from "../components/cn.ts";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { UsageCostAmounts } from "./UsageCostAmounts.tsx";
import { UsageMetricValue } from "./UsageMetricValue.tsx";

/**
 * Also the point where `formatHours` turns from a duration to hours: 5,400,000 ms read as 1.5
 * hours. From 100 hours on the decimal is dropped.
 */
const HOUR_MS = 3_600_000;

/** In hours, which compare better than days and minutes. */
export const formatHours = (format: Formatter, milliseconds: number): string =>
  milliseconds < HOUR_MS
    ? format.duration(milliseconds)
    : format.number(milliseconds / HOUR_MS, {
        style: "unit",
        unit: "hour",
        maximumFractionDigits: milliseconds < 100 * HOUR_MS ? 1 : 0,
      });

/** What chart and shares measure. All prices are in one currency. */
export const measureOf = (used: UsageFigures, metric: UsageSort): number =>
  ({
    cost: used.cost.amounts[0]?.value ?? 0,
    tokens: used.totalTokens,
    time: used.elapsedMillis,
  })[metric];

/**
 * `value` and `detail` are spread in from the `tiles` object below, so the names have to agree
 * there and here.
 */
interface MetricTabProps {
  readonly label: string;
  /**
   * A node and not a text, since a cost can consist of several amounts, each with its own tooltip.
   */
  readonly value: ReactNode;
  readonly detail: string;
  readonly chosen: boolean;
  readonly onChoose: () => void;
}

/** The button covers the tile, but not the value, which has an explanation of its own. */
const MetricTab = ({ label, value, detail, chosen, onChoose }: MetricTabProps) => (
  <div
    className={cn(
      "relative min-w-0 border-b-2 px-4 py-3 not-last:border-r not-last:border-r-line",
      chosen ? "border-b-accent" : "border-b-line hover:bg-fill/50",
    )}
  >
    <button
      type="button"
      aria-pressed={chosen}
      className={cn(
        "text-sm after:absolute after:inset-0 focus-visible:outline-none focus-visible:after:outline-2 focus-visible:after:-outline-offset-2",
        chosen ? "font-medium text-accent-ink" : "text-muted",
      )}
      onClick={onChoose}
    >
      {label}
    </button>
    <div className="flex flex-wrap gap-x-3 text-xl font-semibold tabular-nums">{value}</div>
    <p className="text-xs text-pretty text-muted">{detail}</p>
  </div>
);

interface UsageMetricsProps {
  readonly report: UsageReport;
  /**
   * Marks the chosen tile and has to be one of the three names that `tiles` and `formatValue` are
   * keyed by.
   */
  readonly metric: UsageSort;
  readonly onMetricChange: (metric: UsageSort) => void;
}

/** The totals, and the days of the chosen one. */
export function UsageMetrics({ report, metric, onMetricChange }: UsageMetricsProps) {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  const { totals, days } = report;
  const { totalTokens, unpricedTokens, cacheReadTokens, elapsedMillis, calls } = totals;
  // The whole prompt, of which the part read from the cache is the share shown: 600 tokens of
  // input, 300 read and 100 written make 1,000, so 30 percent. Without any prompt the share is set
  // to 0, as the division would give NaN.
  const prompted = totals.inputTokens + cacheReadTokens + totals.cacheWriteTokens;
  // All three tiles are built whatever the metric, because all stand side by side. Under the cost,
  // tokens without a price take precedence over the number of calls, since they mean that the sum
  // is incomplete.
  const tiles = {
    cost: {
      value: <UsageCostAmounts cost={totals.cost} locale={locale} t={t} />,
      detail:
        unpricedTokens > 0
          ? t("usage.metric.unpriced", { tokens: format.compactNumber(unpricedTokens) })
          : t("usage.metric.calls", { count: calls }),
    },
    tokens: {
      value: (
        <UsageMetricValue value={format.compactNumber(totalTokens)} detail={format.number(totalTokens)} />
      ),
      detail: t("usage.metric.cached", {
        share: format.percent(prompted === 0 ? 0 : cacheReadTokens / prompted),
      }),
    },
    time: {
      value: (
        <UsageMetricValue
          value={formatHours(format, elapsedMillis)}
          detail={format.duration(elapsedMillis)}
        />
      ),
      detail: t("usage.metric.perDay", { time: formatHours(format, elapsedMillis / days.length) }),
    },
  };
  // Time goes to the chart in hours, the other metrics as they are. 5,400,000 ms become a bar of
  // 1.5.
  const valueOf = (day: UsageDay) => measureOf(day, metric) / (metric === "time" ? HOUR_MS : 1);
  // Holds one format for each metric and picks the current one. The chart hands back bare numbers,
  // so the unit has to be added here.
  const formatValue = {
    cost: (value: number) => `${format.number(value, { maximumFractionDigits: 4 })} USD`,
    tokens: format.compactNumber,
    // Undoes the division in `valueOf`, as `formatHours` expects milliseconds: 1.5 becomes
    // 5,400,000 again. The two have to change together.
    time: (hours: number) => formatHours(format, hours * HOUR_MS),
  }[metric];
  return (
    <div className="shrink-0 overflow-hidden rounded-lg border border-line">
      <div role="group" aria-label={t("usage.metric")} className="grid grid-cols-[4fr_3fr_3fr]">
        {(["cost", "tokens", "time"] as const).map((name) => (
          <MetricTab
            key={name}
            label={t(`usage.metric.${name}`)}
            chosen={name === metric}
            onChoose={() => onMetricChange(name)}
            {...tiles[name]}
          />
        ))}
      </div>
      <div className="px-3 pt-4 pb-2">
        <DailyBarChart
          name={t(`usage.metric.${metric}`)}
          days={days.map((day) => ({ date: day.date, value: valueOf(day) }))}
          formatValue={formatValue}
        />
      </div>
    </div>
  );
}
