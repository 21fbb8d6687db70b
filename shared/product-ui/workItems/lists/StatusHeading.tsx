/*
 * Draws the heading of a status column: its icon, its translated name and, if known, the number of
 * items.
 */
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { WorkStatusIcon } from "../fields/glyphs.tsx";
import { workStatusLabel } from "../fields/labels.ts";

export function StatusHeading({
  status,
  count,
}: {
  readonly status: string;
  /**
   * Zero is shown as a number; only undefined hides it.
   */
  readonly count?: number | undefined;
}) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <span className="flex min-w-0 grow items-center gap-2 text-sm font-medium">
      <WorkStatusIcon status={status} />
      <span className="truncate">{workStatusLabel(status, t)}</span>
      {count !== undefined && (
        <span className="font-normal text-muted tabular-nums">{format.number(count)}</span>
      )}
    </span>
  );
}
