/*
 * Draws a native button with classes put together from a tone, a size and the caller's own. While
 * busy it is marked with aria attributes instead of `disabled`, which would take the focus away,
 * and its click handler is swapped for one that cancels the event, so a submit button doesn't send
 * its form either. Other props are spread last and replace the defaults, such as the type.
 */
import type { ComponentProps } from "react";
import { Spinner } from "./Spinner.tsx";

const tones = {
  primary: "bg-accent text-on-accent hover:bg-accent-strong",
  secondary: "border border-edge/60 bg-surface text-ink shadow-raised hover:bg-fill",
  ghost: "text-ink hover:bg-fill",
  danger: "border border-danger-ink/50 bg-surface text-danger-ink shadow-raised hover:bg-danger-soft",
};

const sizes = {
  compact: "min-h-7 px-2.5 py-0.5 text-sm",
  default: "min-h-9 px-4 py-1.5",
  large: "min-h-10 px-5 py-2",
};

/**
 * Squares as high as the minimum in `sizes`: default is size-9 here and min-h-9 there.
 */
const iconSizes = { compact: "size-7", default: "size-9", large: "size-10" };

export interface ButtonProps extends ComponentProps<"button"> {
  readonly tone?: keyof typeof tones;
  readonly size?: keyof typeof sizes;
  /** A square for one icon; it needs an aria-label. */
  readonly iconOnly?: boolean;
  /** What it does is under way: it keeps its width and the focus, and can't be pressed again. */
  readonly busy?: boolean;
}

/**
 * `onClick` and `className` must stay out of `rest`, or the spread would put them back over the
 * busy handler and the joined classes.
 */
export function Button({
  tone = "secondary",
  size = "default",
  iconOnly = false,
  busy = false,
  className = "",
  onClick,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      data-slot="button"
      data-tone={tone}
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      className={`inline-flex shrink-0 items-center justify-center gap-2 rounded-md font-medium transition-colors disabled:pointer-events-none disabled:opacity-45 ${tones[tone]} ${iconOnly ? iconSizes[size] : sizes[size]} ${className}`}
      {...rest}
    >
      {busy ? (
        <span className="relative inline-flex items-center gap-2">
          <Spinner className="absolute inset-0 m-auto size-4.5" />
          <span className="inline-flex items-center gap-2 opacity-0">{children}</span>
        </span>
      ) : (
        children
      )}
    </button>
  );
}
