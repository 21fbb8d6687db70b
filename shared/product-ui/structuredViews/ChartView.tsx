/*
 * Turns the text of a chart block into a picture, or into a table of its cells. ChartView parses
 * the text once for each change of it, then gives the chart to Timeline or to Plot, depending on
 * its type, and a button swaps the picture for CellTable. Beside the picture, drawnOf collects
 * what that picture shows, and Undrawn compares this with the text to list what is left over. A
 * text that gives no chart ends in Unavailable, so Plot and Timeline can count on a parsed one.
 */
import { formatTimelinePeriod } from "@corvane/client-sdk/structuredViews/timeline.ts";
import {
  MAX_VISUALIZATION_BYTES,
  readVisualization,
  visualizationColumn,
  type Visualization,
} from "@corvane/client-sdk/structuredViews/visualization.ts";
import Table from "lucide-react/icons/table";
import { useMemo, useState } from "react";
import {
  Area,
  Bar,
  CartesianGrid,
  ComposedChart,
  Legend,
  Line,
  Pie,
  PieChart,
  Tooltip,
  XAxis,
  YAxis,
} from "recharts";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { CellTable } from "./figures.tsx";
import { Undrawn } from "./Undrawn.tsx";
import { Unavailable, ViewFrame } from "./ViewFrame.tsx";

const COLORS = ["accent-ink", "warning-ink", "success-ink", "danger-ink", "edge", "ink"];
/**
 * The colours start again after the sixth: index 6 gives "accent-ink", the same as index 0.
 */
const colorAt = (index: number) => `var(--color-${COLORS[index % COLORS.length]})`;

const SIZE = { responsive: true, width: "100%", height: 240 } as const;
const AXIS = {
  tickLine: false,
  stroke: "var(--color-line)",
  tick: { fill: "var(--color-muted)", fontSize: 12 },
};
/** By significant digits: with fixed decimals, ticks at 0.02 and 0.04 would both read "0". */
const TICK_FORMAT = { notation: "compact", maximumSignificantDigits: 4 } as const;
const TOOLTIP = {
  background: "var(--color-raised)",
  border: "1px solid var(--color-line)",
  borderRadius: 6,
  fontSize: 13,
};

function Plot({ chart }: { readonly chart: Visualization }) {
  const format = useFormat();
  // The encoding names one column or several, and flat() makes a list of both. The position in
  // this list is what ties a series to its cells: series 1 is drawn from values[1] of each row in
  // data.
  const series = [chart.encoding.y].flat().map((id) => ({
    name: chart.columns.find((column) => column.id === id)?.label ?? id,
    cells: visualizationColumn(chart, id),
  }));
  // Column ids never become keys: the chart library reads keys as paths.
  const data = visualizationColumn(chart, chart.encoding.x).map((category, row) => ({
    name: String(category ?? ""),
    values: series.map(({ cells }) => cells[row]),
    ...(chart.type === "pie" && { fill: colorAt(row) }),
  }));
  // Up to 15 significant digits, so that pointing at a mark tells the value itself, where an axis
  // tick has been rounded to four.
  const tooltip = (
    <Tooltip
      isAnimationActive={false}
      contentStyle={TOOLTIP}
      formatter={(value) => format.number(Number(value), { maximumSignificantDigits: 15 })}
    />
  );
  // Without a sorter the legend keeps the order in which the series or slices are drawn.
  const legend = <Legend iconSize={8} iconType="circle" itemSorter={null} wrapperStyle={{ fontSize: 12 }} />;
  // A pie reads "values.0", the first series, and takes its colours from the fill that data puts
  // on its rows. It has no axis to name the slices, so its legend is there even with a single
  // series.
  if (chart.type === "pie") {
    return (
      <PieChart {...SIZE} title={chart.title}>
        <Pie
          data={data}
          dataKey="values.0"
          innerRadius="50%"
          stroke="var(--color-surface)"
          isAnimationActive={false}
        />
        {tooltip}
        {legend}
      </PieChart>
    );
  }
  return (
    <ComposedChart {...SIZE} data={data} title={chart.title}>
      <CartesianGrid vertical={false} stroke="var(--color-line)" />
      <XAxis dataKey="name" {...AXIS} />
      <YAxis
        {...AXIS}
        axisLine={false}
        width="auto"
        tickFormatter={(value: number) => format.number(value, TICK_FORMAT)}
      />
      {series.map(({ name }, index) => {
        const color = colorAt(index);
        // The key is a path into a row: for index 1, "values.1" finds the second entry of its
        // values.
        const shared = { name, dataKey: `values.${index}`, isAnimationActive: false };
        if (chart.type === "bar")
          return <Bar key={index} {...shared} fill={color} maxBarSize={36} radius={[3, 3, 0, 0]} />;
        if (chart.type === "area")
          return <Area key={index} {...shared} stroke={color} fill={color} fillOpacity={0.15} />;
        // A line through a single point has no length, so a lone row gets a dot to be seen at all.
        return <Line key={index} {...shared} stroke={color} strokeWidth={2} dot={data.length === 1} />;
      })}
      {tooltip}
      {series.length > 1 && legend}
    </ComposedChart>
  );
}

