/*
 * Maps the component names of the catalog to the React components that draw them. The mapped type
 * demands an entry for each name and checks it against the properties of that name.
 * `renderElement` picks an entry by an element's type and passes it the resolved properties and
 * the children it has rendered.
 */
import type {
  JsonRenderComponentName,
  JsonRenderProps,
} from "@corvane/client-sdk/structuredViews/catalog.ts";
import type { PropsWithChildren, ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { Badge } from "../components/feedback/Badge.tsx";
import { DemoActionButton, DemoDialog, DemoTabs, DemoTextField } from "./controls.tsx";
import {
  ActionPlan,
  BentoGrid,
  Callout,
  Card,
  ComparisonRows,
  ConnectionStatus,
  Event,
  FactPanel,
  gapClass,
  IconLabel,
  Page,
  Panel,
  StageStrip,
  TagGroup,
  Timeline,
} from "./editorial.tsx";
import { BarChart, CellTable, Metric, MetricStrip, Progress } from "./figures.tsx";
import { ViewIcon } from "./icons.tsx";

/**
 * Badges know fewer tones than views do, so teal and green both become "success". `as const` keeps
 * the values as literals instead of widening them to `string`.
 */
const BADGE_TONES = {
  neutral: "neutral",
  blue: "accent",
  teal: "success",
  green: "success",
  amber: "warning",
  red: "danger",
} as const;

export const viewRegistry: {
  readonly [Name in JsonRenderComponentName]: (props: PropsWithChildren<JsonRenderProps<Name>>) => ReactNode;
} = {
  Page,
  // A row wraps and asks `gapClass` for "small"; any other direction, a missing one included, is a
  // column with "medium".
  Stack: ({ direction, gap, children }) => (
    <div
      className={cn(
        "flex",
        direction === "horizontal" ? "flex-wrap items-center" : "flex-col",
        gapClass(gap, direction === "horizontal" ? "small" : "medium"),
      )}
    >
      {children}
    </div>
  ),
  // The number of columns is known at run time, so it goes into a style rather than a class name:
  // 3 gives `repeat(3, minmax(0, 1fr))`, none gives 2. The zero minimum lets a column shrink below
  // the width of its content.
  Grid: ({ columns, gap, children }) => (
    <div
      className={cn("grid", gapClass(gap, "small"))}
      style={{ gridTemplateColumns: `repeat(${columns ?? 2}, minmax(0, 1fr))` }}
    >
      {children}
    </div>
  ),
  BentoGrid,
  Card,
  Panel,
  Timeline,
  Kicker: ({ text }) => <span className="text-sm text-muted">{text}</span>,
  IconLabel,
  Icon: ViewIcon,
  Alert: Callout,
  Divider: () => <hr className="border-line" />,
  Event,
  StageStrip,
  ComparisonRows,
  TagGroup,
  FactPanel,
  ActionPlan,
  ConnectionStatus,
  Heading: ({ text }) => <strong className="block">{text}</strong>,
  Text: ({ text, muted }) => (
    <div className={muted ? "text-sm whitespace-pre-wrap text-muted" : "whitespace-pre-wrap"}>{text}</div>
  ),
  Badge: ({ text, tone }) => <Badge tone={BADGE_TONES[tone ?? "neutral"]}>{text}</Badge>,
  // Items may repeat, so their position is the key.
  List: ({ items }) => (
    <ul>
      {items.map((item, index) => (
        <li key={index}>{item}</li>
      ))}
    </ul>
  ),
  Table: CellTable,
  Input: DemoTextField,
  // `multiline` follows the spread and so wins over a property of that name.
  Textarea: (props) => <DemoTextField {...props} multiline />,
  TextField: DemoTextField,
  Button: DemoActionButton,
  Tabs: DemoTabs,
  Dialog: DemoDialog,
  MetricStrip,
  Metric,
  BarChart,
  Progress,
};
