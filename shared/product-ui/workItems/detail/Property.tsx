import type { ReactNode } from "react";
import { cn } from "../../components/cn.ts";

interface PropertyProps {
  readonly label: string;
  /** The key that opens it. */
  readonly shortcut?: string;
  /** Hidden where the properties stand above the description. */
  readonly folded?: boolean;
  readonly children: ReactNode;
  /** Stands below it. */
  readonly note?: ReactNode;
}

/** A line of an item's properties. */
export const Property = ({ label, shortcut, folded, children, note }: PropertyProps) => (
  <div
    data-shortcut={shortcut}
    className={cn("grid min-h-8 grid-cols-[5.25rem_minmax(0,1fr)] items-center", folded && "@max-4xl:hidden")}
  >
    <dt title={shortcut && `${label} (${shortcut.toUpperCase()})`} className="truncate text-muted">
      {label}
    </dt>
    <dd className="flex min-w-0 items-center">{children}</dd>
    {note && <dd className="col-start-2">{note}</dd>}
  </div>
);
