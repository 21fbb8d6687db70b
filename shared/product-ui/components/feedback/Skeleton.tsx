import { cn } from "../cn.ts";

const LINE_WIDTHS = ["w-2/5", "w-3/5", "w-1/3", "w-1/2"];

/** A placeholder with the size of what is loading. */
export const Skeleton = ({ className }: { readonly className?: string }) => (
  <div
    aria-hidden="true"
    data-slot="skeleton"
    className={cn("h-3.5 rounded-sm bg-fill animate-shimmer", className)}
  />
);

/** Varies the lines' widths, so that they read as text. */
export const skeletonLineWidth = (index: number) => LINE_WIDTHS[index % LINE_WIDTHS.length];

export function SkeletonRows({
  count = 6,
  className,
}: {
  readonly count?: number;
  readonly className?: string;
}) {
  return Array.from({ length: count }, (_, index) => (
    <div key={index} className={cn("flex h-10 items-center gap-3", className)}>
      <Skeleton className="size-6 rounded-md" />
      <Skeleton className={skeletonLineWidth(index)} />
    </div>
  ));
}
