import {
  USAGE_TIME_ZONE,
  type RuntimeUsage,
  type RuntimeUsageHour,
} from "@corvane/client-sdk/runtimes/records.ts";
import { useState } from "react";
import { Bar, BarChart, CartesianGrid, ResponsiveContainer, Tooltip, XAxis, YAxis } from "recharts";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { Section } from "../components/layout/Section.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";

const DAY_MS = 86_400_000;
const axis = { stroke: "var(--color-line)", tick: { fill: "var(--color-muted)", fontSize: 12 } };
/** Canadian English writes dates as YYYY-MM-DD. */
const localDate = new Intl.DateTimeFormat("en-CA", { timeZone: USAGE_TIME_ZONE });

const tokensOf = (hour: RuntimeUsageHour) =>
  hour.inputTokens + hour.outputTokens + hour.cacheReadTokens + hour.cacheWriteTokens;
const sum = (hours: readonly RuntimeUsageHour[], read: (hour: RuntimeUsageHour) => number) =>
  hours.reduce((total, hour) => total + read(hour), 0);

function RuntimeMetricTile({
  label,
  value,
  detail,
}: {
  readonly label: string;
  readonly value: string;
  readonly detail?: string;
}) {
  return (
    <div className="min-w-0 rounded-lg border border-line px-4 py-3">
      <p className="truncate text-xs text-muted uppercase">{label}</p>
      <p className="truncate text-xl font-semibold tabular-nums">{value}</p>
      {detail && <p className="truncate text-xs text-muted">{detail}</p>}
    </div>
  );
}

export function RuntimeUsageSection({ usage }: { readonly usage: RuntimeUsage }) {
  const t = useTranslate();
  const format = useFormat();
  const [range, setRange] = useState("30");
  const length = Number(range);
  const dates = Array.from({ length }, (_, index) =>
    localDate.format(Date.parse(usage.to) - (length - 1 - index) * DAY_MS),
  );
  const byDate = Map.groupBy(usage.toolHours, (hour) => hour.localDate);
  const hours = dates.flatMap((date) => byDate.get(date) ?? []);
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
        <RuntimeMetricTile
          label={t("runtime.usage.tokens")}
          value={format.compactNumber(sum(hours, tokensOf))}
        />
        <RuntimeMetricTile
          label={t("runtime.usage.time")}
          value={format.duration(sum(hours, (hour) => hour.elapsedMillis))}
        />
        <RuntimeMetricTile
          label={t("runtime.usage.cost")}
          value={format.currency(
            sum(hours, (hour) => hour.cost),
            usage.currency,
          )}
          detail={hours.every((hour) => hour.costComplete) ? undefined : t("runtime.usage.unpriced")}
        />
      </div>
      {hours.length === 0 ? (
        <p className="text-sm text-muted">{t("runtime.usage.empty")}</p>
      ) : (
        <ResponsiveContainer height={160}>
          <BarChart
            data={dates.map((date) => ({
              day: date.slice(5),
              tokens: sum(byDate.get(date) ?? [], tokensOf),
            }))}
          >
            <CartesianGrid vertical={false} stroke={axis.stroke} />
            <XAxis {...axis} dataKey="day" minTickGap={24} />
            <YAxis {...axis} width={52} tickFormatter={(value: number) => format.compactNumber(value)} />
            <Tooltip
              cursor={{ fill: "var(--color-fill)" }}
              contentStyle={{ background: "var(--color-raised)", borderColor: axis.stroke }}
            />
            <Bar
              dataKey="tokens"
              name={t("runtime.usage.tokens")}
              fill="var(--color-accent-ink)"
              radius={2}
              isAnimationActive={false}
            />
          </BarChart>
        </ResponsiveContainer>
      )}
    </Section>
  );
}
