import { cn } from "../cn.ts";

export type TickTone = "success" | "warning" | "danger" | "active" | "neutral";

/** High contrast tells them apart by their height, as its few colours can be close to each other. */
const tones: Readonly<Record<TickTone, string>> = {
  success: "bg-success-ink/50 forced-colors:h-1 forced-colors:bg-ink",
  warning: "bg-warning-ink/70 forced-colors:h-1.5 forced-colors:bg-ink",
  danger: "bg-danger-ink",
  active: "bg-accent forced-colors:h-2 forced-colors:bg-[Highlight]",
  neutral: "bg-edge/40 forced-colors:h-0.5 forced-colors:bg-fill-strong",
};

interface RunTicksProps {
  /** Oldest first. */
  readonly ticks: readonly { readonly id: string; readonly tone: TickTone }[];
  readonly "aria-label": string;
}

/** How the latest runs went, one mark each. */
export function RunTicks({ ticks, "aria-label": label }: RunTicksProps) {
  return (
    <span role="img" aria-label={label} className="inline-flex h-3.5 w-12 items-end shrink-0 gap-0.5">
      {ticks.map(({ id, tone }) => (
        <span key={id} className={cn("h-full w-0.75 rounded-full", tones[tone])} />
      ))}
    </span>
  );
}
