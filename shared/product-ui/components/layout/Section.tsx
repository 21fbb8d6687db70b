/*
 * Lays out a titled block: a heading with an optional description, optional actions beside them,
 * and the children below. A generated id links the section to its heading, so a screen reader
 * announces the region by its title, even where two sections on a page share one.
 */
import { useId, type ReactNode } from "react";
import { cn } from "../cn.ts";

export interface SectionProps {
  readonly title: string;
  readonly description?: ReactNode;
  readonly actions?: ReactNode;
  readonly className?: string;
  readonly children: ReactNode;
}

/** A titled part of a page. */
export function Section({ title, description, actions, className, children }: SectionProps) {
  const titleId = useId();
  return (
    <section data-slot="section" aria-labelledby={titleId} className={cn("shrink-0", className)}>
      <div className="mb-2.5 flex items-end gap-3">
        <div className="min-w-0 grow">
          <h2 id={titleId} className="font-semibold">
            {title}
          </h2>
          {description && <p className="text-sm text-muted">{description}</p>}
        </div>
        {actions && <div className="flex shrink-0 items-center gap-2">{actions}</div>}
      </div>
      {children}
    </section>
  );
}
