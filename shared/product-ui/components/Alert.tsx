import CircleAlert from "lucide-react/icons/circle-alert";
import type { ReactNode } from "react";

/** Tells at once, also to a screen reader, that something went wrong. */
export function Alert({ title, children }: { readonly title: string; readonly children?: ReactNode }) {
  return (
    <div
      role="alert"
      data-slot="alert"
      className="flex gap-3 rounded-lg bg-danger-soft px-4 py-3.5 animate-appear"
    >
      <CircleAlert aria-hidden="true" className="mt-0.5 size-4.5 shrink-0 text-danger-ink" />
      <div className="min-w-0">
        <p className="font-semibold">{title}</p>
        {children}
      </div>
    </div>
  );
}
