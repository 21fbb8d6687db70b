import type { ReactNode } from "react";
import { Skeleton } from "../components/feedback/Skeleton.tsx";
import { Undrawn } from "./Undrawn.tsx";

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

/** Says so in the place of a view, with what the view's data says. */
export const Unavailable = ({ code, children }: { readonly code: string; readonly children: string }) => (
  <div className="cvn-type-body">
    <p className="text-muted">{children}</p>
    <Undrawn code={code} drawn={children} />
  </div>
);