function Timeline({ chart }: { readonly chart: Visualization }) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { x, y, end } = chart.encoding;
  // Without an end column the list is empty, and ends[row] is undefined for every row. An empty
  // cell in such a column comes out the same way, through the optional call below.
  const ends = end === undefined ? [] : visualizationColumn(chart, end);
  const texts = [y].flat().map((id) => visualizationColumn(chart, id));
  // Start, end and texts belong together by row number. Empty cells fall out in flatMap before the
  // join: "A", null and "B" become "A · B", with no separator left over.
  return visualizationColumn(chart, x).map((start, row) => (
    <div key={row} className="relative ml-1 border-l border-line pb-3 pl-4 last:pb-0">
      <span className="absolute top-2 -left-1 size-2 rounded-full bg-accent" />
      <div className="text-sm text-muted">
        {formatTimelinePeriod({ start: String(start), end: ends[row]?.toString() }, locale, t)}
      </div>
      {texts.flatMap((cells) => cells[row] ?? []).join(" · ")}
    </div>
  ));
}

/** Longer names don't fit on an axis. */
const MAX_CATEGORY = 40;

/** Of columns that have no part in the picture, nothing is. */
const drawnOf = (chart: Visualization): unknown => [
  chart.title,
  Object.values(chart.encoding)
    .flat()
    .map((id) => [
      chart.columns.find((column) => column.id === id)?.label?.slice(0, MAX_CATEGORY),
      visualizationColumn(chart, id).filter(
        (cell) => chart.type === "timeline" || String(cell).length <= MAX_CATEGORY,
      ),
    ]),
];

export function ChartView({ code }: { readonly code: string }) {
  const t = useTranslate();
  // The length is looked at first, so that a text far beyond the limit is never parsed. It then
  // counts as unreadable, like one that readVisualization gives nothing for.
  const chart = useMemo(
    () => (code.length <= 4 * MAX_VISUALIZATION_BYTES ? readVisualization(code) : undefined),
    [code],
  );
  // Kept between renders because Undrawn compares by identity: a new list each time would make it
  // search the text again.
  const drawn = useMemo(() => chart && drawnOf(chart), [chart]);
  const [showsData, setShowsData] = useState(false);
  // Has to stay below the hooks, which React must meet in the same order in every render.
  if (!chart) return <Unavailable code={code}>{t("chart.unavailable")}</Unavailable>;
  const Picture = chart.type === "timeline" ? Timeline : Plot;
  const toggle = (
    <IconButton
      size="compact"
      icon={Table}
      label={t("chart.showData")}
      aria-pressed={showsData}
      onClick={() => setShowsData(!showsData)}
    />
  );
  // The table shows the columns that have no part in the picture too, so the whole chart then
  // counts as drawn.
  return (
    <ViewFrame title={chart.title} action={toggle}>
      {showsData ? (
        <CellTable columns={chart.columns.map(({ id, label }) => label ?? id)} rows={chart.rows} />
      ) : (
        <Picture chart={chart} />
      )}
      <Undrawn code={code} drawn={showsData ? chart : drawn} />
    </ViewFrame>
  );
}
