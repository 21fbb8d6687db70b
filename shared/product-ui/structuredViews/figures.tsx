/*
 * Draws numbers: as metrics, bars, progress and a table of cells. The components work from their
 * properties alone and keep no state. Metrics and bars print values with exactNumber, so that a
 * figure isn't rounded on its way to the reader, while the table uses plainNumber, which needs no
 * hook.
 */
import type { JsonRenderProps } from "@corvane/client-sdk/structuredViews/catalog.ts";
import { plainNumber } from "@corvane/localization";
import { cn } from "../components/cn.ts";
import { ProgressBar } from "../components/feedback/ProgressBar.tsx";
import { useFormat } from "../i18n/useTranslate.ts";
import { toneInk } from "./tones.ts";

/**
 * The total is tested by its type and not by its truth, so that a total of 0 is still shown: 3 of
 * 0 reads "3/0".
 */
export function MetricStrip({ items }: JsonRenderProps<"MetricStrip">) {
  const format = useFormat();
  return (
    <dl className="jr-demo-metrics grid grid-cols-[repeat(auto-fit,minmax(7rem,1fr))] gap-4">
      {items.map(({ label, value, total, suffix, detail, tone }, index) => (
        <div key={index} data-tone={tone}>
          <dt className="jr-demo-group-label text-sm text-muted">{label}</dt>
          <dd>
            <strong className={cn("block text-xl font-semibold tabular-nums", toneInk(tone, ""))}>
              {format.exactNumber(value)}
              {typeof total === "number" && `/${format.exactNumber(total)}`}
              {suffix}
            </strong>
            {detail && <span className="jr-demo-muted text-xs text-muted">{detail}</span>}
          </dd>
        </div>
      ))}
    </dl>
  );
}

/**
 * A metric without a tone is marked as blue, and one without a variant as plain. Only a card gets
 * a surface and padding.
 */
export function Metric({ label, value, suffix, detail, tone, variant }: JsonRenderProps<"Metric">) {
  const format = useFormat();
  return (
    <div
      data-tone={tone ?? "blue"}
      data-variant={variant ?? "plain"}
      className={cn("jr-demo-metric grid", variant === "card" && "rounded-lg bg-canvas p-3")}
    >
      <span className="jr-demo-muted text-sm text-muted">{label}</span>
      <span
        className={cn(
          "cvn-type-metric text-2xl font-semibold tabular-nums",
          toneInk(tone, "text-accent-ink"),
        )}
      >
        {format.exactNumber(value)}
        {suffix}
      </span>
      {detail && <span className="jr-demo-muted cvn-type-caption text-xs text-muted">{detail}</span>}
    </div>
  );
}

export function BarChart({
  title,
  items,
  unit,
}: JsonRenderProps<"BarChart"> & { readonly unit?: string | undefined }) {
  const format = useFormat();
  // The longest bar sets the scale, but never below 1, which rules out a division by zero when
  // there are no items or none is above 0. Values of 5 and 20 give 25% and 100%; a lone 0.5 gives
  // 50%. A negative value has an empty bar and keeps its number beside it.
  const scale = Math.max(1, ...items.map(({ value }) => value));
  // The rows have no box of their own ("contents"), so their three parts are cells of the one
  // grid, and labels, bars and numbers line up across rows.
  return (
    <figure className="jr-demo-bars grid grid-cols-[fit-content(35%)_1fr_auto] items-center gap-x-3 gap-y-1.5 text-sm">
      {title && <figcaption className="col-span-full font-medium">{title}</figcaption>}
      {items.map(({ label, value }, index) => (
        <div key={index} className="jr-demo-bar-row contents">
          <span className="wrap-anywhere text-muted">{label}</span>
          <span className="jr-demo-bar-track h-2 rounded-full bg-fill">
            <span
              className="block h-full rounded-full bg-accent"
              style={{ width: `${(Math.max(0, value) / scale) * 100}%` }}
            />
          </span>
          <span className="text-right tabular-nums">
            {format.exactNumber(value)}
            {unit}
          </span>
        </div>
      ))}
    </figure>
  );
}

/**
 * The value is in percent: 45 becomes 0.45 for both the format and the bar.
 */
export function Progress({ label, value, valueLabel }: JsonRenderProps<"Progress">) {
  const format = useFormat();
  // Others have measured it: 99.98 % is no 100 %.
  const shown = valueLabel ?? format.number(value / 100, { style: "percent", maximumSignificantDigits: 15 });
  // The same text is seen and read aloud: aria-valuetext replaces what a screen reader would make
  // of the bar's number.
  return (
    <div className="jr-demo-field jr-demo-progress grid gap-1.5 text-sm">
      <div className="flex justify-between gap-3">
        <span>{label}</span>
        <span className="text-muted tabular-nums">{shown}</span>
      </div>
      <ProgressBar aria-label={label} aria-valuetext={shown} value={value / 100} />
    </div>
  );
}

interface CellTableProps {
  readonly columns: readonly string[];
  /**
   * Cells in the order of the columns. A null leaves its cell empty but in place, so the ones
   * after it don't move.
   */
  readonly rows: readonly (readonly (string | number | null)[])[];
}

export function CellTable({ columns, rows }: CellTableProps) {
  // Can take the focus, because a box that scrolls has to be reachable by keyboard. Cells are told
  // apart by type: the number 12 is formatted and set to the right, the text "12" stays as it is.
  return (
    <div tabIndex={0} className="max-h-80 overflow-auto">
      <table className="w-full text-sm">
        <thead>
          <tr>
            {columns.map((column, index) => (
              <th key={index}>{column}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, rowIndex) => (
            <tr key={rowIndex}>
              {row.map((cell, index) =>
                typeof cell === "number" ? (
                  <td key={index} className="text-right tabular-nums">
                    {plainNumber(cell)}
                  </td>
                ) : (
                  <td key={index}>{cell}</td>
                ),
              )}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
