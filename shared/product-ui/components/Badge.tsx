/*
 * Draws a short label as a small inline chip, whose tone picks a background and a text colour that
 * belong together.
 */
import type { ReactNode } from "react";

const tones = {
  neutral: "bg-fill text-muted",
  accent: "bg-accent-soft text-accent-ink",
  success: "bg-success-soft text-success-ink",
  warning: "bg-warning-soft text-warning-ink",
  danger: "bg-danger-soft text-danger-ink",
};

interface BadgeProps {
  readonly tone?: keyof typeof tones;
  readonly className?: string;
  readonly children: ReactNode;
}

/**
 * `className` is added after the tone's classes, but where two of them set the same property the
 * order in the stylesheet decides, not the order here.
 */
export function Badge({ tone = "neutral", className = "", children }: BadgeProps) {
  return (
    <span
      data-slot="badge"
      className={`inline-flex shrink-0 items-center gap-1 rounded-sm px-1.5 py-0.5 text-xs font-medium ${tones[tone]} ${className}`}
    >
      {children}
    </span>
  );
}
