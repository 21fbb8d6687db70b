/*
 * Sums a runtime's hourly usage over the last 7, 30 or 90 days into three figures and a chart by
 * day. The hours come with the prop, so another range only selects differently and loads nothing.
 * The dates of the range are worked out first and then used to pick the hours, which keeps figures
 * and chart on the same days.
 */
import {
  USAGE_TIME_ZONE,
  type RuntimeUsage,
  type RuntimeUsageHour,
} from "@corvane/client-sdk/runtimes/records.ts";
import { useState } from "react";
import { DailyBarChart } from "../components/charts/DailyBarChart.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { MetricTile } from "../components/layout/MetricTile.tsx";
import { Section } from "../components/layout/Section.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";

const DAY_MS = 86_400_000;
/** Canadian English writes dates as YYYY-MM-DD. */
const localDate = new Intl.DateTimeFormat("en-CA", { timeZone: USAGE_TIME_ZONE });

/**
 * Cache traffic counts too: 100 in, 20 out, 300 read and 50 written make 470.
 */
const tokensOf = (hour: RuntimeUsageHour) =>
  hour.inputTokens + hour.outputTokens + hour.cacheReadTokens + hour.cacheWriteTokens;
const sum = (hours: readonly RuntimeUsageHour[], read: (hour: RuntimeUsageHour) => number) =>
  hours.reduce((total, hour) => total + read(hour), 0);

export function RuntimeUsageSection({ usage }: { readonly usage: RuntimeUsage }) {
  const t = useTranslate();
  const format = useFormat();
  // A string, as it is the value of the segmented control; `length` is its number.
  const [range, setRange] = useState("30");
  const length = Number(range);
  // Oldest day first, ending with the day of `usage.to`: with 7, index 0 goes back 6 days and
  // index 6 none.
  const dates = Array.from({ length }, (_, index) =>
    localDate.format(Date.parse(usage.to) - (length - 1 - index) * DAY_MS),
  );
  // The keys have to be written like `dates`, YYYY-MM-DD, or the lookups below find nothing.
  const byDate = Map.groupBy(usage.toolHours, (hour) => hour.localDate);
  const hours = dates.flatMap((date) => byDate.get(date) ?? []);
  const cost = sum(hours, (hour) => hour.cost);
  // Also true without any hours, so an empty range shows a cost of zero. A zero with an unpriced
  // hour in it is shown as unknown instead, and a positive sum keeps its amount with a note beside
  // it.
  const isComplete = hours.every((hour) => hour.costComplete);
  return (
    <Section
      title={t("runtime.usage.title")}
      actions={
        <SegmentedControl
          aria-label={t("runtime.usage.title")}
          value={range}
          onValueChange={setRange}
          choices={[7, 30, 90].map((count) => ({
            value: String(count),
            label: t("runtime.usage.days", { count }),
          }))}
        />
      }
    >
      <div className="mb-3 grid grid-cols-3 gap-3">
        <MetricTile label={t("runtime.usage.tokens")} value={format.compactNumber(sum(hours, tokensOf))} />
        <MetricTile
          label={t("runtime.usage.time")}
          value={format.duration(sum(hours, (hour) => hour.elapsedMillis))}
        />
        <MetricTile
          label={t("runtime.usage.cost")}
          value={
            cost === 0 && !isComplete ? t("usage.report.unknown") : format.currency(cost, usage.currency)
          }
          detail={isComplete ? undefined : t("runtime.usage.unpriced")}
        />
      </div>
      {hours.length === 0 ? (
        <p className="text-sm text-muted">{t("runtime.usage.empty")}</p>
      ) : (
        <DailyBarChart
          name={t("runtime.usage.tokens")}
          days={dates.map((date) => ({ date, value: sum(byDate.get(date) ?? [], tokensOf) }))}
        />
      )}
    </Section>
  );
}
