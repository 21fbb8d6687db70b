/*
 * A styled container that renders as a `div` or as whatever element or component `as` names, and
 * accepts that element's props.
 */
import type { ComponentPropsWithoutRef, ElementType } from "react";
import { cn } from "../cn.ts";

const surfaces = {
  default: "rounded-lg border border-line bg-surface shadow-raised",
  plain: "rounded-lg border border-line",
  muted: "rounded-lg bg-fill",
};

/**
 * `default` pads only above and below, so the content has to bring its own side padding.
 */
const densities = {
  none: "grid gap-(--cvn-space-2)",
  compact: "grid gap-(--cvn-space-2) p-(--cvn-space-3)",
  default: "flex flex-col gap-(--cvn-space-6) py-(--cvn-space-6)",
};

type CardProps<Kind extends ElementType> = Omit<ComponentPropsWithoutRef<Kind>, "as"> & {
  readonly as?: Kind;
  readonly surface?: keyof typeof surfaces;
  readonly density?: keyof typeof densities;
  readonly className?: string;
};

export function Card<Kind extends ElementType = "div">({
  as,
  surface = "default",
  density = "default",
  className,
  ...rest
}: CardProps<Kind>) {
  // The type parameter's default exists only for the compiler, so the element needs one at run
  // time as well.
  const Element: ElementType = as ?? "div";
  return (
    <Element
      data-slot="card"
      data-surface={surface}
      className={cn(surfaces[surface], densities[density], className)}
      {...rest}
    />
  );
}
