import { cn } from "../cn.ts";

/** Something is on its way and nobody can say how far it is. */
export function ProgressLine({ className }: { readonly className?: string }) {
  return (
    <div
      data-slot="progress"
      className={cn("h-0.5 overflow-hidden rounded-sm bg-fill-strong", className)}
      aria-hidden="true"
    >
      <div className="h-full w-2/5 animate-sweep rounded-sm bg-accent-ink" />
    </div>
  );
}
