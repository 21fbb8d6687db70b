import type { ComponentProps, ReactNode } from "react";
import { cn } from "../cn.ts";

/** The properties of a record, as `DescriptionItem`s. */
export const DescriptionList = ({ className, ...rest }: ComponentProps<"dl">) => (
  <dl
    className={cn(
      "grid grid-cols-[fit-content(40%)_minmax(0,1fr)] items-baseline gap-x-8 gap-y-2.5",
      className,
    )}
    {...rest}
  />
);

export const DescriptionItem = ({
  label,
  children,
}: {
  readonly label: string;
  readonly children?: ReactNode;
}) => (
  <>
    <dt className="text-sm text-muted">{label}</dt>
    <dd className="empty:text-muted empty:after:content-['—']">{children}</dd>
  </>
);
