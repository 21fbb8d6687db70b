/*
 * Draws a determinate bar: a fraction is clamped and rounded to a whole percent, which sets both
 * the inner element's width and what assistive technology reads.
 */
import { cn } from "../cn.ts";

const tones = {
  accent: "bg-accent",
  success: "bg-success-ink",
  warning: "bg-warning-ink",
  danger: "bg-danger-ink",
};

interface ProgressBarProps {
  readonly "aria-label": string;
  /** From 0 to 1. For unknown progress use `ProgressLine`. */
  readonly value: number;
  readonly tone?: keyof typeof tones;
  readonly className?: string;
}

export function ProgressBar({ value, tone = "accent", className, ...rest }: ProgressBarProps) {
  // `|| 0` turns NaN, as from 0/0, into 0, since Math.max and Math.min would pass it on. So 0.426
  // gives 43, 1.7 gives 100 and -1 gives 0.
  const percent = Math.round(Math.min(1, Math.max(0, value || 0)) * 100);
  return (
    <div
      role="progressbar"
      aria-valuenow={percent}
      className={cn("h-1.5 overflow-hidden rounded-full bg-fill-strong", className)}
      {...rest}
    >
      <div
        className={cn("h-full rounded-full transition-[width]", tones[tone])}
        style={{ width: `${percent}%` }}
      />
    </div>
  );
}
