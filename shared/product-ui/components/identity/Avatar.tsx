import * as AvatarPrimitive from "radix-ui/avatar";
import { memo, type ReactNode } from "react";
import { cn } from "../cn.ts";

const sizes = {
  tiny: "size-5 text-xs",
  small: "size-6 text-xs",
  default: "size-8 text-sm",
  large: "size-12 text-lg",
  huge: "size-20 text-2xl",
};

export interface AvatarProps {
  readonly name: string;
  readonly src?: string | undefined;
  /** Shown without a picture, in place of the initial. */
  readonly fallback?: ReactNode;
  readonly size?: keyof typeof sizes;
  /** People are round, workspaces and teams are not. */
  readonly shape?: "round" | "square";
  readonly className?: string;
}

const fallbackClass = "flex size-full items-center justify-center";

const segments = new Intl.Segmenter();

function initialOf(name: string): string | undefined {
  // Brackets and what can't be seen say nothing.
  const [initial] = segments.segment(name.replace(/^[\s\p{C}\p{P}]+/u, "") || name.trim());
  return initial?.segment.toLocaleUpperCase();
}

/** A picture, or the name's first character. Decorative: the name itself stands beside it. */
export const Avatar = memo(function Avatar({
  name,
  src,
  fallback,
  size = "default",
  shape = "round",
  className,
}: AvatarProps) {
  const frame = {
    "aria-hidden": true,
    "data-slot": "avatar",
    className: cn(
      "inline-flex shrink-0 overflow-clip bg-accent-soft align-middle font-semibold text-accent-ink not-italic select-none",
      shape === "round" ? "rounded-full" : "rounded-[25%]",
      sizes[size],
      className,
    ),
  };
  const content = fallback ?? initialOf(name);
  // Lists draw hundreds, and most have no picture to wait for.
  if (!src)
    return (
      <span {...frame}>
        <span className={fallbackClass}>{content}</span>
      </span>
    );
  return (
    <AvatarPrimitive.Root {...frame}>
      <AvatarPrimitive.Image src={src} alt="" draggable={false} className="size-full object-cover" />
      <AvatarPrimitive.Fallback delayMs={300} className={fallbackClass}>
        {content}
      </AvatarPrimitive.Fallback>
    </AvatarPrimitive.Root>
  );
});
