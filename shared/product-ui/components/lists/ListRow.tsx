import type { ReactNode } from "react";
import { cn } from "../cn.ts";

interface ListRowProps {
  readonly title: ReactNode;
  readonly description?: ReactNode;
  /** An avatar or icon. */
  readonly leading?: ReactNode;
  /** At the right end: a time, count or status. */
  readonly meta?: ReactNode;
  /** Controls, shown on hover and focus. */
  readonly actions?: ReactNode;
  readonly active?: boolean;
  /** What a click does, where the title doesn't say it. */
  readonly label?: string | undefined;
  /** Without it the row only shows. */
  readonly onOpen: (() => void) | undefined;
  readonly className?: string;
}

/** A row of a sidebar, or of a list beside its detail. */
export function ListRow({
  title,
  description,
  leading,
  meta,
  actions,
  active = false,
  label,
  onOpen,
  className,
}: ListRowProps) {
  return (
    <div
      data-slot="list-row"
      className={cn(
        "group/row flex items-center rounded-md",
        active ? "bg-accent-soft" : onOpen && "hover:bg-fill/60",
        className,
      )}
    >
      <button
        type="button"
        disabled={!onOpen}
        aria-label={label}
        aria-current={active || undefined}
        className="flex min-h-9 min-w-0 grow items-center gap-2.5 rounded-md px-2.5 py-1.5 text-left focus-visible:-outline-offset-2"
        onClick={onOpen}
      >
        {leading}
        <span title={label} className="min-w-0 grow">
          <span className={cn("block truncate", Boolean(description || active) && "font-medium")}>
            {title}
          </span>
          {description && <span className="block truncate text-sm text-muted">{description}</span>}
        </span>
        {meta && <span className="flex shrink-0 items-center gap-1.5 text-xs text-muted">{meta}</span>}
      </button>
      {actions && (
        <div className="flex w-0 shrink-0 items-center overflow-clip group-focus-within/row:w-auto group-focus-within/row:p-1 group-hover/row:w-auto group-hover/row:p-1 has-aria-expanded:w-auto has-aria-expanded:p-1">
          {actions}
        </div>
      )}
    </div>
  );
}
