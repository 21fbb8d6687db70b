/*
 * Shows one figure of an execution as a compact tile. The label truncates when space is short,
 * whereas the value never shrinks and uses digits of equal width, so changing numbers don't shift.
 */
import type { ReactNode } from "react";
import { decorativeIcon, type Icon } from "../components/icon.tsx";

interface ExecutionMetricTileProps {
  readonly icon: Icon;
  readonly label: string;
  readonly value: ReactNode;
  readonly danger?: boolean;
}

export const ExecutionMetricTile = ({ icon, label, value, danger = false }: ExecutionMetricTileProps) => (
  <div
    data-slot="execution-metric"
    className="flex min-w-0 items-center gap-2 rounded-md bg-canvas px-2.5 py-1.5 text-sm"
  >
    {decorativeIcon(icon, danger ? "size-3.5 text-danger-ink" : "size-3.5 text-muted")}
    <span className="grow truncate text-muted">{label}</span>
    <span className="shrink-0 font-semibold tabular-nums">{value}</span>
  </div>
);
