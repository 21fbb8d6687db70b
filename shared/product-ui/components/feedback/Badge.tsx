/*
 * Draws a small pill whose tone sets both surface and text colour. The dot takes the current text
 * colour, so it follows the tone by itself. In a narrow place only the words are cut off, while
 * dot and icon keep their size.
 */
import type { ComponentProps } from "react";
import { cn } from "../cn.ts";
import { decorativeIcon, type Icon } from "../icon.tsx";

const tones = {
  neutral: "bg-fill text-muted",
  accent: "bg-accent-soft text-accent-ink",
  success: "bg-success-soft text-success-ink",
  warning: "bg-warning-soft text-warning-ink",
  danger: "bg-danger-soft text-danger-ink",
};

/**
 * Derived from the table, so a new tone needs only a new entry there.
 */
export type BadgeTone = keyof typeof tones;

interface BadgeProps extends ComponentProps<"span"> {
  readonly tone?: BadgeTone;
  /** Marks a live status, as opposed to a label. */
  readonly dot?: boolean;
  readonly icon?: Icon;
}

/** A status or label: a colour and a word. */
export function Badge({ tone = "neutral", dot = false, icon, className, children, ...rest }: BadgeProps) {
  // `className` comes after the tone, so a caller's conflicting class wins.
  return (
    <span
      data-slot="badge"
      data-tone={tone}
      className={cn(
        "inline-flex h-5 w-fit max-w-full shrink-0 items-center gap-1.25 rounded-full px-2 align-middle text-xs font-medium",
        tones[tone],
        className,
      )}
      {...rest}
    >
      {dot && <span aria-hidden="true" className="size-1.5 shrink-0 rounded-full bg-current" />}
      {decorativeIcon(icon, "size-3")}
      <span className="truncate">{children}</span>
    </span>
  );
}
