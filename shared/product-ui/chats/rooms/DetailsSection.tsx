/*
 * Lays out a titled section, with an optional action at the right end of its heading row and the
 * content below.
 */
import type { ReactNode } from "react";

interface DetailsSectionProps {
  readonly title: string;
  readonly action?: ReactNode;
  readonly children: ReactNode;
}

export const DetailsSection = ({ title, action, children }: DetailsSectionProps) => (
  <section>
    <div className="mb-1 flex h-7 items-center justify-between">
      <h3 className="text-sm font-medium text-muted">{title}</h3>
      {action}
    </div>
    {children}
  </section>
);
