/** One figure with its name. */
export function MetricTile({
  label,
  value,
  detail,
}: {
  readonly label: string;
  /**
   * Already formatted; digits of equal width keep it steady when it changes.
   */
  readonly value: string;
  /**
   * Undefined or empty leaves the line out altogether.
   */
  readonly detail?: string;
}) {
  return (
    <div className="min-w-0 rounded-lg border border-line px-4 py-3">
      <p className="truncate text-xs text-muted">{label}</p>
      <p className="truncate text-xl font-semibold tabular-nums">{value}</p>
      {detail && <p className="truncate text-xs text-muted">{detail}</p>}
    </div>
  );
}
