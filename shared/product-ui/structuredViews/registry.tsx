import type {
  JsonRenderComponentName,
  JsonRenderProps,
} from "@corvane/client-sdk/structuredViews/catalog.ts";
import type { PropsWithChildren, ReactNode } from "react";
import { Badge } from "../components/feedback/Badge.tsx";
import { DemoActionButton, DemoDialog, DemoTabs, DemoTextField } from "./controls.tsx";
import { BarChart, CellTable, Metric, MetricStrip, Progress } from "./figures.tsx";

const BADGE_TONES = {
  neutral: "neutral",
  blue: "accent",
  green: "success",
  amber: "warning",
  red: "danger",
} as const;

export const viewRegistry: {
  readonly [Name in JsonRenderComponentName]: (props: PropsWithChildren<JsonRenderProps<Name>>) => ReactNode;
} = {
  Stack: ({ direction, children }) => (
    <div className={direction === "horizontal" ? "flex flex-wrap items-center gap-3" : "flex flex-col gap-4"}>
      {children}
    </div>
  ),
  Grid: ({ columns, children }) => (
    <div className="grid gap-3" style={{ gridTemplateColumns: `repeat(${columns ?? 2}, minmax(0, 1fr))` }}>
      {children}
    </div>
  ),
  Card: ({ title, description, children }) => (
    <div className="flex flex-col gap-2 rounded-lg border border-line p-3">
      {title && <strong>{title}</strong>}
      {description && <span className="text-sm text-muted">{description}</span>}
      {children}
    </div>
  ),
  Heading: ({ text }) => <strong className="block">{text}</strong>,
  Text: ({ text, muted }) => (
    <div className={muted ? "text-sm whitespace-pre-wrap text-muted" : "whitespace-pre-wrap"}>{text}</div>
  ),
  Badge: ({ text, tone }) => <Badge tone={BADGE_TONES[tone ?? "neutral"]}>{text}</Badge>,
  List: ({ items }) => (
    <ul>
      {items.map((item, index) => (
        <li key={index}>{item}</li>
      ))}
    </ul>
  ),
  Table: CellTable,
  TextField: DemoTextField,
  Button: DemoActionButton,
  Tabs: DemoTabs,
  Dialog: DemoDialog,
  MetricStrip,
  Metric,
  BarChart,
  Progress,
};
