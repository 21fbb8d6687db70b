import type { ReactNode } from "react";
import { Skeleton } from "../components/feedback/Skeleton.tsx";

interface ViewFrameProps {
  readonly title: string | undefined;
  readonly action?: ReactNode;
  /** Without any, a placeholder stands in. */
  readonly children?: ReactNode;
}

export function ViewFrame({ title, action, children }: ViewFrameProps) {
  return (
    <section
      data-slot="structured-view"
      aria-busy={!children}
      className="rounded-lg border border-line p-4 pt-3"
    >
      <div className="mb-2 flex min-h-7 items-center justify-between gap-3">
        <strong>{title}</strong>
        {action}
      </div>
      {children ?? <Skeleton className="h-60" />}
    </section>
  );
}

export const Unavailable = ({ children }: { readonly children: string }) => (
  <p className="cvn-type-body text-muted">{children}</p>
);
