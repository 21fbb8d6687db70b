import { Bar, BarChart, CartesianGrid, ResponsiveContainer, Tooltip, XAxis, YAxis } from "recharts";
import { useFormat } from "../../i18n/useTranslate.ts";

const axis = { stroke: "var(--color-line)", tick: { fill: "var(--color-muted)", fontSize: 12 } };

interface DailyBarChartProps {
  /** What is counted. */
  readonly name: string;
  /** Dates are YYYY-MM-DD. */
  readonly days: readonly { readonly date: string; readonly value: number }[];
}

export function DailyBarChart({ name, days }: DailyBarChartProps) {
  const format = useFormat();
  return (
    <ResponsiveContainer height={160}>
      <BarChart data={days.map(({ date, value }) => ({ day: date.slice(5), value }))}>
        <CartesianGrid vertical={false} stroke={axis.stroke} />
        <XAxis {...axis} dataKey="day" minTickGap={24} />
        <YAxis {...axis} width={52} tickFormatter={(value: number) => format.compactNumber(value)} />
        <Tooltip
          cursor={{ fill: "var(--color-fill)" }}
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
