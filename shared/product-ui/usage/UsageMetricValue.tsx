import type { ReactNode } from "react";
import { Tooltip } from "../components/overlays/Tooltip.tsx";

interface UsageMetricValueProps {
  readonly value: string;
  /** What the value stands for, and what it leaves out. */
  readonly detail: ReactNode;
  readonly unit?: string;
}

export const UsageMetricValue = ({ value, detail, unit = "" }: UsageMetricValueProps) => (
  <Tooltip content={detail}>
    <span
      // The explanation has to be within reach of the keyboard, too.
      tabIndex={0}
      data-slot="usage-metric-value"
      className="relative inline-flex max-w-full items-baseline gap-1 rounded-sm align-bottom"
    >
      <span className="truncate">{value}</span>
      {unit !== "" && <span className="shrink-0 text-xs font-normal text-muted">{unit}</span>}
    </span>
  </Tooltip>
);
