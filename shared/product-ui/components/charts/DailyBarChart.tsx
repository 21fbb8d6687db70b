/*
 * Draws one bar per day, with sparse axis labels and the exact day in a tooltip. The days go to
 * Recharts as they come, and the dates stay strings until the formatters of `useFormat` turn them
 * into local text.
 */
import { Bar, BarChart, CartesianGrid, ResponsiveContainer, Tooltip, XAxis, YAxis } from "recharts";
import { useFormat } from "../../i18n/useTranslate.ts";

/**
 * Spread into both axes; the grid lines and the tooltip's border reuse its stroke, so that all
 * lines match.
 */
const axis = { stroke: "var(--color-line)", tick: { fill: "var(--color-muted)", fontSize: 12 } };

interface DailyBarChartProps {
  /** What is counted. */
  readonly name: string;
  /** Dates are YYYY-MM-DD. */
  readonly days: readonly { readonly date: string; readonly value: number }[];
  /** Of the bar under the pointer; compact by default. */
  readonly formatValue?: (value: number) => string;
}

export function DailyBarChart({ name, days, formatValue }: DailyBarChartProps) {
  const format = useFormat();
  // The date axis is one of categories: bars stand in array order, and a date left out of `days`
  // leaves no gap, so a day without a count needs an entry with 0. The array is copied because the
  // prop is readonly. `formatValue` changes only the tooltip; the value axis stays compact, as its
  // width is fixed at 52 pixels.
  return (
    <ResponsiveContainer height={160}>
      <BarChart data={[...days]}>
        <CartesianGrid vertical={false} stroke={axis.stroke} />
        <XAxis
          {...axis}
          dataKey="date"
          minTickGap={24}
          interval="equidistantPreserveStart"
          tickFormatter={(date: string) =>
            format.date(date, { year: undefined, month: "short", day: "numeric" })
          }
        />
        <YAxis
          {...axis}
          width={52}
          tickCount={3}
          tickFormatter={(value: number) => format.compactNumber(value)}
        />
        <Tooltip
          cursor={{ fill: "var(--color-fill)" }}
          labelFormatter={(date) =>
            format.date(date as string, { month: "short", day: "numeric", weekday: "short" })
          }
          formatter={(value) => (formatValue ?? format.compactNumber)(Number(value))}
          contentStyle={{ background: "var(--color-raised)", borderColor: axis.stroke }}
        />
        <Bar
          dataKey="value"
          name={name}
          fill="var(--color-accent-ink)"
          radius={2}
          isAnimationActive={false}
        />
      </BarChart>
    </ResponsiveContainer>
  );
}
